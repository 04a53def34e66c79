const TEXT_FIELD = 'input, textarea, [contenteditable]:not([contenteditable="false"])'

/**
 * Keeps foreign pages in frames from receiving what the user types elsewhere. For some seconds after a click in it,
 * such a page may take the focus whenever it likes. This ends that permission when the user turns away from the frame.
 */
export const expireFrameActivation = (): void => {
  let mayHaveBeenPressed = false
  window.addEventListener('blur', () => {
    if (isForeignPage(document.activeElement)) mayHaveBeenPressed = true
  })
  // The pointer returns some moments before it presses a field, and the page in the frame is told of the end by then.
  window.addEventListener(
    'pointermove',
    ({ buttons }) => {
      if (mayHaveBeenPressed && buttons === 0 && isForeignPage(document.activeElement)) consumeActivation()
    },
    { capture: true, passive: true },
  )
  window.addEventListener('focusin', ({ target }) => {
    if (!mayHaveBeenPressed || !(target instanceof Element) || !target.matches(TEXT_FIELD)) return
    mayHaveBeenPressed = false
    consumeActivation()
  })
}

const isForeignPage = (element: Element | null): boolean =>
  element instanceof HTMLIFrameElement && !element.contentDocument

/**
 * Uses up the permission that a click has given, in all frames. Opening an input's picker does that, and a text input
 * has none that would show.
 */
const consumeActivation = (): void => {
  if (navigator.userActivation.isActive) document.createElement('input').showPicker()
}
