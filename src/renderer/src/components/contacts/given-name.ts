import { sameEmail } from '#shared/mail/addresses.ts'
import type { FoundContact } from '#shared/types/contacts.ts'

/**
 * Returns the name that somebody has given to a contact, or an empty text. Without a name the address book answers with
 * the address, and the directory with its first part. "Ada" for ada@example.com is neither: somebody has written it so.
 */
export const givenNameOf = ({ email, displayName }: Pick<FoundContact, 'email' | 'displayName'>): string => {
  const localPart = email.slice(0, email.lastIndexOf('@'))
  const isMadeUp =
    sameEmail(displayName, email) || displayName === localPart || displayName === localPart.toLowerCase()
  return isMadeUp ? '' : displayName
}
