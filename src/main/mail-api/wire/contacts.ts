/*
 * Flattens contact records into suggestion rows with unique addresses. Contacts are taken in the
 * order of the list and each one's addresses with the primary ones first; the Map keeps that order
 * for the result.
 */
import { stripDirectionMarks } from '#shared/mail/direction-marks.ts'
import { filledText, firstOf, recordOf, textOrNull, wireList, wireText } from '#shared/read-fields.ts'
import type { ContactSuggestion } from '#shared/types/email.ts'

/** Returns one row per address. An address of several contacts belongs to the first. */
export const parseContactSuggestions = (contacts: unknown): readonly ContactSuggestion[] => {
  const rows = new Map<string, ContactSuggestion>()
  for (const contact of wireList(contacts).map(recordOf)) {
    const name = stripDirectionMarks(wireText(firstOf(contact, 'display_name', 'displayName')))
    for (const email of addressesOf(contact.emails)) {
      // Compared without case, so "Ann@x" and "ann@x" share a row, which keeps the spelling met
      // first.
      if (rows.has(email.toLowerCase())) continue
      // A contact without a name is shown by the part of the address before the first "@".
      rows.set(email.toLowerCase(), {
        email,
        displayName: name || email.replace(/@.*/s, ''),
        photoUrl: textOrNull(firstOf(contact, 'photo_url', 'photoUrl')),
        platform: textOrNull(contact.platform),
      })
    }
  }
  return [...rows.values()]
}

/** Primary addresses first. */
const addressesOf = (entries: unknown): readonly string[] =>
  wireList(entries)
    .map(recordOf)
    .sort((one, other) => Number(other.is_primary === true) - Number(one.is_primary === true))
    .flatMap(entry => filledText(entry.value) ?? filledText(entry.email) ?? [])
    .map(stripDirectionMarks)
