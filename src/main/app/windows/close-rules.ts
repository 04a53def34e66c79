import type { PlatformWindow } from '#platform/window-types.ts'

type CloseRule = () => Promise<void>

const rules = new WeakMap<PlatformWindow, CloseRule>()

/** From now on the rule decides what becomes of the window when its user wants to close it. */
export const setCloseRule = (window: PlatformWindow, rule: CloseRule): void => {
  rules.set(window, rule)
  window.holdClose(true)
  window.on('closeRequested', () => void rule())
}

/** The same as a press of the window's close button. */
export const requestClose = (window: PlatformWindow): Promise<void> => rules.get(window)?.() ?? window.close()
