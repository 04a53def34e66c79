/*
 * Runs `useVoiceInput` against a page bridge that notes what it is told, and against a real audio
 * graph in place of the microphone. Before each test a fresh dictation is set up in its own effect
 * scope: `grant` decides which stream it gets, `begin` brings it to the state `speech`, and `say`
 * plays the server. What comes out is read from `calls`, `pieces`, `inserted` and the toasts.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { effectScope } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { VoiceMessage } from '#shared/types/voice.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { useVoiceInput } from './voice-input.ts'

/** What the main process was told, in order, each with its session. */
let calls: [name: string, sessionId: string][]
let pieces: Uint8Array[]
let inserted: string[]
let voice: ReturnType<typeof useVoiceInput>
let say: (...messages: VoiceMessage[]) => void
let context: AudioContext
/** Replaces the user's microphone. */
let grant: () => Promise<MediaStream>

beforeEach(async () => {
  calls = []
  pieces = []
  inserted = []
  // Pieces that follow one another leave a single `audio` entry, so the list of names does not
  // depend on how many blocks the machine managed to send. The sound itself is kept piece by
  // piece.
  const take = (name: string) => (given: Readonly<{ sessionId: string; pcm?: Uint8Array }>) => {
    if (given.pcm) pieces.push(given.pcm)
    if (!given.pcm || calls.at(-1)?.[0] !== name) calls.push([name, given.sessionId])
    return { success: true, data: true } as const
  }
  const { push } = openPageBridge({
    voice: { start: take('start'), audioChunk: take('audio'), commit: take('commit'), stop: take('stop') },
    log: { forward: () => ({ success: true, data: true }) },
  })
  // Addresses the messages to the session that was started last, because the dictation drops
  // events with another session's id.
  say = (...messages) => {
    const [, sessionId = ''] = calls.findLast(([name]) => name === 'start') ?? []
    for (const message of messages) push('voice', 'onEvent', { ...message, sessionId })
  }
  context = new AudioContext()
  onTestFinished(() => context.close())
  grant = async () => new MediaStreamAudioDestinationNode(context).stream
  // Looks `grant` up at each call, so a test can still replace it after this setup.
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(() => grant())
  const scope = effectScope()
  voice = scope.run(() => useVoiceInput({ insertText: text => inserted.push(text) })) as typeof voice
  onTestFinished(() => {
    scope.stop()
    vi.restoreAllMocks()
  })
  // Before a click the browser neither plays nor records anything.
  await userEvent.click(document.body)
})

/**
 * Needs an idle dictation, since a click during a running one would end it. The last call may
 * already be `audio`: the microphone is opened without waiting for the answer to `start`.
 */
const begin = async () => {
  voice.handleMicClick()
  await expect.poll(() => calls.at(-1)?.[0]).toMatch(/start|audio/)
  say({ type: 'opened' })
  expect(voice.recordingStatus.value).toBe('speech')
}
const names = () => calls.map(([name]) => name)
const toasts = () => useAppToast().toasts.value.map(({ text }) => text)

const HALF = { type: 'transcription_delta', text: ' I can ' } as const
const WHOLE = { type: 'transcription_complete', text: ' I can come ' } as const
const OTHER = { type: 'whisper_transcription', text: 'Icon comb' } as const
const FINISH = { type: 'finish' } as const
/**
 * Puts an action of another type first, which has to be skipped without counting as an insertion.
 */
const insertion = (...values: string[]): VoiceMessage => ({
  type: 'computer',
  actions: [{ type: 'unknown', raw: {} }, ...values.map(value => ({ type: 'insert', value }) as const)],
})

// Each row holds what the server says and what must end up in the field. With `HALF, OTHER,
// FINISH` the transcript is still empty when `OTHER` comes, so that is taken; after `WHOLE` it is
// filled, and `OTHER` changes nothing. A second `FINISH` finds no dictation and is dropped.
test.each<[string, VoiceMessage[], string[]]>([
  ['the whole text', [HALF, OTHER, WHOLE, FINISH], ['I can come']],
  ['the whole text, whatever follows it', [WHOLE, OTHER, FINISH, FINISH], ['I can come']],
  ['another reading where there is no whole text', [HALF, OTHER, FINISH], ['Icon comb']],
  ['what was understood when the line ends', [HALF, { type: 'closed' }], ['I can']],
  [
    'what the server inserts, and nothing twice',
    [HALF, WHOLE, insertion('Yes', '', '!'), FINISH],
    ['Yes', '!'],
  ],
  ['what was understood when the server inserts nothing', [WHOLE, insertion(''), FINISH], ['I can come']],
  ['what was understood before a failure', [HALF, { type: 'error', message: 'broken' }], ['I can']],
  ['nothing when nobody has spoken', [FINISH], []],
  ['nothing when the line ends before anything was understood', [{ type: 'closed' }], []],
])('%s is inserted', async (_, messages, texts) => {
  await begin()
  say(...messages)
  expect(inserted).toEqual(texts)
  expect([voice.recordingStatus.value, voice.interimText.value]).toEqual(['start', ''])
  expect(useAppToast().toasts.value).toHaveLength(messages.some(({ type }) => type === 'error') ? 1 : 0)
  // Nothing is left for the next time.
  voice.commit()
  await begin()
  say(FINISH)
  expect(inserted).toEqual(texts)
})

