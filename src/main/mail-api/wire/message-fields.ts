// Fields of a message for which the backend uses several names, or passes on those of the mail provider.

import { withZone } from '#main/foundation/absolute-time.ts'
import { filledText, firstOf, readNumber, type WireRecord, wireList, wireText } from '#shared/read-fields.ts'

/** The first name that the record contains counts, even when its value is null. */
export const readUnread = (message: WireRecord): boolean => {
  const key = ['unread', 'is_unread', 'is_read', 'isRead'].find(name => name in message)
  if (key === undefined) return false
  const isSet = message[key] === true
  return key.endsWith('unread') ? isSet : !isSet
}

/** Turns epoch milliseconds, as number or text, into ISO text. */
const momentText = (value: unknown): string | undefined => {
  const ms = readNumber(value)
  if (ms === undefined) return filledText(value)
  const moment = new Date(ms)
  return Number.isNaN(moment.getTime()) ? undefined : moment.toISOString()
}

/** Returns an empty text when the message has no time. */
export const readDate = (message: WireRecord): string =>
  withZone(
    momentText(message.timestamp) ??
      momentText(message.receivedDateTime) ??
      filledText(message.date) ??
      wireText(message.received_at),
  )

export const readDraft = (message: WireRecord): boolean =>
  firstOf(message, 'is_draft', 'isDraft', 'draft') === true ||
  wireList(firstOf(message, 'labelIds', 'label_ids')).includes('DRAFT') ||
  wireList(message.labels).some(label => ['draft', 'drafts'].includes(wireText(label).toLowerCase()))
