import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useInjectQueue } from './inject-queue.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A turn that runs, and takes what it gets as soon as the test says so. */
const openTurn = () => {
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
    pass: (ms = 800) => vi.advanceTimersByTimeAsync(ms),
    ack: (answer: { accepted: boolean; messageId?: string; code?: string }, attempt = sent.at(-1)) =>
      queue.onAck({ reqId: 'r1', kind: 'inject-ack', injectId: attempt?.injectId ?? '', ...answer }),
    end() {
      turn.isLive = false
      queue.onTurnEnded()
    },
    phases: () => queue.pills.value.map(({ phase, parked }) => (parked ? 'parked' : phase)),
  }
}

test('what a turn has not taken when it ends becomes one message', () => {
  const { turn, queue, asks, end } = openTurn()
  turn.isAttached = false
  queue.enqueue('one')
  queue.enqueue('two', ['picture'])
  queue.enqueue('three')
  end()
  expect(asks).toEqual([{ prompt: 'one\n\ntwo\n\nthree', images: ['picture'], key: expect.any(String) }])
  expect(queue.pills.value).toEqual([])

  turn.isLive = true
  const key = queue.enqueue('alone')
  end()
  expect(asks[1]).toMatchObject({ prompt: 'alone', key })
})

test('a message that the turn has taken waits for its echo, which is no message of its own', async () => {
  const { queue, sent, marked, messages, ack, pass, end, phases, asks } = openTurn()
  const keys = ['one', 'two', 'three', 'four'].map(prompt => queue.enqueue(prompt))
  expect(sent).toEqual([])
  await pass()
  expect(sent.map(({ prompt }) => prompt)).toEqual(['one', 'two', 'three', 'four'])
  expect(queue.hasInFlight()).toBe(true)

  ack({ accepted: true, messageId: 's1' }, sent[0])
  messages.add('s2')
  ack({ accepted: true, messageId: 's2' }, sent[1])
  expect([phases(), marked]).toEqual([['delivered', 'sending', 'sending'], ['s2']])
  expect([queue.claimEcho('s1', ''), queue.claimEcho('s1', ''), queue.claimEcho('other', '')]).toEqual([
    true,
    false,
    false,
  ])
  // The echo of the third comes before its confirmation, that of the fourth after the turn.
  expect(queue.claimEcho('s3', keys[2] ?? '')).toBe(true)
  end()
  ack({ accepted: true, messageId: 's4' }, sent[3])
  expect([queue.claimEcho('s4', ''), queue.hasInFlight(), phases(), asks]).toEqual([true, false, [], []])
  expect(marked).toEqual(['s2', 's1', 's3', 's4'])
})

test('the echo of a dismissed message is known, before and after its confirmation', async () => {
  const { queue, sent, ack, pass, phases } = openTurn()
  for (const prompt of ['one', 'two', 'unsent']) queue.enqueue(prompt)
  await pass()
  for (const { key } of sent.slice(0, 2)) queue.dismiss(key)
  ack({ accepted: true, messageId: 's1' }, sent[0])
  expect(queue.claimEcho('s1', '')).toBe(true)
  expect(queue.claimEcho('s2', sent[1]?.key ?? '')).toBe(true)
  expect([phases(), queue.hasInFlight()]).toEqual([['sending'], true])
})

test.each([true, false])(
  'a dismissed message of which nothing is heard holds nothing up; it has left: %s',
  async leaves => {
    const { turn, queue, asks, pass, end } = openTurn()
    turn.leaves = leaves
    const key = queue.enqueue('never mind')
    vi.advanceTimersByTime(800)
    queue.dismiss(key)
    queue.enqueue('later')
    turn.isNextBeginning = true
    end()
    turn.isNextBeginning = false
    await pass(10_000)
    expect([queue.hasInFlight(), asks.map(({ prompt }) => prompt)]).toEqual([false, ['later']])
  },
)

test('a message that fails is tried four times, then in the next turn, once for each', async () => {
  const { turn, queue, sent, ack, pass, phases, events } = openTurn()
  queue.enqueue('one')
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

test('a turn that ends while a message is on its way waits for what comes of it, and for a turn that begins', async () => {
  const { turn, queue, sent, asks, ack, pass, end } = openTurn()
  queue.enqueue('on its way')
  await pass()
  queue.enqueue('later')
  end()
  expect(asks).toEqual([])
  turn.isNextBeginning = true
  ack({ accepted: false })
  expect(asks).toEqual([])
  // That one has ended too.
  turn.isNextBeginning = false
  queue.onTurnEnded()
  expect(asks).toMatchObject([{ prompt: 'on its way\n\nlater' }])
  expect(sent).toHaveLength(1)
})

test('what waits goes out when a connection comes back, also if the turn has ended meanwhile', async () => {
  const { turn, queue, sent, asks, pass } = openTurn()
  turn.isAttached = false
  queue.enqueue('one')
  await pass()
  expect(sent).toEqual([])
  turn.isLive = false
  queue.onReady()
  expect(asks).toMatchObject([{ prompt: 'one' }])
})

test('a stop gives back all that the server has not confirmed, and late answers change nothing', async () => {
  const { queue, sent, asks, ack, pass, end } = openTurn()
  for (const prompt of ['taken', 'on its way']) queue.enqueue(prompt)
  await pass()
  ack({ accepted: true, messageId: 's1' }, sent[0])
  queue.enqueue('unsent')
  expect(queue.takeForStop().map(({ prompt }) => prompt)).toEqual(['on its way', 'unsent'])
  ack({ accepted: false })
  await pass(20_000)
  end()
  expect([queue.pills.value, asks, sent.length, vi.getTimerCount()]).toEqual([[], [], 2, 0])
})

test('only a text that is still here can be taken back to change it', async () => {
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
