import {
  MODIFIER_KEYS,
  parseCombo,
  parseEvent,
  signatureOf,
  stringifyParsed,
} from '#renderer/core/keymap/combo.ts'
import { belongsToInputMethod } from '#renderer/core/keymap/input-method.ts'

/** Returns the pressed shortcut in its stored form, or null while there is none. */
export const recordChord = (event: KeyboardEvent): string | null => {
  if (belongsToInputMethod(event)) return null
  const press = parseEvent(event)
  if (!press.key || MODIFIER_KEYS.includes(press.key)) return null
  const chord = stringifyParsed(press)
  // "+" joins the parts, so a shortcut with that key could not be read again.
  return signatureOf(parseCombo(chord)) === signatureOf(press) ? chord : null
}
