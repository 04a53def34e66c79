// Builds the rows of the people who can be invited. A row notes what differs from the invitation beside the list.

import { LOCALE_REGISTRY } from '#shared/locales/registry.ts'
import { containsTyped } from '#shared/text/plain-letters.ts'
import type { ReferralOverview, ReferralRecipient } from '#shared/types/referral.ts'

/** An empty text stands for no note. */
export type RecipientRow = Readonly<{
  recipient: ReferralRecipient
  senderAddress: string
  salutation: string
  invitationLanguage: string
  /** The text in which a search looks. */
  searchText: string
}>

type Roster = Pick<ReferralOverview, 'content' | 'roster' | 'senders'>

export const createRecipientRows = (
  { content, roster, senders = [] }: Roster,
  uiLocale: string,
): readonly RecipientRow[] => {
  // Ids are trimmed here and again at the lookup, so stray spaces don't matter. If an id occurs
  // twice, the later sender wins. A sender that can't send, or lacks an id or address, is left
  // out, and its recipients get no note.
  const sendableAddressById = new Map(
    senders
      .filter(sender => sender.can_send)
      .map(sender => [trimmed(sender.sender_identity_id), trimmed(sender.from_address)] as const)
      .filter(([id, address]) => id && address),
  )
  return roster.recipients.map(recipient => ({
    recipient,
    senderAddress: sendableAddressById.get(trimmed(recipient.sender_identity_id)) ?? '',
    salutation: salutationFor(recipient),
    invitationLanguage: invitationLanguageFor(recipient, content.locale, uiLocale),
    searchText: `${recipient.name} ${recipient.email}`,
  }))
}

/**
 * A blank query returns the given rows themselves, not a copy.
 */
export const filterRecipients = (rows: readonly RecipientRow[], query: string): readonly RecipientRow[] => {
  const wanted = query.trim()
  return wanted ? rows.filter(({ searchText }) => containsTyped(searchText, wanted)) : rows
}

/**
 * A field that is undefined becomes an empty text.
 */
const trimmed = (text = ''): string => text.trim()

/**
 * The comparison heeds upper and lower case: `ada byron` is noted beside the name `Ada Byron`.
 */
const salutationFor = ({ name, salutation }: ReferralRecipient): string =>
  trimmed(salutation) === name.trim() ? '' : trimmed(salutation)

/**
 * Gives no note if the recipient has no locale or has that of the preview.
 */
const invitationLanguageFor = (
  { locale }: ReferralRecipient,
  previewLocale: string,
  uiLocale: string,
): string => {
  const tag = trimmed(locale)
  return !tag || sameLocale(tag, previewLocale) ? '' : languageLabel(tag, uiLocale)
}

/**
 * Trims the right side alone, so the left one must come without spaces around it.
 */
const sameLocale = (left: string, right: string): boolean => left.toLowerCase() === right.trim().toLowerCase()

/**
 * A registered language is named in itself, others in the language of the interface.
 * `Intl.DisplayNames` throws a RangeError on a malformed tag such as `no language`, which is then
 * shown as it is.
 */
const languageLabel = (tag: string, uiLocale: string): string => {
  const known = LOCALE_REGISTRY.find(({ code }) => sameLocale(code, tag))
  if (known) return known.endonym
  try {
    return new Intl.DisplayNames(uiLocale, { type: 'language' }).of(tag) ?? tag
  } catch {
    // The server has sent no valid language tag.
    return tag
  }
}
