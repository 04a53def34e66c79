/**
 * Gives a control the focus back that it has lost because it was disabled, such as a button or a form while it saves.
 * Unless the user has turned to something else meanwhile: until then keys would do nothing.
 */
export const returnFocusToEnabled = (): void => {
  let focused: Element | null = null
  let wasDisabled = false
  const follow = (element: Element | null): void => {
    focused = element
    wasDisabled = false
  }
  window.addEventListener('focusin', ({ target }) => follow(target instanceof Element ? target : null))
  /** The list of a picker lets its button keep the focus when it is pressed. */
  const leave = ({ target, defaultPrevented }: MouseEvent): void => {
    if (!defaultPrevented && target instanceof Node && !focused?.contains(target)) follow(null)
  }
  window.addEventListener('mousedown', leave)

  new MutationObserver(() => {
    if (focused?.matches(':disabled')) {
      wasDisabled = true
      return
    }
    if (wasDisabled && document.activeElement === document.body && focused instanceof HTMLElement)
      focused.focus({ preventScroll: true })
    wasDisabled = false
  }).observe(document, { subtree: true, attributeFilter: ['disabled'] })
}
