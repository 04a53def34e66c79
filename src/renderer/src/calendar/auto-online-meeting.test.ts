/*
 * Imports the preference module afresh for each simulated window, with a stubbed `localStorage`,
 * and checks what is read, what is written and when the switch of a form may change.
 */
import { afterEach, expect, test, vi } from 'vitest'

afterEach(() => void vi.unstubAllGlobals())

/** Loads the module as a new window does. */
const openWindow = async (stored: string | null) => {
  const written: string[][] = []
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => (key === 'vedovud.calendar.autoOnlineMeeting' ? stored : null),
    setItem: (...entry: string[]) => void written.push(entry),
  })
  // The stored value is read once, while the module loads. Without this reset a later import would
  // return the cached module with the value of an earlier window, so the stub and the reset both
  // come before the import.
  vi.resetModules()
  const { useAutoOnlineMeeting, shouldAutoAddOnlineMeeting } = await import('./auto-online-meeting.ts')
  return { written, shouldAutoAddOnlineMeeting, ...useAutoOnlineMeeting() }
}

test('the device keeps the preference, which is off by default', async () => {
  for (const stored of [null, '0', 'true', '"1"', '{'])
    expect((await openWindow(stored)).autoOnlineMeeting.value, String(stored)).toBe(false)

  const { autoOnlineMeeting, setAutoOnlineMeeting, written } = await openWindow('1')
  expect(autoOnlineMeeting.value).toBe(true)
  // The preference is already on, so the first call returns before it stores anything. Three calls
  // therefore leave two writes, 0 and then 1.
  for (const next of [true, false, true]) setAutoOnlineMeeting(next)
  expect(autoOnlineMeeting.value).toBe(true)
  expect(written.map(([, value]) => value)).toEqual(['0', '1'])
})

test('a new event with guests gets an online meeting, unless the user or the source has decided already', async () => {
  const { shouldAutoAddOnlineMeeting } = await openWindow(null)
  const form = {
    enabled: true,
    isCreate: true,
    rowShown: true,
    userOwnsSwitch: false,
    sourceDecided: false,
    canAdd: true,
    attendeeCount: 1,
  }
  // False turns the switch off, for example after the last guest is removed; null leaves it as it
  // is.
  for (const [changed, expected] of [
    [{}, true],
    [{ attendeeCount: 0 }, false],
    [{ canAdd: false }, false],
    [{ enabled: false }, null],
    [{ isCreate: false }, null],
    [{ rowShown: false }, null],
    [{ userOwnsSwitch: true }, null],
    [{ sourceDecided: true }, null],
  ] as const)
    expect(shouldAutoAddOnlineMeeting({ ...form, ...changed }), JSON.stringify(changed)).toBe(expected)
})
