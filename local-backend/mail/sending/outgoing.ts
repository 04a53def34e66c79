// Turns a request with a written message into what a mailbox stores as a draft or as sent mail.

import { randomBytes } from 'node:crypto'
import { z } from 'zod'
import { bareAddressOf, sameEmail } from '#shared/mail/addresses.ts'
import { plainToHtml } from '#shared/mail/plain-html.ts'
import { displayNameOf } from '#shared/mail/recipients.ts'
import { Refusal } from '../../answers.ts'
import { textOfHtml } from '../../html-text.ts'
import { snippetOf } from '../../sample/mailbox.ts'
import { bodyOf } from '../../sample/message-body.ts'
import type { SampleAttachment, SampleContact, SampleMessage } from '../../sample/records.ts'
import type { UserStore } from '../../store/user-store.ts'
import { sendAsOf } from '../account-record.ts'
import { senderSettings } from '../accounts.ts'
import { OfMailbox } from '../asked-mailbox.ts'
import { findStoredFile } from '../files.ts'
import type { Mailbox } from '../mailbox.ts'

/** Pasted pictures can make the body of a message large. */
export const LARGE_BODY = { maxBodyBytes: 32 * 2 ** 20 }

const optionalText = z.string().optional()
const Recipients = z.array(z.string())

/**
 * An entry can point to its file in several ways: a file of the draft, a stored file, or a file of
 * another message. The schema accepts any mix of them, even none. Which one counts is settled in
 * `resolveAttachment` and `findSource`.
 */
const AttachmentEntry = z.object({
  filename: z.string(),
  content_type: optionalText,
  content_id: optionalText,
  is_inline: z.boolean().optional(),
  attachment_id: optionalText,
  storage_url: optionalText,
  gmail_message_id: optionalText,
  gmail_attachment_id: optionalText,
  outlook_message_id: optionalText,
  outlook_attachment_id: optionalText,
  source_message_id: optionalText,
  source_attachment_id: optionalText,
  orvisto_file_id: optionalText,
  orvisto_file_path: optionalText,
})

export const WrittenBody = z.object({ body: z.string(), content_type: z.enum(['text/html', 'text/plain']) })

/**
 * Recipients are plain strings without a check of their form, so that a half-typed address can be
 * saved with a draft. Whoever sends the message has to call `assertDeliverable` first.
 */
export const Outgoing = OfMailbox.extend({
  ...WrittenBody.shape,
  to: Recipients,
  cc: Recipients.default([]),
  bcc: Recipients.default([]),
  subject: z.string(),
  from_address: optionalText,
  attachments: z.array(AttachmentEntry).optional(),
  thread_id: optionalText,
  reply_to_message_id: optionalText,
  forward_from_message_id: optionalText,
  is_reply_all: z.boolean().optional(),
  in_reply_to: optionalText,
  references: z.array(z.string()).optional(),
  include_original: z.boolean().optional(),
  rfc_message_id: optionalText,
  draft_id: optionalText,
  draft_revision: optionalText,
  original_message_id: optionalText,
  client_send_id: optionalText,
})
export type Outgoing = z.infer<typeof Outgoing>

/**
 * The required fields are those that `compose` fills in every case. The rest stays partial, so a
 * caller may add an `id` to make the stored message keep it, as `submitOutlookDraft` does.
 */
export type Composed = Partial<SampleMessage> &
  Required<Pick<SampleMessage, 'from' | 'to' | 'cc' | 'bcc' | 'attachments' | 'written'>>

/** Composes a message. Refuses a sender address that is not the user's, and attachments that do not exist. */
export const compose = (
  store: UserStore,
  mailbox: Mailbox,
  asked: Outgoing,
  draft?: SampleMessage,
): Composed => {
  // The id named in the request wins, then the message whose `messageId` is in `in_reply_to`. The
  // draft's own link comes last, so saving it again without these fields does not detach it from
  // its conversation.
  const previous =
    mailbox.find(asked.reply_to_message_id) ??
    mailbox.messages.find(({ messageId }) => messageId === asked.in_reply_to) ??
    draft?.previous
  // A forwarded message serves only as a source for the quote. It does not become `previous`, so a
  // forward is not put into the conversation of the mail that it passes on.
  const original = mailbox.find(asked.forward_from_message_id) ?? previous
  // The conversation of the answered message takes precedence over a `thread_id` in the request,
  // so the two cannot disagree in the result.
  const threadId = previous?.threadId ?? asked.thread_id ?? draft?.threadId
  // Leaving out `attachments` keeps the files of the draft, while an empty list removes them,
  // because only a missing list falls through to `draft.attachments`.
  return {
    ...contentOf(asked, asked.include_original && original ? bodyOf(original) : undefined),
    from: senderOf(store, mailbox, asked.from_address),
    to: asked.to.map(contactOf),
    cc: asked.cc.map(contactOf),
    bcc: asked.bcc.map(contactOf),
    subject: asked.subject,
    attachments:
      asked.attachments?.map(entry => resolveAttachment(store, mailbox, entry, draft)) ??
      draft?.attachments ??
      [],
    ...(previous && { previous }),
    ...(threadId && { threadId }),
    ...(asked.rfc_message_id && { messageId: asked.rfc_message_id }),
  }
}

