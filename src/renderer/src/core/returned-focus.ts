/**
 * Gives a control the focus back that it has lost because it was disabled, such as a button or a form while it saves.
 * Keys would do nothing otherwise. If the user has turned to something else meanwhile, the focus stays there.
 */
export const returnFocusToEnabled = (): void => {
  let focused: Element | null = null
  let wasDisabled = false
  const follow = (element: Element | null): void => {
    focused = element
    wasDisabled = false
  }
  window.addEventListener('focusin', ({ target }) => follow(target instanceof Element ? target : null))
  /**
   * Forgets the control when the user presses something else. The list of a picker prevents the default, and its button
   * keeps the focus.
   */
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
