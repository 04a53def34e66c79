// Turns messages into the records that the mail API sends. These differ a little between Gmail, Outlook and
// IMAP.

import { unifiedFallbackCategory } from '#shared/mail/categories.ts'
import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { formatRecipient } from '#shared/mail/recipients.ts'
import { bodyOf } from '../sample/message-body.ts'
import type { SampleContact, SampleMessage } from '../sample/records.ts'
import { invitationRecord } from './invitation-record.ts'
import type { Mailbox } from './mailbox.ts'
import { draftIdOf, isDraft } from './sending/drafts.ts'

type WireRecord = Readonly<Record<string, unknown>>

const headerForm = ({ name, address }: SampleContact): string => formatRecipient(name, address)

/**
 * Walks back through `previous` and returns message ids, oldest first. Only the message at the
 * start of the chain contributes its own `references`: if C follows B, B follows A, and A refers
 * to x, then C gets x, A, B. The chain must not loop, or the recursion would not end.
 */
export const ancestorsOf = ({ previous, references = [] }: SampleMessage): readonly string[] =>
  previous ? [...ancestorsOf(previous), previous.messageId] : references

const folderFields = (message: SampleMessage, { provider }: Mailbox): WireRecord => {
  // Outside Gmail a record names one folder, so any further folder ids of the message are dropped.
  const [folderId] = message.folderIds
  if (provider !== 'gmail')
    return { folder_id: folderId, ...(isGroupFolderId(folderId) && { conversation_id: message.threadId }) }
  // Gmail expresses these states as labels beside the folders. `filter(Boolean)` removes the
  // `false` left by a state that does not apply.
  const marks = [message.unread && 'UNREAD', message.starred && 'STARRED'].filter(Boolean)
  return { labelIds: [...message.folderIds, ...marks] }
}

/**
 * Outlook gets the opposite flag, `isRead`, and an ISO date, for which `message.date` must be
 * valid because `toISOString` throws otherwise. Other providers get `date` as it is stored.
 */
const stateFields = (message: SampleMessage, { provider }: Mailbox): WireRecord =>
  provider === 'outlook'
    ? { isRead: !message.unread, receivedDateTime: new Date(message.date).toISOString() }
    : { unread: message.unread, timestamp: message.date }

export const emailRecord = (message: SampleMessage, mailbox: Mailbox, withBody: boolean): WireRecord => {
  const { accountId, provider } = mailbox
  // Without `withBody` the body is never built, and the record lacks the body fields and the
  // invitation altogether instead of showing them as empty.
  const { html, text } = withBody ? bodyOf(message) : {}
  return {
    id: message.id,
    account_id: accountId,
    platform: provider,
    thread_id: message.threadId,
    subject: message.subject,
    snippet: message.snippet,
    from: headerForm(message.from),
    to: message.to.map(({ name, address }) => ({ name, email: address })),
    cc: message.cc.map(headerForm),
    bcc: (message.bcc ?? []).map(headerForm),
    reply_to: message.replyTo ? headerForm(message.replyTo) : null,
    ...stateFields(message, mailbox),
    is_starred: message.starred,
    is_draft: isDraft(message, mailbox),
    ...(isDraft(message, mailbox) && {
      draft_id: draftIdOf(message, mailbox),
      reply_to_message_id: message.previous?.id ?? null,
    }),
    has_attachments: message.attachments.length > 0,
    attachments: message.attachments.map(({ id, filename, mimeType, size, contentId, isInline }) => ({
      id,
      filename,
      mime_type: mimeType,
      size,
      content_id: contentId,
      is_inline: isInline,
    })),
    ...folderFields(message, mailbox),
    message_id: message.messageId,
    in_reply_to: ancestorsOf(message).at(-1) ?? null,
    references: ancestorsOf(message),
    provider_category: message.category,
    unified_category: unifiedFallbackCategory(provider, message.category),
    ...(message.isBulk && { unsubscribe: { method: 'auto' } }),
    ...(withBody && {
      html_body: html,
      text_body: text,
      calendar_invitation: invitationRecord(message, mailbox),
    }),
  }
}
