/**
 * For `keydown`: a held Enter presses again and again, also what has the focus since the first press. Use `capture` where
 * something inside acts on the key by itself.
 */
export const ignoreHeldEnter = (event: KeyboardEvent): void => {
  if (event.key !== 'Enter' || !event.repeat) return
  event.preventDefault()
  event.stopPropagation()
}