/** Checks the recipients of a message that is sent. Only a draft may contain incomplete addresses. */
export const assertDeliverable = ({ to, cc, bcc }: Pick<Outgoing, 'to' | 'cc' | 'bcc'>): void => {
  // A single recipient in any of the three fields is enough, so a message with only a Bcc passes.
  const recipients = [...to, ...cc, ...bcc]
  if (recipients.length === 0) throw finalRefusal('no_recipients', 'The message has no recipient')
  // The test looks at the bare address, but the refusal lists the recipients as they were written,
  // so that the caller can find them in its own fields.
  const unresolved = recipients.filter(recipient => !z.regexes.unicodeEmail.test(bareAddressOf(recipient)))
  if (unresolved.length > 0)
    throw finalRefusal('unresolved_recipient', 'Not every recipient is an address', {
      unresolved_recipients: unresolved,
    })
}

export const storeAsSent = (mailbox: Mailbox, message: Composed): SampleMessage =>
  mailbox.deliver({ ...message, folderIds: [mailbox.folderId('sent')], unread: false })

/**
 * Builds the stored body and its preview, with `quote` below the user's own text. For the text
 * "Yes" and a quote "Hi\nBob", the stored text is "Yes\n\n> Hi\n> Bob". A message in plain text
 * gets `html: null`, and its quote is then only in the text.
 */
export const contentOf = (
  { body, content_type: type }: z.infer<typeof WrittenBody>,
  quote?: SampleMessage['written'],
) => {
  const isHtml = type === 'text/html'
  const ownText = isHtml ? textOfHtml(body) : body
  const quotedHtml = quote && (quote.html ?? plainToHtml(quote.text))
  const html = quote ? `${body}<blockquote type="cite">${quotedHtml}</blockquote>` : body
  // With the flags `gm` the pattern matches at the start of each line, so empty lines of the quote
  // are marked too.
  const text = quote ? `${ownText}\n\n${quote.text.replace(/^/gm, '> ')}` : ownText
  // Uses only the user's own text. Otherwise the preview of a short answer would show the quoted
  // mail.
  const paragraphs = ownText.split('\n').filter(line => line.trim())
  return { written: { html: isHtml ? html : null, text }, paragraphs, snippet: snippetOf(paragraphs) }
}

/**
 * Creates a refusal that tells the caller not to repeat the same request. `fields` are spread
 * last, so they could override `retryable`.
 */
export const finalRefusal = (error: string, message: string, fields?: object): Refusal =>
  new Refusal(422, error, message, { retryable: false, ...fields })

const contactOf = (recipient: string): SampleContact => {
  // When no address can be read from the input, the raw input is kept, so that the incomplete
  // recipient of a draft is not lost.
  const address = bareAddressOf(recipient) || recipient
  const name = displayNameOf(recipient)
  return { address, name: name.toLowerCase() === address.toLowerCase() ? '' : name }
}

/**
 * Finds the identity to send from and refuses an address that is not among the mailbox's own.
 * Without a requested address, the owner's is used. The result carries the address as the identity
 * spells it, not as the request does.
 */
export const senderOf = (
  store: UserStore,
  { accountId, provider, owner }: Pick<Mailbox, 'accountId' | 'provider' | 'owner'>,
  asked = owner.address,
): SampleContact => {
  const identities = sendAsOf({ accountId, provider, address: owner.address })
  const identity = identities.find(({ address }) => sameEmail(address, asked))
  if (!identity)
    throw finalRefusal('unauthorized_from_identity', 'This mailbox may not send from that address', {
      attempted_from_address: asked,
      from_identity_source: 'unknown',
    })
  // An empty name counts as missing here, so it falls through to the next source.
  const name = identity.display_name || store.of(senderSettings).get(accountId)?.senderName || owner.name
  return { name, address: identity.address }
}

const resolveAttachment = (
  store: UserStore,
  mailbox: Mailbox,
  entry: z.infer<typeof AttachmentEntry>,
  draft: SampleMessage | undefined,
): SampleAttachment => {
  // A file that the draft already has keeps its id, so references to it stay valid. A file from
  // elsewhere gets a new id of 16 hexadecimal digits.
  const kept = draft?.attachments.find(({ id }) => id === entry.attachment_id)
  const source = kept ?? findSource(store, mailbox, entry)
  if (!source) throw finalRefusal('attachment_not_found', `The file ${entry.filename} is not there`)
  // The entry's values come after those of the source and win. `contentId` and `isInline` are
  // taken from the entry even when it leaves them out, so a picture that was inline in its source
  // does not stay so by itself.
  return {
    ...source,
    id: kept?.id ?? randomBytes(8).toString('hex'),
    filename: entry.filename,
    // Sample files are generated from their type, so they keep it.
    mimeType: (source.uploadId && entry.content_type) || source.mimeType,
    storageUrl: entry.storage_url ?? source.storageUrl,
    contentId: entry.content_id,
    isInline: entry.is_inline,
  }
}

const findSource = (store: UserStore, mailbox: Mailbox, entry: z.infer<typeof AttachmentEntry>) => {
  // A storage URL decides alone: if no file is found for it, the references to other mail are not
  // tried.
  if (entry.storage_url) return findStoredFile(store, entry.storage_url)
  const message = mailbox.find(entry.gmail_message_id ?? entry.outlook_message_id ?? entry.source_message_id)
  const attachmentId = entry.gmail_attachment_id ?? entry.outlook_attachment_id ?? entry.source_attachment_id
  return message?.attachments.find(({ id }) => id === attachmentId)
}
