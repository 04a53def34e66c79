/*
 * Forwards a message from a mailbox to a channel of the team chat, once for each idempotency key.
 * The route checks the key, the mailbox, the place of the message and any earlier use of the key
 * before it posts. The forwards map remembers what each key has posted, so a repeated request gets
 * the id of the first post and the status already_processed. Attachments are described afresh for
 * each answer.
 */
import { createHash } from 'node:crypto'
import { z } from 'zod'
import { GROUP_FOLDER_PREFIX, isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { type Answer, json } from '../../answers.ts'
import { readFileBytes } from '../../mail/files.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { userRoute } from '../../router.ts'
import type { SampleMessage } from '../../sample/records.ts'
import type { UserStore } from '../../store/user-store.ts'
import { teamChat } from '../../team-chat/team-chat.ts'

/**
 * Holds the message itself, so a repeat can be answered even when the mailbox no longer has it.
 * Channel and caption are kept to compare them with those of a repeat.
 */
type Forwarded = Readonly<{ postId: string; channelId: string; caption: string; message: SampleMessage }>

/** Forwarded messages by the idempotency key of their request. */
const forwards = (): Map<string, Forwarded> => new Map()

const Forward = z.object({
  message_id: z.string(),
  account_id: z.string(),
  channel_id: z.string().min(1),
  caption: z.string().max(4_000).default(''),
  group_id: z.string().optional(),
  conversation_id: z.string().optional(),
})

/**
 * Whether a message is where the request says. A post of a group must be named with its group and
 * conversation.
 */
const isInRequestedPlace = (
  { folderIds, threadId }: SampleMessage,
  asked: z.infer<typeof Forward>,
): boolean =>
  !folderIds.some(folderId => isGroupFolderId(folderId)) ||
  (folderIds.includes(`${GROUP_FOLDER_PREFIX}${asked.group_id}`) && threadId === asked.conversation_id)

/**
 * Errors of this route carry their code and message inside detail.
 */
const refuse = (httpStatus: number, code: string, message: string): Answer =>
  json({ detail: { code, message } }, httpStatus)

/**
 * The reference joins post id and position, so the third attachment of post p1 is p1/2.
 * Promise.all keeps the order of the message although the files are read side by side. A file
 * whose bytes are not found does not make the request fail.
 */
const describeAttachments = (store: UserStore, { postId, message }: Forwarded) =>
  Promise.all(
    message.attachments.map(async (file, index) => ({
      attachment_ref: `${postId}/${index}`,
      comet_message_id: postId,
      index,
      source: 'email_attachment',
      file_name: file.filename,
      content_type: file.mimeType,
      size_bytes: file.size,
      media_category: file.mimeType.startsWith('image/') ? 'image' : 'file',
      sha256: createHash('sha256')
        .update((await readFileBytes(store, file)) ?? '')
        .digest('hex'),
    })),
  )

/** Posts a message in a channel and returns the id of the post. */
const postEmail = (store: UserStore, channelId: string, caption: string, message: SampleMessage): string => {
  const chat = store.of(teamChat)
  const { subject, from, snippet, attachments } = message
  // Empty parts are filtered out before joining, so a forward without a caption starts with the
  // subject and the sender's name, not with blank lines.
  const text = [caption, `${subject} (${from.name})`, snippet].filter(Boolean).join('\n\n')
  return chat.post(chat.channel(channelId), { text, attachments: attachments.map(file => file.filename) }).id
}

export default [
  userRoute('POST /api/vu-zodar/emails/forward-to-dezarud', async (request, store) => {
    if (!store.sample) return refuse(403, 'dezarud_unavailable', 'A local backend has no team chat')
    const asked = request.readBody(Forward)
    const { message_id: messageId, account_id: accountId, channel_id: channelId, caption } = asked
    const key = request.headers['idempotency-key']
    // Node types a header as text, a list or undefined, so this accepts only a single text that is
    // not empty.
    if (typeof key !== 'string' || !key)
      return refuse(400, 'idempotency_key_missing', 'A forward needs a key')
    const mailbox = store.of(mailboxes).find(accountId)
    if (!mailbox) return refuse(403, 'account_not_connected', 'This backend cannot read that mailbox')

    const earlier = store.of(forwards).get(key)
    const message = earlier?.message ?? mailbox.find(messageId)
    if (!message || !isInRequestedPlace(message, asked))
      return refuse(404, 'email_not_found', 'Email not found')
    // On a repeat, message is the one kept from the first forward. A key that served channel c1
    // and now comes with c2 is refused, as is one with another caption or message id.
    if (
      earlier &&
      (earlier.channelId !== channelId || earlier.caption !== caption || message.id !== messageId)
    )
      return refuse(409, 'idempotency_conflict', 'This key has served another forward')
    // Nothing is awaited between looking up the key and storing it, so two requests with the same
    // key cannot both post.
    const forward = earlier ?? {
      postId: postEmail(store, channelId, caption, message),
      channelId,
      caption,
      message,
    }
    // Stored before the attachments are read. If reading fails, a retry finds the post and does
    // not create a second one.
    store.of(forwards).set(key, forward)
    return json({
      status: 'ok',
      source: {
        message_id: messageId,
        account_id: accountId,
        account_email: mailbox.owner.address,
        platform: mailbox.provider,
      },
      channel_id: channelId,
      comet_message_id: forward.postId,
      attachments: await describeAttachments(store, forward),
      delivery: { status: earlier ? 'already_processed' : 'processed', recipients: [] },
    })
  }),
]
