import { bindingsFor } from '#renderer/core/keymap/bindings.ts'
import { parseCombo, signatureOf } from '#renderer/core/keymap/combo.ts'
import { getCommandsRef, type ShortcutCommand } from '#renderer/core/keymap/commands.ts'

/**
 * The first other command that has these keys, or a sequence that begins with them. That the two may never be available
 * at the same time does not count.
 */
export const findConflict = (chord: string, editedId: string): ShortcutCommand | undefined => {
  const wanted = parseCombo(chord)
  if (!wanted.key) return undefined
  const beginsWithWanted = ([first = '']: readonly string[]) =>
    signatureOf(parseCombo(first)) === signatureOf(wanted)
  return [...getCommandsRef().value.values()].find(
    ({ id }) => id !== editedId && bindingsFor(id).some(({ combo }) => beginsWithWanted([combo].flat())),
  )
}
