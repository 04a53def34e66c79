// What the list of shortcuts shows: the commands that can be used at the moment, with the user's own keys.

import { pressesFor } from '#renderer/core/keymap/bindings.ts'
import type { CommandCategory, ShortcutCommand } from '#renderer/core/keymap/commands.ts'

type ShortcutRow = Readonly<{
  id: string
  labelKey: string
  /** The key caps of each press; a sequence has several. */
  presses: readonly (readonly string[])[]
}>

type ShortcutSection = Readonly<{ id: CommandCategory; titleKey: string; rows: readonly ShortcutRow[] }>

const SECTIONS: readonly Omit<ShortcutSection, 'rows'>[] = [
  { id: 'global', titleKey: 'shortcuts.sectionGlobal' },
  { id: 'mail', titleKey: 'shortcuts.sectionMail' },
  { id: 'nav', titleKey: 'shortcuts.sectionNav' },
  { id: 'thread', titleKey: 'shortcuts.sectionThread' },
  { id: 'compose', titleKey: 'shortcuts.sectionCompose' },
  { id: 'fmt', titleKey: 'shortcuts.sectionFormat' },
]

/** Follows the keys and the language where it is drawn. */
export const listShortcutSections = (commands: Iterable<ShortcutCommand>): readonly ShortcutSection[] => {
  const rowsByCategory = Map.groupBy(
    [...commands].flatMap(command => {
      const presses = command.hidden ? [] : pressesFor(command.id)
      return presses.length > 0 ? [{ ...command, presses }] : []
    }),
    ({ category }) => category,
  )
  return SECTIONS.map(section => ({
    ...section,
    rows: (rowsByCategory.get(section.id) ?? []).map(({ id, titleKey: labelKey, presses }) => ({
      id,
      labelKey,
      presses,
    })),
  })).filter(({ rows }) => rows.length > 0)
}
