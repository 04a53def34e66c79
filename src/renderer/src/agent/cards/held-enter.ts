/**
 * For `keydown`: ignores the repeated presses of a held Enter, which would also press whatever has received the focus since
 * the first one. Use `capture` where an element inside handles the key itself.
 */
export const ignoreHeldEnter = (event: KeyboardEvent): void => {
  if (event.key !== 'Enter' || !event.repeat) return
  event.preventDefault()
  event.stopPropagation()
}
