// Who may see a conversation of the agent. Each change makes the two whole lists that the server is to store.

import { plainAddress, withPlainSeparators } from '#renderer/compose/typed-addresses.ts'
import { firstOfEach } from '#shared/first-of-each.ts'
import { looksLikeEmail } from '#shared/mail/addresses.ts'
import type { ProjectSharing } from '#shared/types/agent-home.ts'

export type ShareRole = 'editor' | 'viewer'

/** Addresses: those in `writePermissions` are editors, those in `readPermissions` viewers. */
type Permissions = Pick<ProjectSharing, 'readPermissions' | 'writePermissions'>

type PersonWithAccess = Readonly<{ email: string; role: ShareRole }>

/** The editors come first. Whoever is in both lists is one of them. */
export const peopleWithAccess = ({
  readPermissions,
  writePermissions,
}: Permissions): readonly PersonWithAccess[] => {
  const isEditor = isAmong(writePermissions)
  return firstOfEach([...writePermissions, ...readPermissions], toKey).map(email => ({
    email,
    role: isEditor(email) ? 'editor' : 'viewer',
  }))
}

export const permissionsAfterInvite = (
  { readPermissions, writePermissions }: Permissions,
  emails: readonly string[],
  role: ShareRole,
): Permissions =>
  role === 'editor'
    ? { readPermissions, writePermissions: [...writePermissions, ...emails] }
    : { readPermissions: [...readPermissions, ...emails], writePermissions }

export const permissionsAfterRemove = (
  { readPermissions, writePermissions }: Permissions,
  email: string,
): Permissions => ({
  readPermissions: without(readPermissions, [email]),
  writePermissions: without(writePermissions, [email]),
})

/** Whom another device has taken out meanwhile stays out. */
export const permissionsAfterRoleChange = (
  current: Permissions,
  email: string,
  role: ShareRole,
): Permissions =>
  isAmong([...current.readPermissions, ...current.writePermissions])(email)
    ? permissionsAfterInvite(permissionsAfterRemove(current, email), [email], role)
    : current

/** What somebody has typed between white space, commas and semicolons, each once, without what was copied along. */
export const parseEmails = (text: string): readonly string[] =>
  firstOfEach(
    withPlainSeparators(text)
      .split(/[\s,;<>]+/)
      // At a dot the rest can be missing, as in "ann@x.com.au".
      .map(word => (word.endsWith('.') ? word : plainAddress(word)))
      .filter(Boolean),
    toKey,
  )

/** Whether an address is one of these, in whatever case. */
export const isAmong = (emails: readonly string[]): ((email: string) => boolean) => {
  const keys = new Set(emails.map(toKey))
  return email => keys.has(toKey(email))
}

/** The addresses that are finished, and what is still being typed behind them: a name can have blanks. */
export const inviteContactCompletion = (text: string): Readonly<{ prefix: string; query: string }> => {
  const plainText = withPlainSeparators(text)
  const lastSeparator = Math.max(...[',', ';', '\n'].map(separator => plainText.lastIndexOf(separator)))
  let rest = text.slice(lastSeparator + 1).trimStart()
  for (;;) {
    const [finished, address = ''] = /^(\S+)\s+/.exec(rest) ?? []
    if (!finished || !looksLikeEmail(address)) break
    rest = rest.slice(finished.length)
  }
  return { prefix: text.slice(0, text.length - rest.length), query: rest.trim() }
}

/** Two letters for the avatar of an address, or of a name. */
export const initialsOf = (person: string): string => {
  const [first = '', second] = person
    .replace(/@.*$/s, '')
    .split(/[.\-_+\s]+/)
    .filter(Boolean)
    .map(piece => [...piece])
  return `${first[0] ?? ''}${(second ? second[0] : first[1]) ?? ''}`.toUpperCase()
}

const toKey = (email: string): string => email.toLowerCase()

const without = (emails: readonly string[], others: readonly string[]): readonly string[] => {
  const isUnwanted = isAmong(others)
  return emails.filter(email => !isUnwanted(email))
}
