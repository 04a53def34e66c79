/**
 * Whether a key press goes to an input method, such as the Escape that closes its list of candidates. Nothing else
 * reacts to it. The press that opens a composition can only be recognised by its old key code.
 */
export const belongsToInputMethod = (event: KeyboardEvent): boolean =>
  event.isComposing || event.keyCode === 229