test('the sound reaches the main process at 24 kHz until the user has finished, and the microphone is released', async () => {
  const tone = new OscillatorNode(context)
  const microphone = new MediaStreamAudioDestinationNode(context)
  tone.connect(microphone)
  tone.start()
  grant = async () => microphone.stream
  await begin()
  await expect.poll(() => pieces.length).toBeGreaterThan(3)
  voice.handleMicClick()
  expect(voice.recordingStatus.value).toBe('processing')
  expect(microphone.stream.getTracks().map(({ readyState }) => readyState)).toEqual(['ended'])
  const count = pieces.length
  // A click during `processing` does nothing: it neither begins a second dictation nor cuts off
  // the wait for the last words.
  voice.handleMicClick()
  say(WHOLE, FINISH)
  await expect.poll(names).toEqual(['start', 'audio', 'commit', 'stop'])
  expect(pieces).toHaveLength(count)
  const samples = pieces.flatMap(({ buffer }) => [...new Int16Array(buffer as ArrayBuffer)])
  // Each block of 4096 samples becomes one piece. At 48 000 samples per second that makes 4096 ×
  // 24 000 / 48 000 = 2048 samples.
  expect(samples.length / count).toBe(Math.round((4096 * 24_000) / context.sampleRate))
  // A tone of 440 Hz rises through zero as often in each second. A busy machine leaves gaps in it.
  const rises = samples.flatMap((sample, index) =>
    sample >= 0 && (samples[index - 1] ?? 0) < 0 ? [index] : [],
  )
  const waves = rises.slice(1).map((rise, index) => rise - (rises[index] ?? 0))
  // The median wave is not disturbed by a few gaps. One wave of 440 Hz takes 24 000 / 440 ≈ 54.5
  // samples, so 54 or 55 are expected, which give about 444 or 436 Hz. The check allows less than
  // 5 Hz of difference; 53 or 56 samples would fail.
  const usual = waves.toSorted((one, other) => one - other)[waves.length >> 1]
  expect(24_000 / (usual ?? 0)).toBeCloseTo(440, -1)
})

test('after 15 s without an answer from the server, the text so far is used', async () => {
  await begin()
  say(HALF)
  // Has to come before the click, which sets the timer for the time limit.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  voice.handleMicClick()
  vi.advanceTimersByTime(14_999)
  expect([inserted, voice.statusText.value]).toEqual([[], 'Writing down what you said…'])
  vi.advanceTimersByTime(1)
  expect([inserted, voice.recordingStatus.value]).toEqual([['I can'], 'start'])
})

test('unplugging the microphone ends the dictation, and keeps the text so far', async () => {
  const { stream } = new MediaStreamAudioDestinationNode(context)
  grant = async () => stream
  await begin()
  await expect.poll(names).toContain('audio')
  // Stopping a track from code fires no `ended` event, so the loss of the device is imitated by
  // sending one.
  for (const track of stream.getTracks()) track.dispatchEvent(new Event('ended'))
  expect([voice.recordingStatus.value, toasts()]).toEqual([
    'processing',
    ['The dictation has stopped. Please try again.'],
  ])
  // The error still commits the whole text. Its own toast replaces the one from the lost
  // microphone, so a single toast remains.
  say(WHOLE, { type: 'error', message: 'Too late' })
  expect([inserted, toasts()]).toEqual([['I can come'], ['The dictation has stopped. Please try again.']])
})

test('a refused or missing microphone ends its dictation without a notice, but never a later dictation', async () => {
  const answers = [Promise.withResolvers<MediaStream>(), Promise.withResolvers<MediaStream>()]
  // A copy to take from, so that `answers` keeps both promises for the test to settle.
  const asked = [...answers]
  grant = () => asked.shift()?.promise ?? Promise.reject(new Error('Asked too often'))
  const refusal = new DOMException('no', 'NotAllowedError')
  voice.handleMicClick()
  voice.handleMicClick()
  expect(voice.recordingStatus.value).toBe('start')
  voice.handleMicClick()
  // This refusal belongs to the first dictation, which the second click has aborted. It must leave
  // the one begun by the third click in `connecting`.
  answers[0]?.reject(refusal)
  await expect.poll(names).toEqual(['start', 'stop', 'start'])
  expect(voice.recordingStatus.value).toBe('connecting')
  answers[1]?.reject(refusal)
  await expect.poll(names).toEqual(['start', 'stop', 'start', 'stop'])
  grant = () => Promise.reject(new DOMException('no', 'NotFoundError'))
  voice.handleMicClick()
  expect(voice.recordingStatus.value).toBe('connecting')
  await expect.poll(() => voice.recordingStatus.value).toBe('start')
  expect(toasts()).toEqual([])
})

test('a microphone that is allowed only after the dictation has ended is released at once', async () => {
  const allowed = Promise.withResolvers<MediaStream>()
  grant = () => allowed.promise
  // The server's `opened` is enough for `speech`, even while the microphone has not been granted.
  await begin()
  voice.cleanup()
  const { stream } = new MediaStreamAudioDestinationNode(context)
  allowed.resolve(stream)
  await expect.poll(() => stream.active).toBe(false)
})
