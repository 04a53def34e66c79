/**
 * Whether a key press goes to an input method, such as the Escape that closes its list of candidates. Nothing else acts
 * on it. The press that opens a composition is told only by its old code.
 */
export const belongsToInputMethod = (event: KeyboardEvent): boolean =>
  event.isComposing || event.keyCode === 229
