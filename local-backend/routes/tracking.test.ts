/*
 * Sends batches of usage events to a running backend and compares both the answers and the events
 * that were taken. The steps build on each other: the list of taken events grows through the whole
 * test, so their order matters.
 */
import { expect, test } from 'vitest'
import { startBackend } from '#tests/support/local-backend.ts'
import { sessions } from '../sessions.ts'

const event = (name: string, extra = {}) => ({
  product: 'vedovud_client',
  event_name: name,
  event_time: '2026-05-20T08:00:00.000Z',
  platform: 'desktop',
  properties: { event_id: crypto.randomUUID(), ...extra },
})

test('some events need a session, and a batch that is too large or malformed is refused as a whole', async () => {
  const { origins, store, faults, trackedEvents } = await startBackend()
  const session = store.of(sessions).open()
  // The body is read only after a success; a refusal gives its status and `false`.
  const send = async (events: unknown[], cookie = '') => {
    const answer = await fetch(`${origins.default}/api/tracking/`, {
      method: 'POST',
      headers: { cookie },
      body: JSON.stringify({ events }),
    })
    return [answer.status, answer.ok && (await answer.json())]
  }
  const names = () => trackedEvents.map(taken => taken.event_name)
  // The first event is allowed without a session, the second is not.
  const both = [event('app_installed'), event('mail_send_confirmed')]

  expect(await send(both)).toEqual([200, { accepted: 1, dropped: 1 }])
  expect(await send(both, `session_id=${session}`)).toEqual([200, { accepted: 2, dropped: 0 }])
  // An ended session counts as none, although its cookie is still sent.
  store.of(sessions).end(session)
  expect(await send([event('app_quit')], `session_id=${session}`)).toEqual([200, { accepted: 0, dropped: 1 }])
  expect(await send([event('app_installed', { text: 'x'.repeat(600_000) })])).toEqual([413, false])
  expect(await send([{ event_name: 'app_installed' }, null])).toEqual([400, false])
  // One event from the first batch and two from the second; the refused batches left nothing.
  expect(names()).toEqual(['app_installed', 'app_installed', 'mail_send_confirmed'])

  // The planned faults apply one after the other. The client sees the same failure twice, but only
  // the second request has been counted.
  faults.plan('POST /api/tracking/', { drop: 'before-effect' })
  faults.plan('POST /api/tracking/', { drop: 'after-effect' })
  await expect(send([event('app_installed')])).rejects.toThrow('fetch failed')
  expect(names()).toHaveLength(3)
  await expect(send([event('app_installed')])).rejects.toThrow('fetch failed')
  expect(names()).toHaveLength(4)
})
