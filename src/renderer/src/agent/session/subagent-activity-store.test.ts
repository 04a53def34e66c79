/*
 * Feeds hand-made events to the store of helper activity and checks the history, counters and deck
 * that result. `frame` builds a valid event in which a test replaces single fields, and `open`
 * pairs the store with a reader for the titles in a call's history. The tests cover repeats found
 * by step number, by cursor and by comparison, then the shaping of entries, broken input and the
 * limit on calls.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test } from 'vitest'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { useSubagentActivityStore } from './subagent-activity-store.ts'

let push: ReturnType<typeof openPageBridge>['push']
beforeEach(() => {
  ;({ push } = openPageBridge({}))
  // A store lives in its Pinia, so a new one also starts without the counts of the previous test.
  setActivePinia(createPinia())
})

const frame = (fields: object = {}) => ({
  call_id: 'c1',
  child_session_id: 's1',
  kind: 'tool',
  state: 'running',
  title: 'Read',
  ...fields,
})

const open = () => {
  const store = useSubagentActivityStore()
  return {
    store,
    titles: (callId = 'c1') => store.getActivity(callId)?.history.map(({ title }) => title) ?? [],
  }
}

// Step x accepts 1 and 2, then refuses the second 2 and the 0. Step y has its own count, so its 2
// passes. The next 1 empties the counts of both steps, so 1 and 2 pass again.
test('each numbered entry counts once, and a restart begins a new count', () => {
  const { store, titles } = open()
  const tell = (seq: number, title: string, step = 'x') => store.apply(frame({ seq, title, step_id: step }))
  tell(1, 'a')
  tell(2, 'b')
  tell(2, 'again')
  tell(0, 'never')
  tell(2, 'c', 'y')
  tell(1, 'd')
  tell(2, 'e')
  expect(titles()).toEqual(['a', 'b', 'c', 'd', 'e'])
})

// The equal `seq` of 5 would block all but the first entry if numbers decided. "10" must count as
// newer than "9", which a plain text comparison would get wrong.
test('with cursors, each entry counts once, whatever its number', () => {
  const { store, titles } = open()
  for (const [cursor, title] of ['9', '10', '9', '10', '11'].map(
    (cursor, index) => [cursor, `${index}`] as const,
  ))
    store.apply(frame({ seq: 5, title }), { cursor })
  expect(titles()).toEqual(['0', '1', '4'])
})

test('repeated entries are recognised, and do not count as a sign of life', () => {
  const { store, titles } = open()
  store.apply(frame({ title: 'old' }), { replay: true })
  expect(store.getActivity('c1')?.lastLiveAt).toBeNull()
  store.apply(frame({ title: 'new' }))
  // Here the flag is in the frame itself, which has the same effect as the option above.
  store.apply(frame({ title: 'old', replay: true }))
  expect(titles()).toEqual(['old', 'new'])
  expect(store.getActivity('c1')?.lastLiveAt).toEqual(expect.any(Number))
})

test('steps are counted, a growing text stays one entry, and a deck is not an entry', () => {
  const { store, titles } = open()
  const done = frame({
    state: 'completed',
    agent: 'writer',
    detail: { promoted: true, tail: 'x'.repeat(9000) },
  })
  // The second `done` equals the latest entry, so three events give two entries and two completed
  // steps.
  for (const told of [done, done, frame({ title: 'next', state: 'completed' })]) store.apply(told)
  for (const title of ['W', 'We', 'We are']) store.apply(frame({ kind: 'text', title, step_id: 't' }))
  // These have no step id, so they stay two entries although their kind is a rolling one.
  for (const title of ['one', 'other']) store.apply(frame({ kind: 'status', title }))
  store.apply(frame({ kind: 'deck', title: 'Plan' }))
  expect(titles()).toEqual(['Read', 'next', 'We are', 'one', 'other'])
  expect(store.getActivity('c1')).toMatchObject({ completedSteps: 2, agentSlug: 'writer', promoted: true })
  expect(store.getActivity('c1')?.history[0]?.detail?.tail).toHaveLength(8000)
  expect(store.getDeck('c1')).toBe('Plan')
})

test('entries without ids or of unknown kinds are ignored', () => {
  const { store } = open()
  const broken = [
    null,
    'text',
    [],
    frame({ call_id: 7 }),
    frame({ child_session_id: '' }),
    frame({ kind: 'x' }),
  ]
  for (const told of [...broken, frame({ state: undefined })]) store.apply(told)
  expect(store.byCallId.size).toBe(0)
})

test('if there are too many calls, the oldest finished one is removed, and none remains for the next user', () => {
  const { store } = open()
  const start = (call: number, state = 'running') =>
    store.apply(frame({ call_id: `c${call}`, state, seq: 5 }))
  const missing = (): readonly number[] =>
    Array.from({ length: 52 }, (_, index) => index + 1).filter(call => !store.getActivity(`c${call}`))
  for (let call = 1; call <= 50; call++) start(call)
  start(51, 'completed')
  // No other call has ended when the 51st arrives, and the new one is exempt, so the first running
  // call goes.
  expect(missing()).toEqual([1, 52])
  start(52)
  // Now call 51 has ended and is no longer the newest, so it goes before the older running calls.
  expect(missing()).toEqual([1, 51])

  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  expect(store.byCallId.size).toBe(0)
  start(2)
  // Call 2 had already used number 5. The entry is accepted because signing out has cleared the
  // counts too.
  expect(store.getActivity('c2')?.history).toHaveLength(1)
})
