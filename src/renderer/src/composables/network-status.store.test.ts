/*
 * Checks how windows learn the network state from the main process, and when failed data is
 * requested again. The state lives in the module, so modules are reset before each import; pushed
 * states then drive the watcher of `whenServersAnswerAgain`, with fake timers for its pauses.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'

/** Opens a window, which has a state of its own. */
const openWindow = async () => {
  vi.resetModules()
  const { useNetworkStatus } = await import('./network-status.ts')
  return useNetworkStatus()
}

test('every window follows the network state of the main process', async () => {
  const world = await openQuietMailbox(0)
  // Any answer of the server would prove that there is a network.
  for (const endpoint of ['GET /{...path}', 'POST /{...path}'] as const)
    world.backend.faults.plan(endpoint, { heldUntil: new Promise(() => {}) }, Infinity)
  const { holdNext, callsOf, push } = openStores(world)
  const tellMain = (isOnline: boolean) => callMain(main => main.mail?.sendOpsNavigatorStatus(isOnline))
  await tellMain(false)
  const windows = [await openWindow(), await openWindow()]
  const shown = () => windows.map(({ connectivity }) => connectivity.value)
  await expect.poll(shown).toEqual(['disconnected', 'disconnected'])
  await tellMain(true)
  await expect.poll(shown).toEqual(['connected', 'connected'])
  await tellMain(false)
  await expect.poll(shown).toEqual(['disconnected', 'disconnected'])
  expect(callsOf('opsGetNetworkState')).toHaveLength(2)

  const held = holdNext('opsGetNetworkState')
  const late = await openWindow()
  await held.answered
  push('onOpsNetworkStateChanged', { state: 'degraded' })
  held.release()
  // Another round trip gives the released answer time to arrive; it must not replace the pushed
  // state, which is no longer `unknown`.
  await callMain(main => main.mail?.opsGetNetworkState())
  expect(late.state.value).toBe('degraded')
})

test('failed data loads again at once when the network is back, and after a pause when the servers had failed', async () => {
  const { push } = openStores(await openQuietMailbox(0))
  vi.resetModules()
  const { useNetworkStatus, whenServersAnswerAgain } = await import('./network-status.ts')
  const { state } = useNetworkStatus()
  await expect.poll(() => state.value).toBe('online')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const loadAgain = vi.fn()
  const scope = effectScope()
  scope.run(() => whenServersAnswerAgain(loadAgain))
  const follow = async (...states: readonly (typeof state.value)[]) => {
    for (const next of states) {
      push('onOpsNetworkStateChanged', { state: next })
      // Without a tick after each push, the watcher would see only the last state and miss that
      // the servers were degraded.
      await nextTick()
    }
    return loadAgain.mock.calls.length
  }
  expect(await follow('offline', 'online')).toBe(1)
  // Each return from `degraded` starts a pause of 30 s, and the next change cancels it, so two
  // outages lead to one request.
  expect(await follow('degraded', 'online', 'degraded', 'online')).toBe(1)
  vi.advanceTimersByTime(60_000)
  expect(loadAgain).toHaveBeenCalledTimes(2)
  await follow('degraded', 'online')
  // The pause has doubled to 60 s, so the timer would fire in the next advance if stopping the
  // scope did not clear it.
  scope.stop()
  vi.advanceTimersByTime(60_000)
  expect(loadAgain).toHaveBeenCalledTimes(2)
})

test('data that always fails is requested less and less often, because each failure looks like a server outage', async () => {
  const { push } = openStores(await openQuietMailbox(0))
  vi.resetModules()
  const { useNetworkStatus, whenServersAnswerAgain } = await import('./network-status.ts')
  await expect.poll(() => useNetworkStatus().state.value).toBe('online')
  // The date is faked too, because the pause goes back to 30 s only when enough time has passed
  // since the last request.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    vi.useRealTimers()
  })
  const failAgain = async () => {
    for (const state of ['degraded', 'online'] as const) {
      push('onOpsNetworkStateChanged', { state })
      await nextTick()
    }
  }
  const loadAgain = vi.fn(failAgain)
  scope.run(() => whenServersAnswerAgain(() => void loadAgain()))
  const hour = 3_600_000
  await failAgain()
  await vi.advanceTimersByTimeAsync(hour)
  // Pauses of 30, 60, 120, 240, 480 and then 600 s put the requests at 30, 90, 210, 450, 930,
  // 1530, 2130, 2730 and 3330 s: nine in the hour.
  expect(loadAgain.mock.calls.length).toBeLessThan(10)
  // This outage is not caused by the requests.
  loadAgain.mockImplementation(async () => {})
  await vi.advanceTimersByTimeAsync(hour)
  // The request that was still pending ran during this hour, and more than 300 s have passed
  // since, so the next pause is 30 s again.
  loadAgain.mockClear()
  await failAgain()
  await vi.advanceTimersByTimeAsync(30_000)
  expect(loadAgain).toHaveBeenCalledOnce()
})
