/*
 * Drives the queue through a fake conversation whose answers each test controls, and checks what
 * is sent, what stays on screen and what becomes an ordinary message. Time is faked too: `pass`
 * lets the flush delay or the confirmation timeout run out, and `ack` plays the server's
 * confirmation. A confirmation names the id of one attempt, so `pass` has to come before `ack`.
 * What the queue reports back is collected in plain lists, which the tests compare at the end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useInjectQueue } from './inject-queue.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Opens a running turn that accepts messages when the test says so. */
const openTurn = () => {
  // The turn starts live and connected. `leaves` is what `inject` resolves to, so false plays a
  // send that fails at once.
  const turn = { isLive: true, isNextBeginning: false, isAttached: true, leaves: true }
  const sent: { injectId: string; prompt: string; key: string }[] = []
  const asks: { prompt: string; images: readonly string[]; key: string }[] = []
  const events: string[] = []
  const messages = new Set<string>()
  const marked: string[] = []
  const queue = useInjectQueue({
    inject: async (injectId, prompt, key) => {
      sent.push({ injectId, prompt, key })
      return turn.leaves
    },
    isTurnLive: () => turn.isLive,
    // Between two turns, neither `isTurnLive` nor `isIdle` is true. `isNextBeginning` creates that
    // gap.
    isIdle: () => !turn.isLive && !turn.isNextBeginning,
    isAttached: () => turn.isAttached,
    sendAsAsk: (prompt, images, _, key) => void asks.push({ prompt, images, key }),
    hasMessage: id => messages.has(id),
    markInjected: id => void marked.push(id),
    track: (name, properties) =>
      void events.push(`${name.slice('agent_inject_'.length)} ${properties?.code ?? ''}`),
  })
  return {
    turn,
    queue,
    sent,
    asks,
    events,
    messages,
    marked,
    // The default equals the flush delay. The asynchronous variant also lets the promise of
    // `inject` settle, after which the queue sets its confirmation timer.
    pass: (ms = 800) => vi.advanceTimersByTimeAsync(ms),
    // Answers the latest attempt unless another is given. Before anything was sent, the id is
    // empty and the queue ignores the call.
    ack: (answer: { accepted: boolean; messageId?: string; code?: string }, attempt = sent.at(-1)) =>
      queue.onAck({ reqId: 'r1', kind: 'inject-ack', injectId: attempt?.injectId ?? '', ...answer }),
    // The turn must stop being live first, because the queue combines nothing while a turn is
    // live.
    end() {
      turn.isLive = false
      queue.onTurnEnded()
    },
    // A parked message still has the phase 'unsent', so parking is shown in its place.
    phases: () => queue.pills.value.map(({ phase, parked }) => (parked ? 'parked' : phase)),
  }
}

test('messages that a turn has not accepted before its end become one message', () => {
  const { turn, queue, asks, end } = openTurn()
  turn.isAttached = false
  queue.enqueue('one')
  queue.enqueue('two', ['picture'])
  queue.enqueue('three')
  end()
  expect(asks).toEqual([{ prompt: 'one\n\ntwo\n\nthree', images: ['picture'], key: expect.any(String) }])
  expect(queue.pills.value).toEqual([])

  // A single remaining message keeps its key as its id, while the combined one above got a new id.
  turn.isLive = true
  const key = queue.enqueue('alone')
  end()
  expect(asks[1]).toMatchObject({ prompt: 'alone', key })
})

test('an accepted message waits until the server repeats it, which does not create another message', async () => {
  const { queue, sent, marked, messages, ack, pass, end, phases, asks } = openTurn()
  const keys = ['one', 'two', 'three', 'four'].map(prompt => queue.enqueue(prompt))
  expect(sent).toEqual([])
  await pass()
  expect(sent.map(({ prompt }) => prompt)).toEqual(['one', 'two', 'three', 'four'])
  expect(queue.hasInFlight()).toBe(true)

  // The first message is confirmed before its repetition and stays as 'delivered'. The second is
  // already in the conversation when its confirmation comes, so it is marked and removed at once.
  ack({ accepted: true, messageId: 's1' }, sent[0])
  messages.add('s2')
  ack({ accepted: true, messageId: 's2' }, sent[1])
  expect([phases(), marked]).toEqual([['delivered', 'sending', 'sending'], ['s2']])
  expect([queue.claimEcho('s1', ''), queue.claimEcho('s1', ''), queue.claimEcho('other', '')]).toEqual([
    true,
    false,
    false,
  ])
  // The third message is repeated before its confirmation, the fourth after the end of the turn.
  expect(queue.claimEcho('s3', keys[2] ?? '')).toBe(true)
  // The fourth message is still on its way here. Its late confirmation moves it off screen, but
  // the repetition must still be recognised.
  end()
  ack({ accepted: true, messageId: 's4' }, sent[3])
  expect([queue.claimEcho('s4', ''), queue.hasInFlight(), phases(), asks]).toEqual([true, false, [], []])
  expect(marked).toEqual(['s2', 's1', 's3', 's4'])
})

