const TEXT_FIELD = 'input, textarea, [contenteditable]:not([contenteditable="false"])'

/**
 * Keeps what the user types from the pages of others in frames. For some seconds after a press in it, such a page may take
 * the focus whenever it likes. So that ends when the user turns away from the frame.
 */
export const endPressesInFrames = (): void => {
  let mayHaveBeenPressed = false
  window.addEventListener('blur', () => {
    if (isPageOfOthers(document.activeElement)) mayHaveBeenPressed = true
  })
  // The pointer is back some moments before it presses a field, and the page in the frame hears of the end meanwhile.
  window.addEventListener(
    'pointermove',
    ({ buttons }) => {
      if (mayHaveBeenPressed && buttons === 0 && isPageOfOthers(document.activeElement)) usePresses()
    },
    { capture: true, passive: true },
  )
  window.addEventListener('focusin', ({ target }) => {
    if (!mayHaveBeenPressed || !(target instanceof Element) || !target.matches(TEXT_FIELD)) return
    mayHaveBeenPressed = false
    usePresses()
  })
}

const isPageOfOthers = (element: Element | null): boolean =>
  element instanceof HTMLIFrameElement && !element.contentDocument

/** Whoever opens a field's picker uses up what a press allows, in all frames. A text field has no picker. */
const usePresses = (): void => {
  if (navigator.userActivation.isActive) document.createElement('input').showPicker()
}
