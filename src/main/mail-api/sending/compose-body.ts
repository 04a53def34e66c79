// Writes an outgoing message in the backend's format. Undefined fields are left out of the JSON.

import { accountEmailFromAccountId, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { imapMessageIdForIntent } from '#shared/mail/message-ids.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { attachmentsToWire } from './attachment-refs.ts'

export const accountEmailOf = ({ accountEmail, accountId }: ComposeEmailData): string =>
  accountEmail || accountEmailFromAccountId(accountId)

export const mimeTypeOf = ({ contentType }: Pick<ComposeEmailData, 'contentType'>): string =>
  contentType === 'plain' ? 'text/plain' : 'text/html'

/** Returns the same id for every attempt to send one message. */
export const sendIntentOf = ({ clientSendId, emailId }: ComposeEmailData): string | undefined =>
  clientSendId || emailId || undefined

/** The fields that saving a draft and sending have in common. */
export const messageContentFields = (data: ComposeEmailData) => ({
  email: accountEmailOf(data),
  account_id: data.accountId,
  to: data.to,
  subject: data.subject,
  body: data.body,
  content_type: mimeTypeOf(data),
  from_address: data.fromAddress || undefined,
  cc: unlessEmpty(data.cc),
  bcc: unlessEmpty(data.bcc),
  thread_id: data.threadId || undefined,
  reply_to_message_id: data.replyToMessageId || undefined,
  forward_from_message_id: data.forwardFromMessageId || undefined,
  attachments:
    data.attachments &&
    attachmentsToWire(data.attachments, { platform: platformOf(data), messageId: data.emailId }),
  draft_id: data.draftId || undefined,
  original_message_id: data.originalMessageId || undefined,
})

/** The request body for sending, now or later. */
export const _composeWireBody = (data: ComposeEmailData) => ({
  ...messageContentFields(data),
  account_email: accountEmailOf(data),
  // The server does not recognise our own quoted text, and would add it a second time.
  include_original: data.includeOriginal === true,
  // In camel case, since Outlook reads no other key.
  conversationId: (platformOf(data) === 'outlook' && data.conversationId) || undefined,
  is_reply_all: data.isReplyAll,
  ...(platformOf(data) === 'imap' && headerFields(data)),
  draft_revision: (data.draftId && data.draftRevision) || undefined,
  client_send_id: data.clientSendId || undefined,
})

export const platformOf = ({ accountId }: Pick<ComposeEmailData, 'accountId'>) => {
  const provider = providerKindFromAccountId(accountId)
  return provider === 'unknown' ? 'gmail' : provider
}

const unlessEmpty = (list: readonly string[] | undefined) => (list?.length ? list : undefined)

/** Returns the Message-ID under which this device sends a message from an IMAP account. */
export const ownMessageIdOf = (data: ComposeEmailData): string | undefined => {
  const intentId = sendIntentOf(data)
  return intentId && imapMessageIdForIntent(data.accountId, intentId)
}

/** SMTP has no conversations, so only these headers keep a reply in its own. */
const headerFields = (data: ComposeEmailData) => {
  const { inReplyTo, references } = data
  return {
    rfc_message_id: ownMessageIdOf(data),
    in_reply_to: inReplyTo || undefined,
    references: unlessEmpty(references) ?? (inReplyTo ? [inReplyTo] : undefined),
  }
}