test('a dismissed message is recognised when the server repeats it, before and after its confirmation', async () => {
  const { queue, sent, ack, pass, phases } = openTurn()
  for (const prompt of ['one', 'two', 'unsent']) queue.enqueue(prompt)
  await pass()
  // Both were sent, so the queue remembers them off screen. The first is then recognised by the
  // server's id, the second by its own key. The third was sent as well, despite its text, and
  // remains as 'sending'.
  for (const { key } of sent.slice(0, 2)) queue.dismiss(key)
  ack({ accepted: true, messageId: 's1' }, sent[0])
  expect(queue.claimEcho('s1', '')).toBe(true)
  expect(queue.claimEcho('s2', sent[1]?.key ?? '')).toBe(true)
  expect([phases(), queue.hasInFlight()]).toEqual([['sending'], true])
})

test.each([true, false])(
  'a dismissed message without a confirmation blocks nothing; it was sent: %s',
  async leaves => {
    const { turn, queue, asks, pass, end } = openTurn()
    turn.leaves = leaves
    const key = queue.enqueue('never mind')
    // Time advances synchronously here, so the message is dismissed before the result of `inject`
    // is known.
    vi.advanceTimersByTime(800)
    queue.dismiss(key)
    queue.enqueue('later')
    // While the next turn is starting, 'later' is held back. It goes out once the dismissed
    // message is given up, either by the failed send or after the timeout.
    turn.isNextBeginning = true
    end()
    turn.isNextBeginning = false
    await pass(10_000)
    expect([queue.hasInFlight(), asks.map(({ prompt }) => prompt)]).toEqual([false, ['later']])
  },
)

test('a failing message is sent four times, and again in the next turn', async () => {
  const { turn, queue, sent, ack, pass, phases, events } = openTurn()
  queue.enqueue('one')
  // The attempts fail in four ways: by timeout, by a failed send, by a rejection without a code
  // and by one with a code. The fourth failure parks the message, so the following 20 seconds
  // bring no fifth attempt.
  await pass()
  await pass(10_000)
  expect(phases()).toEqual(['unsent'])
  turn.leaves = false
  await pass()
  turn.leaves = true
  await pass()
  ack({ accepted: false })
  await pass()
  ack({ accepted: false, code: 'busy' })
  await pass(20_000)
  expect([sent.length, phases()]).toEqual([4, ['parked']])
  expect(events.filter(event => event.startsWith('failed'))).toEqual([
    'failed ack_timeout',
    'failed send_failed',
    'failed rejected',
    'failed busy',
  ])

  // A new turn releases the parked message with a fresh count and sends it without delay.
  // 'inject_disabled' then parks it after one failure, and announcing the same turn again does not
  // release it.
  queue.onTurnStarted('a2')
  await pass(0)
  ack({ accepted: false })
  expect(phases()).toEqual(['unsent'])
  await pass()
  ack({ accepted: false, code: 'inject_disabled' })
  queue.onTurnStarted('a2')
  await pass()
  expect([sent.length, phases()]).toEqual([6, ['parked']])
})

test('at the end of a turn, messages on their way are waited for, and so is a turn that is starting', async () => {
  const { turn, queue, sent, asks, ack, pass, end } = openTurn()
  queue.enqueue('on its way')
  await pass()
  queue.enqueue('later')
  end()
  expect(asks).toEqual([])
  // The rejected message is unsent again, but a starting turn could still take it, so nothing is
  // combined yet.
  turn.isNextBeginning = true
  ack({ accepted: false })
  expect(asks).toEqual([])
  // The next turn has ended too.
  turn.isNextBeginning = false
  queue.onTurnEnded()
  expect(asks).toMatchObject([{ prompt: 'on its way\n\nlater' }])
  expect(sent).toHaveLength(1)
})

test('waiting messages are sent when the connection is back, even if the turn has ended meanwhile', async () => {
  const { turn, queue, sent, asks, pass } = openTurn()
  turn.isAttached = false
  queue.enqueue('one')
  await pass()
  expect(sent).toEqual([])
  turn.isLive = false
  // The earlier flush found no connection and set no new timer, so this call has to pick the
  // message up.
  queue.onReady()
  expect(asks).toMatchObject([{ prompt: 'one' }])
})

test('a stop returns all unconfirmed messages, and late answers change nothing', async () => {
  const { queue, sent, asks, ack, pass, end } = openTurn()
  for (const prompt of ['taken', 'on its way']) queue.enqueue(prompt)
  await pass()
  ack({ accepted: true, messageId: 's1' }, sent[0])
  queue.enqueue('unsent')
  // 'taken' is not returned, because the agent has already accepted it.
  expect(queue.takeForStop().map(({ prompt }) => prompt)).toEqual(['on its way', 'unsent'])
  ack({ accepted: false })
  await pass(20_000)
  end()
  // A timer count of zero shows that the stop cleared the flush and the confirmation timers.
  expect([queue.pills.value, asks, sent.length, vi.getTimerCount()]).toEqual([[], [], 2, 0])
})

test('only an unsent text can be taken back for editing', async () => {
  const { queue, pass } = openTurn()
  const [text, picture] = [queue.enqueue('text'), queue.enqueue('picture', ['p'])]
  expect([queue.takeForEdit(text), queue.takeForEdit(text), queue.takeForEdit(picture)]).toEqual([
    'text',
    null,
    null,
  ])
  await pass()
  expect(queue.takeForEdit(picture)).toBeNull()
})
