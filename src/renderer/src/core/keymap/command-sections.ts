// The lists of shortcuts show the commands under these headings, in this order.

import { type CommandCategory, getCommandsRef, type ShortcutCommand } from './commands.ts'

type CommandSection = Readonly<{
  id: CommandCategory
  titleKey: string
  /** The commands, in the order of their registration. */
  commands: readonly ShortcutCommand[]
}>

const SECTIONS: readonly Omit<CommandSection, 'commands'>[] = [
  { id: 'global', titleKey: 'shortcuts.sectionGlobal' },
  { id: 'mail', titleKey: 'shortcuts.sectionMail' },
  { id: 'nav', titleKey: 'shortcuts.sectionNav' },
  { id: 'thread', titleKey: 'shortcuts.sectionThread' },
  { id: 'compose', titleKey: 'shortcuts.sectionCompose' },
  { id: 'fmt', titleKey: 'shortcuts.sectionFormat' },
]

/** Lists the commands of the mounted screens. Follows them where it is drawn; a section without any is left out. */
export const listCommandSections = (
  isListed: (command: ShortcutCommand) => boolean = () => true,
): readonly CommandSection[] => {
  const listed = [...getCommandsRef().value.values()].filter(command => !command.hidden && isListed(command))
  const byCategory = Map.groupBy(listed, ({ category }) => category)
  return SECTIONS.flatMap(section => {
    const commands = byCategory.get(section.id)
    return commands ? [{ ...section, commands }] : []
  })
}
