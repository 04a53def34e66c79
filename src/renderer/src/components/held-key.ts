/**
 * Ignores a held key until it is released. Call it for a key that removes what has the focus: the same press would go
 * on where the focus moves, and delete the text there.
 */
export const ignoreHeldKey = (press: KeyboardEvent): void => {
  press.preventDefault()
  const end = new AbortController()
  const options = { capture: true, signal: end.signal }
  const takeRepeat = (event: KeyboardEvent) => {
    if (!event.repeat) return end.abort()
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  window.addEventListener('keydown', takeRepeat, options)
  window.addEventListener('keyup', () => end.abort(), options)
}
