import type { PlatformWindow } from '#platform/window-types.ts'

type CloseRule = () => Promise<void>

const rules = new WeakMap<PlatformWindow, CloseRule>()

/** From now on the rule decides what becomes of the window when its user wants to close it. */
export const setCloseRule = (window: PlatformWindow, rule: CloseRule): void => {
  rules.set(window, rule)
  window.holdClose(true)
  window.on('closeRequested', () => void rule())
}

/** For a window whose user may rather keep it. They are asked once, however often they press. */
export const closeIfWanted = (
  window: Pick<PlatformWindow, 'close'>,
  mayClose: () => Promise<boolean>,
): CloseRule => {
  let closing: Promise<void> | undefined
  const close = async (): Promise<void> => {
    if (await mayClose()) await window.close()
  }
  return () => {
    closing ??= close().finally(() => {
      closing = undefined
    })
    return closing
  }
}

/** The same as a press of the window's close button. */
export const requestClose = (window: PlatformWindow): Promise<void> => rules.get(window)?.() ?? window.close()
