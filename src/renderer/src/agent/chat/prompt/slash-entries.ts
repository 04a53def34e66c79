// The rows of the menu behind "/".

import { containsTyped } from '#shared/text/plain-letters.ts'
import type { SkillCommand, SlashCommand } from './composer-state.ts'

export type SlashMenuEntry =
  | Readonly<{ kind: 'header'; key: string; captionKey: string }>
  /** Expands and collapses the skills that are not for mail. */
  | Readonly<{ kind: 'toggle'; key: string; captionKey: string; count: number }>
  | Readonly<{ kind: 'command'; key: string; command: SlashCommand }>

const EMAIL_CAPTION = 'agent.composer.slash.groupEmail'
const OTHER_CAPTION = 'agent.composer.slash.groupOther'

/** `query` is the typed text, including the slash. */
export const listSlashEntries = (
  commands: readonly SlashCommand[],
  query: string,
  isUnfolded: boolean,
): readonly SlashMenuEntry[] => {
  const searched = query.replace(/^\//, '').toLowerCase()
  const found = commands.filter(command => matches(command, searched))
  const skills = found.filter((command): command is SkillCommand => command.action === 'skill')
  const email = skills.filter(({ group }) => group === 'email')
  const other = skills.filter(({ group }) => group === 'other')
  const hasBoth = email.length > 0 && other.length > 0
  return [
    ...(hasBoth ? [{ kind: 'header', key: 'h:email', captionKey: EMAIL_CAPTION } as const] : []),
    ...email.map(toEntry),
    ...(other.length > 0 ? [createOthersHeading(searched, other.length)] : []),
    ...(searched || isUnfolded ? other : []).map(toEntry),
    ...found.filter(({ action }) => action !== 'skill').map(toEntry),
  ]
}

/** A skill matches by any part of its name, a command only by its beginning. */
const matches = (command: SlashCommand, searched: string): boolean =>
  command.action === 'skill'
    ? [command.label, command.slug].some(name => containsTyped(name, searched))
    : command.name.startsWith(searched)

const createOthersHeading = (searched: string, count: number): SlashMenuEntry =>
  searched
    ? { kind: 'header', key: 'h:other', captionKey: OTHER_CAPTION }
    : { kind: 'toggle', key: 'toggle:other', captionKey: OTHER_CAPTION, count }

/** The key includes the type, because a skill can have the name of a command. */
const toEntry = (command: SlashCommand): SlashMenuEntry => ({
  kind: 'command',
  key: `${command.action}:${command.name}`,
  command,
})
