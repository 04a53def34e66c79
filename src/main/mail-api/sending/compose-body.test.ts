/*
 * Checks how outgoing messages and their attachments are written for the backend, and how the
 * attachment list of a saved draft is read back. The tables pair a few input fields with the
 * output they should cause, on top of default compose data or a plain file.
 */
import { expect, test } from 'vitest'
import { imapMessageIdForIntent } from '#shared/mail/message-ids.ts'
import type { ComposeAttachmentRef, ComposeEmailData } from '#shared/types/compose.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { attachmentsToWire, parseReconciledAttachments } from './attachment-refs.ts'
import { _composeWireBody } from './compose-body.ts'

const IMAP = 'imap-ada@post.example'
const file = { filename: 'a.pdf', mimeType: 'application/pdf', size: 3 }
const described = { filename: 'a.pdf', content_type: 'application/pdf', size: 3 }

/**
 * Returns only the fields that the default body leaves undefined. The trip through JSON drops
 * undefined values, as a real request does. A key that the default body already fills is not
 * reported, even if its value changes.
 */
const keysBeyondTheUsual = (given: Partial<ComposeEmailData>) => {
  const usual = _composeWireBody(composeData())
  const sent = Object.entries(JSON.parse(JSON.stringify(_composeWireBody(composeData(given)))))
  return Object.fromEntries(sent.filter(([key]) => Reflect.get(usual, key) === undefined))
}

// In the second case nothing is added: the default account sends neither `conversationId` nor
// reply headers, empty values are dropped, and a revision needs a draft id. A false `isReplyAll`
// is still sent. For IMAP, a reply without references falls back to the message it answers, and
// `clientSendId` wins over `emailId` in the Message-ID.
test.each<[Partial<ComposeEmailData>, object]>([
  [
    { accountId: 'outlook-a@x.example', conversationId: 'c', isReplyAll: false },
    { conversationId: 'c', is_reply_all: false },
  ],
  [{ conversationId: 'c', inReplyTo: '<a@x>', cc: [], threadId: null, draftRevision: 'r' }, {}],
  [
    { attachments: [], draftId: 'd', draftRevision: 'r' },
    { attachments: [], draft_id: 'd', draft_revision: 'r' },
  ],
  [{ accountId: IMAP }, {}],
  [
    { accountId: IMAP, inReplyTo: '<a@x>', references: [] },
    { in_reply_to: '<a@x>', references: ['<a@x>'] },
  ],
  [{ accountId: IMAP, emailId: 'A' }, { rfc_message_id: imapMessageIdForIntent(IMAP, 'A') }],
  [
    { accountId: IMAP, emailId: 'B', clientSendId: 'A' },
    { rfc_message_id: imapMessageIdForIntent(IMAP, 'A'), client_send_id: 'A' },
  ],
])('the body of %j', (given, expected) => expect(keysBeyondTheUsual(given)).toEqual(expected))

const origin = { originMessageId: 'm', originAttachmentId: 'a' }
/**
 * Has all three group ids, which change the message id for Outlook from m to p but have no effect
 * for Gmail.
 */
const post = { ...origin, originGroupId: 'g', originGroupConversationId: 'c', originGroupPostId: 'p' }

test.each<[Partial<ComposeAttachmentRef>, 'gmail' | 'outlook' | 'imap', object]>([
  [{ ...origin, storageUrl: 's', pageUrl: 'p' }, 'gmail', { storage_url: 's' }],
  [{ ...post, id: 'i' }, 'gmail', { gmail_message_id: 'm', gmail_attachment_id: 'a', attachment_id: 'i' }],
  [origin, 'imap', { source_message_id: 'm', source_attachment_id: 'a' }],
  [
    post,
    'outlook',
    {
      outlook_message_id: 'p',
      outlook_attachment_id: 'a',
      outlook_group_id: 'g',
      outlook_conversation_id: 'c',
    },
  ],
  [{ id: 'i' }, 'outlook', { outlook_message_id: 'draft', outlook_attachment_id: 'i', attachment_id: 'i' }],
  [
    { pageUrl: 'p', isInline: true, contentId: 'c' },
    'gmail',
    { storage_url: 'p', is_inline: true, content_id: 'c' },
  ],
])('the source of the bytes of %j is %s', (ref, platform, expected) => {
  // `expected` is spread last, so the case with a picture can override `is_inline`.
  expect(attachmentsToWire([{ ...file, ...ref }], { platform, messageId: 'draft' })).toEqual([
    { ...described, is_inline: false, ...expected },
  ])
})

test('unfinished uploads are left out, and without a platform pictures and ids too', () => {
  // Only the last ref survives, and it loses its id and its origin because both need a platform.
  const refs = [
    { status: 'uploading' },
    { status: 'failed' },
    { isInline: true },
    { ...origin, id: 'i' },
  ] as const
  expect(attachmentsToWire(refs.map(ref => ({ ...file, ...ref })))).toEqual([described])
})

test('only attachments with an id are read from the answer to a save', () => {
  expect(parseReconciledAttachments({})).toBeUndefined()
  // The size '3' is text, not a number, and is therefore read as null, while the 1 in `is_inline`
  // counts as true.
  expect(parseReconciledAttachments([null, { id: '' }, { id: 'a', is_inline: 1, size: '3' }])).toMatchObject([
    { id: 'a', isInline: true, size: null },
  ])
})
