/*
 * Tests the protocol connection without a browser: two in-memory streams take its place, and `say`
 * writes the messages that it would send. The cases cover splitting the stream, routing events to
 * sessions, and failing the calls that are pending when a session ends.
 */
import { once } from 'node:events'
import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { connectProtocol } from './connection.ts'

const openConnection = () => {
  const [toBrowser, fromBrowser] = [new PassThrough(), new PassThrough()]
  const session = connectProtocol(toBrowser, fromBrowser)
  // Joins all messages into one write, so a single chunk can carry several.
  const say = (...messages: object[]) =>
    fromBrowser.write(messages.map(message => `${JSON.stringify(message)}\0`).join(''))
  return { session, toBrowser, fromBrowser, say }
}

test('messages arrive complete, however the stream splits them', async () => {
  const { session, fromBrowser } = openConnection()
  const answers = Promise.all([session.send('Browser.getVersion'), session.send('Browser.getVersion')])
  const stream = Buffer.from(
    '{"id":1,"result":{"product":"Grüße 你好"}}\0{"id":2,"result":{"product":"two"}}\0',
  )
  // Single bytes also cut through the letters of more than one byte, which come out right only if
  // the pieces are joined before decoding.
  for (const byte of stream) fromBrowser.write(Buffer.of(byte))
  expect(await answers).toEqual([{ product: 'Grüße 你好' }, { product: 'two' }])
})

test('each session receives only its own events, and a failing listener does not affect the others', async () => {
  const { session, say } = openConnection()
  const heard: string[] = []
  session.on('Target.attachedToTarget', ({ sessionId }) => {
    // Works because a session is opened before the listeners hear of it.
    session.attached(sessionId).on('Page.loadEventFired', () => heard.push(sessionId))
  })
  session.on('Page.loadEventFired', () => heard.push('browser'))
  const fault = new Error('A faulty listener')
  const stopFailing = session.on('Target.targetDestroyed', () => {
    throw fault
  })
  const listeners = process.listeners('uncaughtException')
  // The runner's own listeners would report the intended error as a failure, so they are set aside
  // until it has arrived.
  process.removeAllListeners('uncaughtException')
  const uncaught = once(process, 'uncaughtException')

  say(
    { method: 'Target.attachedToTarget', params: { sessionId: 'first' } },
    { method: 'Target.attachedToTarget', params: { sessionId: 'second' } },
    { method: 'Target.targetDestroyed', params: {} },
    { method: 'Page.loadEventFired', sessionId: 'second', params: {} },
    { method: 'Page.loadEventFired', params: {} },
  )
  expect((await uncaught)[0]).toBe(fault)
  for (const listener of listeners) process.on('uncaughtException', listener)
  stopFailing()
  // `first` is missing because no load event carried its id, and the browser's listener heard only
  // the event without one.
  expect(heard).toEqual(['second', 'browser'])
})

test('pending calls fail when the page or the browser ends', async () => {
  const { session, fromBrowser, say } = openConnection()
  const attached = new Promise(resolve => session.on('Target.attachedToTarget', resolve))
  say({ method: 'Target.attachedToTarget', params: { sessionId: 'page' } })
  await attached
  const page = session.attached('page')
  const lostWithPage = page.send('Page.enable')
  const lostWithBrowser = session.send('Browser.getVersion')

  say({ method: 'Target.detachedFromTarget', params: { sessionId: 'page' } })
  // The call of the browser's session stays pending here; it fails only once the stream is
  // destroyed below.
  await expect(lostWithPage).rejects.toMatchObject({ code: 'gone' })
  await page.ended
  await expect(page.send('Page.enable')).rejects.toMatchObject({ code: 'gone' })

  fromBrowser.destroy()
  await expect(lostWithBrowser).rejects.toMatchObject({ code: 'gone' })
  await session.ended
})
