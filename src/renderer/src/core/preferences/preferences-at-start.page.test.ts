// This test has a file of its own because a window reads some choices only once, and nothing may be known before.

import { expect, test, vi } from 'vitest'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { readDogfoodPref } from './dogfood-preferences.ts'
import { appPreferences, initAppPreferences } from './preferences.ts'

test('stored values load independently: one that fails, hangs or is invalid delays no other', async () => {
  localStorage.setItem('vedovud-send-check-enabled', 'false')
  localStorage.setItem('vedovud-mail-templates-enabled', 'false')
  // A mock rather than a plain function, because the calls it receives show which local choices
  // are passed on to the main process.
  const setDogfoodPref = vi.fn(() => true)
  openPageBridge({
    config: {
      getAutoLoadRemoteImages: () => Promise.reject(new Error('gone')),
      // This promise never settles, so anything that waited for all the answers would wait for
      // good.
      getAiWriteV2Effective: () => new Promise(() => {}),
      getUndoSendDelaySeconds: () => 7 as never,
      // `typeof null` is 'object', the same as for the default `{}`, so the validity check has to
      // refuse null by name.
      getSidebarFolderOrder: () => null as never,
      getShowFolderChips: () => false,
      getSnoozeEffective: () => true,
      getDogfoodPrefs: () => ({ 'vedovud-mail-templates-enabled': true }),
      setDogfoodPref,
    },
    mail: { getUnifiedCategorySettings: () => Promise.reject(new Error('offline')) },
  })
  // Not awaited: the hanging gate keeps the returned promise pending.
  void initAppPreferences()
  expect([readDogfoodPref('vedovud-dezarud-agent-enabled'), appPreferences.snoozeEffective]).toEqual([
    false,
    false,
  ])
  await expect
    .poll(() => [appPreferences.unifiedCategoriesLoaded, appPreferences.snoozeEffective])
    .toEqual([true, true])
  expect(appPreferences).toMatchObject({
    autoLoadRemoteImages: false,
    aiWriteV2Effective: false,
    undoSendDelaySeconds: 0,
    sidebarFolderOrder: {},
    showFolderChips: false,
  })
  // The mail templates choice is not passed on: the main process already holds true for it, which
  // also wins over the local false below.
  await expect.poll(() => setDogfoodPref.mock.calls).toEqual([['vedovud-send-check-enabled', false]])
  const features = [
    'vedovud-send-check-enabled',
    'vedovud-mail-templates-enabled',
    'vedovud-dezarud-agent-enabled',
  ] as const
  expect(features.map(readDogfoodPref)).toEqual([false, true, true])
})
