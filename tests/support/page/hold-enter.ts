/*
 * Sends Enter over the browser's debugging protocol, so the page handles it as real keyboard
 * input, with a single release after two repeats.
 */
import { cdp } from 'vitest/browser'

const ENTER = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13 }

/** Holds Enter down. The key repeats after `meanwhile`. */
export const holdEnter = async (meanwhile: () => Promise<void>): Promise<void> => {
  const press = (autoRepeat: boolean) =>
    cdp().send('Input.dispatchKeyEvent', { type: 'keyDown', text: '\r', autoRepeat, ...ENTER })
  await press(false)
  await meanwhile()
  await press(true)
  await press(true)
  await cdp().send('Input.dispatchKeyEvent', { type: 'keyUp', ...ENTER })
}
