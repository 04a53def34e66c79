/*
 * Checks the animated placeholder on a simulated clock, so each expected text depends on the exact
 * delays of the steps before it. The helper starts the animation in its own effect scope and hands
 * out the refs that it reads, with a function that advances the clock and returns the text then
 * shown. Waits within a test add up.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { useTypedPlaceholder } from './typed-placeholder.ts'

const openTodo = (text: string) => ({ text, status: 'active', staleReason: null })

const startTyping = (texts: readonly string[]) => {
  vi.useFakeTimers()
  const todos = ref(texts.map(openTodo))
  const isRunning = ref(true)
  const isUserAway = ref(false)
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    vi.useRealTimers()
  })
  const shown = scope.run(() =>
    useTypedPlaceholder({
      todos: () => todos.value,
      isRunning: () => isRunning.value,
      isUserAway: () => isUserAway.value,
    }),
  )
  const after = (ms: number) => {
    vi.advanceTimersByTime(ms)
    return shown?.value
  }
  return { scope, todos, isRunning, isUserAway, after }
}

test('to-dos are typed and erased one after the other', () => {
  const { after } = startTyping(['Pay', '', 'Go'])
  // Even the first letter comes from a timer, whose delay is 0.
  expect(after(0)).toBe('P')
  expect(after(35 + 35)).toBe('Pay')
  expect(after(1799)).toBe('Pay')
  expect(after(1 + 20)).toBe('Pa')
  expect(after(14 + 14)).toBe('')
  // After the last erased letter come 350 ms of pause and 100 ms for skipping the empty to-do, so
  // G is due at 450 ms.
  expect(after(350 + 99)).toBe('')
  expect(after(1)).toBe('G')
})

test('while no one uses the computer, the complete suggestion stays', () => {
  const { isUserAway, after } = startTyping(['Pay', 'Go'])
  isUserAway.value = true
  expect(after(60_000)).toBe('Pay')
  isUserAway.value = false
  // The hold is renewed every 1800 ms from 70 ms on, so the next check comes at 61,270 ms. Go is
  // complete at 61,703 ms, just before this reads it at 61,800 ms.
  expect(after(1800)).toBe('Go')
})

test('without open to-dos it waits, and leaves no timer when it pauses or ends', async () => {
  const { scope, todos, isRunning, after } = startTyping([])
  expect(after(400)).toBeUndefined()
  todos.value = ['completed', 'dismissed'].map(status => ({ ...openTodo('Call'), status }))
  expect(after(500)).toBeUndefined()
  todos.value = [...todos.value, openTodo('Pay')]
  // An empty list is checked again every 500 ms, here at 1000 ms.
  expect(after(100)).toBe('P')
  isRunning.value = false
  // The watcher that stops the timer runs only with the next tick.
  await nextTick()
  expect(vi.getTimerCount()).toBe(0)
  isRunning.value = true
  await nextTick()
  // The pause kept both the text and the delay of 35 ms, so typing continues with the second
  // letter.
  expect(after(35)).toBe('Pa')
  scope.stop()
  expect(vi.getTimerCount()).toBe(0)
})
