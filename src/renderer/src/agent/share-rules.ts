// Calculates who may access a shared conversation. Each change produces the two complete lists that the server stores.

import { cleanAddress, toPlainSeparators } from '#renderer/compose/typed-addresses.ts'
import { firstOfEach } from '#shared/first-of-each.ts'
import { looksLikeEmail } from '#shared/mail/addresses.ts'
import type { ProjectSharing } from '#shared/types/agent-home.ts'

export type ShareRole = 'editor' | 'viewer'

/** Lists of addresses. Those in `writePermissions` are editors, those in `readPermissions` viewers. */
type Permissions = Pick<ProjectSharing, 'readPermissions' | 'writePermissions'>

type PersonWithAccess = Readonly<{ email: string; role: ShareRole }>

/** Lists editors first. A person in both lists counts as an editor. */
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

/** Does not restore a person whom another device has removed in the meantime. */
export const permissionsAfterRoleChange = (
  current: Permissions,
  email: string,
  role: ShareRole,
): Permissions =>
  isAmong([...current.readPermissions, ...current.writePermissions])(email)
    ? permissionsAfterInvite(permissionsAfterRemove(current, email), [email], role)
    : current

/** Reads addresses that are separated by spaces, commas or semicolons. Removes duplicates and copied punctuation. */
export const parseEmails = (text: string): readonly string[] =>
  firstOfEach(
    toPlainSeparators(text)
      .split(/[\s,;<>]+/)
      // A word that ends with a dot may be incomplete, like "ann@x.com." before "au", so it stays as it is.
      .map(word => (word.endsWith('.') ? word : cleanAddress(word)))
      .filter(Boolean),
    toKey,
  )

/** Returns a function that checks whether an address is in the list, ignoring case. */
export const isAmong = (emails: readonly string[]): ((email: string) => boolean) => {
  const keys = new Set(emails.map(toKey))
  return email => keys.has(toKey(email))
}

/**
 * Splits the text into complete addresses and the part that is still being typed. That part can contain spaces, because it
 * may be a name.
 */
export const inviteContactCompletion = (text: string): Readonly<{ prefix: string; query: string }> => {
  const plainText = toPlainSeparators(text)
  const lastSeparator = Math.max(...[',', ';', '\n'].map(separator => plainText.lastIndexOf(separator)))
  let rest = text.slice(lastSeparator + 1).trimStart()
  for (;;) {
    const [finished, address = ''] = /^(\S+)\s+/.exec(rest) ?? []
    if (!finished || !looksLikeEmail(address)) break
    rest = rest.slice(finished.length)
  }
  return { prefix: text.slice(0, text.length - rest.length), query: rest.trim() }
}

/** Returns the two initials of an address or a name, for its avatar. */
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
