// Recipients come as texts, as records with a name and an address, or all together in one text or one typed
// list.

import { stripDirectionMarks } from '#shared/mail/direction-marks.ts'
import { formatRecipient, moveNameToFront, splitAddressList } from '#shared/mail/recipients.ts'
import { isRecord } from '#shared/outside-values.ts'
import { recordOf, type WireRecord, wireList, wireText } from '#shared/read-fields.ts'

type Recipients = readonly string[] | undefined
type RecipientField = (typeof RECIPIENT_FIELDS)[number]

const RECIPIENT_FIELDS = ['to', 'cc', 'bcc'] as const

/** Returns an empty text when there is no recipient. */
export const contactToString = (value: unknown): string => {
  if (typeof value === 'string') return moveNameToFront(stripDirectionMarks(value))
  if (typeof value === 'number' || typeof value === 'boolean') return String(value)
  if (!isRecord(value)) return ''
  // The format of a contact in Outlook.
  const { name, email, address } = isRecord(value.emailAddress) ? value.emailAddress : value
  return formatRecipient(wireText(name), wireText(email) || wireText(address))
}

/** For a field that contains one text or contact, or several. */
export const contactsToText = (value: unknown): string =>
  [value].flat().map(contactToString).filter(Boolean).join(', ')

const unlessEmpty = (texts: readonly string[]): Recipients => (texts.length > 0 ? texts : undefined)

const contactsIn = (list: unknown): Recipients =>
  unlessEmpty(wireList(list).map(contactToString).filter(Boolean))

/**
 * Reads a list, or a text with commas between its items, such as the references of a message or the scopes
 * of an account.
 */
export const toStringList = (value: unknown): readonly string[] | undefined => {
  if (typeof value !== 'string' || value === '') return contactsIn(value)
  return value
    .split(',')
    .map(piece => piece.trim())
    .filter(Boolean)
}

/** Returns the recipients of one type from a list that contains all recipients of a message. */
export const recipientsByType = (list: unknown, type: string): Recipients =>
  contactsIn(wireList(list).filter(entry => wireText(recordOf(entry).type).toLowerCase() === type))

/** Some lists name several people in one text. */
const peopleIn = (entry: unknown): readonly unknown[] => {
  const people = typeof entry === 'string' ? splitAddressList(entry) : []
  return people.length > 1 ? people : [entry]
}

const addressesIn = (value: unknown): Recipients =>
  typeof value === 'string'
    ? unlessEmpty(splitAddressList(value))
    : contactsIn(wireList(value).flatMap(peopleIn))

export const readRecipients = (message: WireRecord, field: RecipientField): Recipients =>
  addressesIn(message[field]) ??
  recipientsByType(message.recipients, field) ??
  addressesIn(recordOf(message.metadata)[field])

/**
 * Returns the fields that were sent as an empty list. If they were left out, a recipient whom the user
 * removed from a draft would stay.
 */
export const readEmptiedRecipients = (draft: WireRecord): Partial<Record<RecipientField, readonly []>> => {
  const emptied = RECIPIENT_FIELDS.filter(field => Array.isArray(draft[field]) && draft[field].length === 0)
  return Object.fromEntries(emptied.map(field => [field, []]))
}
