/*
 * Covers loading when the main process cannot return the stored choices while the window's own
 * storage still holds a former one.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createMemoryStorage } from '#tests/support/memory-storage.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { loadDogfoodPrefs, readDogfoodPref } from './dogfood-preferences.ts'

test('choices from an earlier version never replace newer ones that cannot be read at the moment', async () => {
  vi.stubGlobal('localStorage', createMemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  localStorage.setItem('vedovud-send-check-enabled', 'false')
  const written: string[] = []
  openPageBridge({
    config: {
      // The failed read ends the load before any former choice is moved, so `written` stays empty
      // although the former value applies in this window.
      getDogfoodPrefs: () => Promise.reject(new Error('gone')),
      setDogfoodPref: key => written.push(key) > 0,
    },
  })
  await loadDogfoodPrefs()
  expect([readDogfoodPref('vedovud-send-check-enabled'), written]).toEqual([false, []])
})
