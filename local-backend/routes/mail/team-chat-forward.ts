import { createHash, randomUUID } from 'node:crypto'
import { z } from 'zod'
import { type Answer, json } from '../../answers.ts'
import { readFileBytes } from '../../mail/files.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { type TeamChatPost, teamChatPosts } from '../../mail/team-chat-posts.ts'
import { userRoute } from '../../router.ts'
import type { UserStore } from '../../store/user-store.ts'

const Forward = z.object({
  message_id: z.string(),
  account_id: z.string(),
  channel_id: z.string().min(1),
  caption: z.string().max(4_000).default(''),
})

const refuse = (httpStatus: number, code: string, message: string): Answer =>
  json({ detail: { code, message } }, httpStatus)

const describeAttachments = (store: UserStore, { id, message }: TeamChatPost) =>
  Promise.all(
    message.attachments.map(async (file, index) => ({
      attachment_ref: `${id}/${index}`,
      comet_message_id: id,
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

export default [
  userRoute('POST /api/vu-zodar/emails/forward-to-dezarud', async (request, store) => {
    if (!store.sample) return refuse(403, 'dezarud_unavailable', 'A local backend has no team chat')
    const {
      message_id: messageId,
      account_id: accountId,
      channel_id: channelId,
      caption,
    } = request.readBody(Forward)
    const key = request.headers['idempotency-key']
    if (typeof key !== 'string' || !key)
      return refuse(400, 'idempotency_key_missing', 'A forward needs a key')
    const mailbox = store.of(mailboxes).find(accountId)
    if (!mailbox) return refuse(403, 'account_not_connected', 'This backend cannot read that mailbox')

    const posts = store.of(teamChatPosts)
    const earlier = posts.get(key)
    const message = earlier?.message ?? mailbox.find(messageId)
    if (!message) return refuse(404, 'email_not_found', 'Email not found')
    const post = earlier ?? { id: randomUUID(), channelId, caption, accountId, message }
    if (post.channelId !== channelId || post.caption !== caption || message.id !== messageId)
      return refuse(409, 'idempotency_conflict', 'This key has served another forward')
    posts.set(key, post)
    return json({
      status: 'ok',
      source: {
        message_id: messageId,
        account_id: accountId,
        account_email: mailbox.owner.address,
        platform: mailbox.provider,
      },
      channel_id: channelId,
      comet_message_id: post.id,
      attachments: await describeAttachments(store, post),
      delivery: { status: earlier ? 'already_processed' : 'processed', recipients: [] },
    })
  }),
]
