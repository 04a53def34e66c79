/*
 * Checks with fake timers how a growing answer reaches the view. The single test replaces the
 * message list many times in one instant and compares arrays by identity, so each distinct array
 * that the composable returns counts as one redraw.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { computed, effectScope, ref, shallowRef } from 'vue'
import { answer, userMessage } from '#tests/support/agent/example-messages.ts'
import type { AgentMessage } from '../session/types.ts'
import { useSteadyMessages } from './steady-messages.ts'

test('words that arrive together are drawn together, while a new message or the end of the answer shows at once', () => {
  vi.useFakeTimers()
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    vi.useRealTimers()
  })
  const messages = shallowRef<readonly AgentMessage[]>([userMessage('1'), answer('a', '')])
  const busy = ref(true)
  const state = { messages: computed(() => messages.value), busy: computed(() => busy.value) }
  const shown = scope.run(() => useSteadyMessages(state))
  const drawn = new Set<unknown>()
  const write = (text: string): void => {
    // `with` copies the array. A `shallowRef` notices only a new array, not a change within the
    // old one.
    messages.value = messages.value.with(-1, answer('a', text))
    drawn.add(shown?.value)
  }

  // The first write passes the throttle at once, and the other 99 fall into its interval, so every
  // read returns the array of the first write.
  for (let length = 1; length <= 100; length++) write('x'.repeat(length))
  expect(drawn.size).toBe(1)
  vi.advanceTimersByTime(100)
  expect(shown?.value).toBe(messages.value)

  write('One moment.')
  write('One moment. Or two.')
  messages.value = [...messages.value, answer('b', '')]
  expect(shown?.value).toBe(messages.value)

  // No time has passed since the last throttled redraw, so both changes are held back until `busy`
  // turns false.
  messages.value = messages.value.with(-1, answer('b', 'Done'))
  messages.value = messages.value.with(-1, answer('b', 'Done.'))
  expect(shown?.value).not.toBe(messages.value)
  busy.value = false
  expect(shown?.value).toBe(messages.value)
})
