/*
 * Runs useCreditState in a component that draws nothing, and checks when it asks for the credit
 * state and whether its mark shows. openHome collects the requests in order and leaves them open,
 * so a test decides when and in which order they are answered. Index 0 is the request made on
 * mounting, which stays unanswered in these tests.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { HomeCreditState } from '#shared/types/agent-home.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useCreditState } from './credit-state.ts'

const stateOf = (autoSortEnabled: boolean, pausedSchedules: number) =>
  ({ success: true, data: { autoSortEnabled, pausedSchedules } }) as const

const openHome = async () => {
  const asked: PromiseWithResolvers<IpcResult<HomeCreditState>>[] = []
  const { push } = openPageBridge({
    mail: { opsGetNetworkState: () => ({ success: true, data: { state: 'offline' } }) },
    nativeAgent: {
      homeCreditState() {
        const answer = Promise.withResolvers<IpcResult<HomeCreditState>>()
        asked.push(answer)
        return answer.promise
      },
    },
  })
  const credit = Promise.withResolvers<ReturnType<typeof useCreditState>>()
  showComponent({
    setup() {
      credit.resolve(useCreditState())
      return () => null
    },
  })
  await expect.poll(() => asked.length).toBe(1)
  const { manageDotVisible, refresh } = await credit.promise
  return {
    asked,
    push,
    isMarked: () => manageDotVisible.value,
    /** Triggers a request. The returned function resolves once its answer was processed. */
    async ask() {
      // Taken before refresh, so it is the index of the request that this call adds.
      const count = asked.length
      const refreshed = refresh()
      await expect.poll(() => asked.length).toBe(count + 1)
      return (state: IpcResult<HomeCreditState>) => {
        asked[count]?.resolve(state)
        return refreshed
      }
    },
  }
}

test('a request that failed offline is repeated once there is a network', async () => {
  const { asked, ask, push, isMarked } = await openHome()
  const answer = await ask()
  await answer({ success: false, error: { message: 'No', code: 'EOFFLINE' } })
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => asked.length).toBe(3)
  // Index 1 is the request that failed, and 2 is its repetition after the network returned.
  asked[2]?.resolve(stateOf(true, 1))
  await expect.poll(isMarked).toBe(true)
})

test('the mark shows whether anything is paused, according to the latest answer', async () => {
  const { isMarked, ask } = await openHome()
  expect(isMarked()).toBe(false)
  const [answerFirst, answerSecond] = [await ask(), await ask()]
  await answerSecond(stateOf(true, 1))
  // The older request is answered last and says that nothing is paused. It must not replace the
  // newer answer.
  await answerFirst(stateOf(true, 0))
  expect(isMarked()).toBe(true)
  // A failure keeps the mark as it was. The mark goes away when sorting is on and no schedule is
  // paused, and it returns when sorting is off, even with no paused schedule.
  for (const [state, isShown] of [
    [{ success: false, error: { message: 'No' } }, true],
    [stateOf(true, 0), false],
    [stateOf(false, 0), true],
  ] as const) {
    const answer = await ask()
    await answer(state)
    expect(isMarked()).toBe(isShown)
  }
})

test('switching between windows does not cause more requests', async () => {
  const now = vi.spyOn(performance, 'now').mockReturnValue(1_000_000)
  onTestFinished(() => now.mockRestore())
  const { asked } = await openHome()
  const focusAt = (nowMs: number) => {
    now.mockReturnValue(nowMs)
    window.dispatchEvent(new Event('focus'))
  }
  // Mounting at 1,000,000 ms makes the first request. A focus 1 second later makes none, after 60
  // seconds the second, after 61 none, and after 120 seconds the third.
  focusAt(1_001_000)
  focusAt(1_060_000)
  focusAt(1_061_000)
  focusAt(1_120_000)
  await expect.poll(() => asked.length).toBe(3)
})
