/*
 * Puts the close rule of the main window on a test window and follows the recorded actions for
 * different platforms. The user's answer is a promise that the test resolves itself, so it can
 * look at the state while the question is still open. Close requests come both from the window's
 * event and from requestClose, and both have to end in the same rule.
 */
import { expect, test } from 'vitest'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { closeIfWanted, requestClose, setCloseRule } from './close-rules.ts'
import { mainWindowCloseRule } from './main-window-closing.ts'

const openWindow = (platform: NodeJS.Platform, isEnding = false) => {
  const { window, told, emit } = createTestWindow()
  const drafts = Promise.withResolvers<boolean>()
  const mayEnd = () => {
    told.push('flush')
    return drafts.promise
  }
  setCloseRule(window, mainWindowCloseRule(window, { isEnding: () => isEnding, mayEnd, platform }))
  // setCloseRule holds the close button back at once, so that the rule gets to decide. The splice
  // removes this entry, and later expectations start from an empty list.
  expect(told.splice(0)).toEqual(['hold close'])
  return { window, told, emit, drafts }
}

test('a window closes after its drafts are stored, however often it is asked, or stays open if the user wants that', async () => {
  // An application that is ending closes its window on win32 too, where it would otherwise be
  // hidden.
  for (const { window, told, emit, drafts } of [openWindow('linux'), openWindow('win32', true)]) {
    emit('closeRequested')
    // Asked while the first question is open, this request joins it, which is why one "flush" is
    // expected.
    const asked = requestClose(window)
    expect(told).toEqual(['flush'])
    drafts.resolve(true)
    await asked
    expect(told).toEqual(['flush', 'close'])
  }
  const { window, told, drafts } = openWindow('linux')
  drafts.resolve(false)
  await requestClose(window)
  // A refusal ends the question, so the next request asks again instead of reusing the old answer.
  await requestClose(window)
  expect(told).toEqual(['flush', 'flush'])
})

test('a window can still be closed after an earlier question has failed', async () => {
  const { window, told } = createTestWindow()
  let isBroken = true
  const close = closeIfWanted(window, async () => {
    if (isBroken) throw new Error('Nobody can be asked')
    return true
  })
  await expect(close()).rejects.toThrow('Nobody can be asked')
  // The failed attempt has to be forgotten when it settles. If its promise were kept, this call
  // would reject as well and the window could not be closed any more.
  isBroken = false
  await close()
  expect(told).toEqual(['close'])
})

test('on systems where the application continues without a window, the window is only hidden', async () => {
  const tracked: unknown[] = []
  setTracker({ track: (...event) => void tracked.push(event) })
  afterUse(() => setTracker(undefined))
  for (const platform of ['win32', 'darwin'] as const) {
    const { window, told } = openWindow(platform)
    await requestClose(window)
    // Hiding loses nothing, so no "flush" comes before it.
    expect(told).toEqual(['hide'])
  }
  expect(tracked).toEqual(['win', 'mac'].map(platform => ['app_hide_to_tray', { platform }]))
})
