import type { PlatformWindow } from '#platform/window-types.ts'

type CloseRule = () => Promise<void>

const rules = new WeakMap<PlatformWindow, CloseRule>()

/** Makes the rule decide what happens when the user closes the window. */
export const setCloseRule = (window: PlatformWindow, rule: CloseRule): void => {
  rules.set(window, rule)
  window.holdClose(true)
  window.on('closeRequested', () => void rule())
}

/** Closes the window if the user agrees. They are asked once, however often they press the button. */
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

/** Does the same as the window's close button. */
export const requestClose = (window: PlatformWindow): Promise<void> => rules.get(window)?.() ?? window.close()
