/*
 * Opens the bridge in this page, posts messages as its parent window would, and records which
 * listener hears each one.
 */
import { expect, test } from 'vitest'
import { HOST_MESSAGE } from '#shared/bridge/host-message.ts'
import openBridge from './agent-page-bridge.ts'

type Api = Readonly<{ onHostMessage(listener: (message: unknown) => void): () => void }>

test('messages of the UI wait for a listener, and reach the latest one in order', () => {
  openBridge({ call: async () => undefined })
  const { vedovud } = globalThis as unknown as Readonly<{ vedovud: Api }>
  const send = (message: unknown, source: Window | null = parent) =>
    dispatchEvent(new MessageEvent('message', { source, data: { type: HOST_MESSAGE, message } }))
  const heard: unknown[] = []
  const listen = (name: string) => vedovud.onHostMessage(message => heard.push([name, message]))

  send(1)
  send({ two: null })
  send('from a frame of the page', null)
  const removeFirst = listen('first')
  const removeSecond = listen('second')
  // Ending a subscription that was already replaced changes nothing, so 3 still reaches the second
  // listener.
  removeFirst()
  send(3)
  removeSecond()
  send(4)
  vedovud.onHostMessage(() => {
    throw new Error('This listener fails')
  })
  // The failing listener took 4 from the queue when it was registered and takes 5 here, so neither
  // is left for the third.
  send(5)
  listen('third')
  send(6)
  expect(heard).toEqual([
    ['first', 1],
    ['first', { two: null }],
    ['second', 3],
    ['third', 6],
  ])
})
