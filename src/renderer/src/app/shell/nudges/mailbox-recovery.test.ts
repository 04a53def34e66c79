/*
 * Checks when the promotion is hidden and when it is refreshed. The first test changes a reactive
 * record that the gate reads through its getters, and notes which callbacks follow. The second
 * runs the refresh limiter on a clock that the test sets, so no real time has to pass.
 */
import { expect, test } from 'vitest'
import { effectScope, nextTick, reactive } from 'vue'
import type { SettingsTab } from '#renderer/core/shell-requests.ts'
import { createCampaignRefresh } from './campaign-refresh.ts'
import { useMailboxRecoveryPromoGate } from './mailbox-recovery.ts'

test('the promotion hides while the user works on an account, and returns when that is done', async () => {
  const work = reactive({
    isSettingsOpen: false,
    settingsTab: 'accounts' as SettingsTab,
    hasBrokenMailbox: true,
    isOauthBindPending: false,
    addAccountPending: null as string | null,
  })
  const steps: string[] = []
  const scope = effectScope()
  const isRecovering = scope.run(() =>
    useMailboxRecoveryPromoGate({
      isSettingsOpen: () => work.isSettingsOpen,
      settingsTab: () => work.settingsTab,
      hasBrokenMailbox: () => work.hasBrokenMailbox,
      isOauthBindPending: () => work.isOauthBindPending,
      addAccountPending: () => work.addAccountPending,
      closePromotion: () => steps.push('close'),
      refreshPromotion: () => steps.push('refresh'),
    }),
  )
  // Applies a change, lets the watcher run, and returns the gate's value followed by the callbacks
  // since the last call. `splice(0)` empties the list, so each expectation sees only its own
  // change.
  const after = async (change: Partial<typeof work>) => {
    Object.assign(work, change)
    await nextTick()
    return [isRecovering?.value, ...steps.splice(0)]
  }
  // The broken mailbox makes the gate true from the start, yet nothing is closed, because the
  // watcher reacts only to changes.
  expect(await after({})).toEqual([true])
  expect(await after({ hasBrokenMailbox: false })).toEqual([false, 'refresh'])
  expect(await after({ isSettingsOpen: true, settingsTab: 'general' })).toEqual([false])
  expect(await after({ settingsTab: 'accounts' })).toEqual([true, 'close'])
  // One reason replaces another within the same tick, so the gate stays true and neither callback
  // runs.
  expect(await after({ isSettingsOpen: false, addAccountPending: 'google' })).toEqual([true])
  expect(await after({ addAccountPending: null, isOauthBindPending: true })).toEqual([true])
  expect(await after({ isOauthBindPending: false })).toEqual([false, 'refresh'])
  scope.stop()
})

test('the promotion is refreshed at most once in ten minutes, and only when it could be shown', () => {
  let [now, canRefresh, count] = [0, false, 0]
  const refresh = createCampaignRefresh({
    canRefresh: () => canRefresh,
    refresh: () => void count++,
    now: () => now,
  })
  // This refused attempt must not start the ten minutes. Minute 1 then counts, 10.9 is too early,
  // and 11 is exactly ten minutes later, which makes two.
  refresh()
  canRefresh = true
  for (const minute of [1, 10.9, 11]) {
    now = minute * 60_000
    refresh()
  }
  expect(count).toBe(2)
})
