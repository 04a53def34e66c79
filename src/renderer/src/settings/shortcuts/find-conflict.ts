import { describeFormatCommands } from '#renderer/compose/format-shortcuts.ts'
import { bindingsFor } from '#renderer/core/keymap/bindings.ts'
import { parseCombo, signatureOf } from '#renderer/core/keymap/combo.ts'
import { getCommand, getCommandsRef, type ShortcutCommand } from '#renderer/core/keymap/commands.ts'

/**
 * The first other command that has these keys, or a sequence that begins with them. That the two may never be available
 * at the same time does not count.
 */
export const findConflict = (chord: string, editedId: string): ShortcutCommand | undefined => {
  const wanted = parseCombo(chord)
  if (!wanted.key) return undefined
  const beginsWithWanted = ([first = '']: readonly string[]) =>
    signatureOf(parseCombo(first)) === signatureOf(wanted)
  // The keys for writing are registered only while somebody writes. These commands run then, too.
  const runsWhileWriting = [undefined, 'compose', 'global'].includes(getCommand(editedId)?.category)
  const others = runsWhileWriting ? describeFormatCommands() : []
  return [...getCommandsRef().value.values(), ...others].find(
    ({ id }) => id !== editedId && bindingsFor(id).some(({ combo }) => beginsWithWanted([combo].flat())),
  )
}
