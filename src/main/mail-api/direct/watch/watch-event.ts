// What a watcher reports to the backend about new mail.

import { randomUUID } from 'node:crypto'
import { digestOf } from '#shared/digest.ts'
import { cutText } from '#shared/text/cut.ts'
import type { DecodedEmail } from '../mime/decoded-email.ts'

export type NewMessage = Readonly<{ uid: number; email: DecodedEmail }>

type EventIdentity = Readonly<{
  device_event_id: string
  folder: string
  uidvalidity: number
  uids: readonly number[]
}>

/**
 * Holds messages of the current report, not the whole thread, and truncated is constantly true.
 */
type ThreadSnapshot = Readonly<{ messages: object[]; provider_folder: string; truncated: true }>

export const WATCHED_FOLDER = 'INBOX'

const PREVIEW_LENGTH = 240
const MAX_SNAPSHOT_MESSAGES = 50
const MAX_SNAPSHOT_BODY_LENGTH = 12_000
const MAX_SNAPSHOT_BYTES = 900_000
const SNAPSHOT_OVERHEAD_BYTES = 256

/** The backend builds the same text, byte for byte, to check the hash of an event. */
export const watchEventCanonicalIdentity = (accountId: string, event: EventIdentity): string =>
  JSON.stringify({
    account_id: accountId.toLowerCase(),
    device_event_id: event.device_event_id,
    folder: event.folder,
    uidvalidity: Math.trunc(event.uidvalidity),
    uids: event.uids.map(Math.trunc).sort((one, other) => one - other),
  }).replace(/[\u007f-\uffff]/g, unit => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`)

/**
 * Covers the account, event id, folder, UIDVALIDITY and UIDs. Details, device and lease epoch can
 * differ without changing the hash.
 */
export const watchEventHash = (accountId: string, event: EventIdentity): string =>
  digestOf(watchEventCanonicalIdentity(accountId, event)).toHex()

/**
 * Each call draws a new device_event_id, so reporting the same messages again gives a different
 * hash. The UIDs are sorted, while details keep the order of the messages.
 */
export const buildWatchEvent = (accountId: string, uidvalidity: number, messages: readonly NewMessage[]) => {
  const uids = messages.map(({ uid }) => uid).sort((one, other) => one - other)
  const identity = { folder: WATCHED_FOLDER, device_event_id: randomUUID(), uidvalidity, uids }
  return {
    ...identity,
    event_class: 'new_message',
    cursor: '',
    content_hash: watchEventHash(accountId, identity),
    details: messages.map(detailOf),
  }
}

/** Returns the text of the messages, by thread, as far as it fits into one request. */
export const snapshotThreads = (emails: readonly DecodedEmail[]): Record<string, ThreadSnapshot> => {
  const threads = new Map<string, ThreadSnapshot>()
  let bytes = 0
  for (const email of emails.slice(0, MAX_SNAPSHOT_MESSAGES)) {
    // A message without a thread id forms a thread of its own.
    const key = email.threadId || email.id
    const snapshot = snapshotOf(email)
    // Counts bytes, not characters: 語 has length 1 but takes three bytes in UTF-8. The fixed
    // overhead leaves room for the wrapper of the thread.
    bytes += Buffer.byteLength(JSON.stringify(snapshot)) + Buffer.byteLength(key) + SNAPSHOT_OVERHEAD_BYTES
    // Ends at the first message that does not fit, even if a later one is smaller. The snapshots
    // thus cover the beginning of the list, and the rest is still reported in the details.
    if (bytes > MAX_SNAPSHOT_BYTES) break
    const thread = threads.get(key) ?? { messages: [], provider_folder: WATCHED_FOLDER, truncated: true }
    thread.messages.push(snapshot)
    threads.set(key, thread)
  }
  return Object.fromEntries(threads)
}

/**
 * The UID serves as provider_id in text form. Flags that do not apply are false and filtered out,
 * so a read, starred message gives \Seen and \Flagged.
 */
const detailOf = ({ uid, email }: NewMessage) => ({
  id: email.id,
  provider_id: String(uid),
  thread_id: email.threadId,
  folder: WATCHED_FOLDER,
  subject: email.subject,
  from: email.from,
  to: email.to,
  cc: email.cc,
  received_at: email.receivedAt,
  sent_at: email.date,
  is_read: !email.unread,
  is_starred: email.isStarred,
  flags: [!email.unread && '\\Seen', email.isStarred && '\\Flagged', email.isDraft && '\\Draft'].filter(
    Boolean,
  ),
  preview: cutText(email.snippet, PREVIEW_LENGTH),
  message_id: email.messageId,
})

/**
 * Falls back to the snippet when there is no text body. The cut text is sent in two fields and so
 * counts twice towards the size limit.
 */
const snapshotOf = (email: DecodedEmail) => {
  const text = cutText(email.textBody || email.snippet, MAX_SNAPSHOT_BODY_LENGTH)
  return {
    id: email.id,
    received_at: email.receivedAt ?? email.date,
    from: email.from,
    to: email.to,
    cc: email.cc,
    subject: email.subject,
    body_text: text,
    body_text_no_quote: text,
    snippet: email.snippet,
    labels: [email.unread && 'UNREAD', email.isStarred && 'STARRED'].filter(Boolean),
    attachments: email.attachments.map(({ id, filename, mimeType, size }) => ({
      id,
      filename,
      mime_type: mimeType,
      size,
    })),
  }
}
