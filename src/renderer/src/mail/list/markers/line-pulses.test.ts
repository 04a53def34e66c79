/*
 * Runs the flag highlights without a component, in an effect scope that a test can stop. Each step
 * replaces the whole list, waits for the watcher, and then reads which ids are lit. Time moves
 * only when a test moves it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { computed, effectScope, nextTick, shallowRef } from 'vue'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { useFlagPulses } from './line-pulses.ts'

// Only the timers that end a highlight are faked, so nextTick still resolves by itself.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

/** Shows messages by id. A star after the id stands for a flag. */
const showMessages = (...first: string[]) => {
  const rowsOf = (names: readonly string[]) =>
    new Map(
      names.map(name => {
        const id = name.replace('*', '')
        return [id, exampleEmail(id, '', { isStarred: name !== id })]
      }),
    )
  const shown = shallowRef(first)
  const listedEmails = computed(() => rowsOf(shown.value))
  const scope = effectScope()
  const { justFlaggedIds } = scope.run(() => useFlagPulses({ listedEmails })) ?? {}
  return {
    scope,
    pulsing: () => [...(justFlaggedIds?.value ?? [])],
    async show(...names: string[]): Promise<void> {
      shown.value = names
      await nextTick()
      // The second tick is for a highlight that restarts: it is taken away first and set again one
      // tick later.
      await nextTick()
    },
  }
}

test('a line is highlighted when its flag changes, but not when its message comes into the list', async () => {
  const { pulsing, show } = showMessages('a*', 'b')
  await show('a*', 'b', 'c*')
  expect(pulsing()).toEqual([])
  await show('a', 'b*', 'c*')
  expect(pulsing()).toEqual(['a', 'b'])
  await show('b*', 'c*')
  expect(pulsing()).toEqual(['b'])
  // The line left without a flag and returns with one, but leaving made the list forget it.
  await show('a*', 'b*', 'c*')
  expect(pulsing()).toEqual(['b'])
  vi.runAllTimers()
  expect(pulsing()).toEqual([])
})

test('a second change starts the highlight again, with one timer', async () => {
  const { scope, pulsing, show } = showMessages('a')
  await show('a*')
  vi.advanceTimersByTime(500)
  await show('a')
  // Now at 1000 ms. The first timer would have ended at 700; the one restarted at 500 runs until
  // 1200.
  vi.advanceTimersByTime(500)
  expect([pulsing(), vi.getTimerCount()]).toEqual([['a'], 1])
  scope.stop()
  expect(vi.getTimerCount()).toBe(0)
})
