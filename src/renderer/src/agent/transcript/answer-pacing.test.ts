/*
 * Runs the pacing of a growing answer on a fake clock and records the text at each rendering.
 * `openAnswer` starts it inside an effect scope, and `write` adds text and waits until the watcher
 * has seen it, so a test decides exactly how much time lies between two pieces.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { STREAM_RENDER_INTERVAL_MS, useAnswerPacing } from './answer-pacing.ts'

beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  vi.advanceTimersByTime(10_000)
})
afterEach(() => vi.useRealTimers())

const openAnswer = (workMs = 0) => {
  const scope = effectScope()
  const content = ref('')
  const isStreaming = ref(true)
  const shown: string[] = []
  scope.run(() =>
    useAnswerPacing({ content: () => content.value, isStreaming: () => isStreaming.value }, () => {
      // Moving the clock inside the rendering makes it seem to take `workMs`, which the pause is
      // calculated from.
      vi.advanceTimersByTime(workMs)
      shown.push(content.value)
    }),
  )
  const write = async (text: string): Promise<void> => {
    content.value += text
    await nextTick()
  }
  return { scope, isStreaming, shown, write }
}

test('a growing answer is rendered once per interval, with all text that has arrived by then', async () => {
  const { shown, write } = openAnswer()
  for (const letter of 'abcdefghij') {
    await write(letter)
    vi.advanceTimersByTime(STREAM_RENDER_INTERVAL_MS / 4)
  }
  // The letters come every 25 ms. "a" is rendered at 0, "b" starts a timer for the rest of the 100
  // ms, and at 100 the text is "abcd". "e" starts the next timer, which ends at 200 with
  // "abcdefgh".
  expect(shown).toEqual(['', 'a', 'abcd', 'abcdefgh'])
  await vi.advanceTimersByTimeAsync(STREAM_RENDER_INTERVAL_MS)
  expect(shown.at(-1)).toBe('abcdefghij')
  vi.advanceTimersByTime(STREAM_RENDER_INTERVAL_MS)
  await write('k')
  expect(shown.at(-1)).toBe('abcdefghijk')
})

test('an answer that is slow to render leaves most of the time to the user', async () => {
  const { shown, write, isStreaming } = openAnswer(200)
  await write('a')
  await write('b')
  // Rendering "a" took 200 ms, so the pause is 3 × 200 = 600 ms and "b" has to wait for all of it.
  vi.advanceTimersByTime(599)
  expect(shown.at(-1)).toBe('a')
  vi.advanceTimersByTime(1)
  expect(shown.at(-1)).toBe('ab')
  await write('c')
  isStreaming.value = false
  await nextTick()
  expect(shown.at(-1)).toBe('abc')
})

test('the end and later changes show at once, and nothing remains to be rendered', async () => {
  const { scope, isStreaming, shown, write } = openAnswer()
  await write('a')
  await write('b')
  // "b" is still waiting for its timer here. The end renders it at once and stops that timer, so
  // it is not rendered twice.
  isStreaming.value = false
  await nextTick()
  await write('c')
  expect(shown).toEqual(['', 'a', 'ab', 'abc'])
  expect(vi.getTimerCount()).toBe(0)

  isStreaming.value = true
  await write('d')
  expect(vi.getTimerCount()).toBe(1)
  // No time has passed since "c", so "d" had to wait. Stopping the scope must also clear its
  // timer, or it would fire after the component is gone.
  scope.stop()
  expect(vi.getTimerCount()).toBe(0)
})
