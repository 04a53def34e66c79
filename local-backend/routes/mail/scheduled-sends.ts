import { z } from 'zod'
import { type Answer, ok, refusal } from '../../answers.ts'
import { findAccount } from '../../mail/accounts.ts'
import { inMailbox } from '../../mail/asked-mailbox.ts'
import { keepAsFile } from '../../mail/files.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { notConnected } from '../../mail/missing-account.ts'
import { findDraft } from '../../mail/sending/drafts.ts'
import { assertDeliverable, compose, LARGE_BODY, Outgoing } from '../../mail/sending/outgoing.ts'
import { type ScheduledSend, scheduledSends } from '../../mail/sending/scheduled-sends.ts'
import { userRoute } from '../../router.ts'
import type { UserStore } from '../../store/user-store.ts'

const Scheduling = Outgoing.extend({ scheduled_at: z.iso.datetime({ offset: true }) })
const Listing = z.object({ account_id: z.string(), limit: z.coerce.number().int().positive().default(100) })

const MAX_PENDING = 100
const LONGEST_WAIT_MS = 365 * 86_400_000

const scheduledRecord = ({ id, account, dueAt, status, asked, message }: ScheduledSend) => ({
  scheduled_action_id: id,
  account_id: account.accountId,
  account_email: account.address,
  platform: account.provider,
  scheduled_at: new Date(dueAt),
  status,
  subject: asked.subject,
  snippet: message.snippet,
  body: asked.body,
  content_type: asked.content_type,
  to: asked.to,
  cc: asked.cc,
  bcc: asked.bcc,
  thread_id: asked.thread_id,
  in_reply_to: asked.in_reply_to,
  references: asked.references,
  reply_to_message_id: asked.reply_to_message_id,
  forward_from_message_id: asked.forward_from_message_id,
  is_reply_all: asked.is_reply_all,
  attachments: message.attachments.map(attachment => ({
    filename: attachment.filename,
    content_type: attachment.mimeType,
    size: attachment.size,
    storage_url: attachment.storageUrl,
    content_id: attachment.contentId,
    is_inline: attachment.isInline,
  })),
  has_error: status === 'FAILED',
  error_reason: status === 'FAILED' ? 'account_not_connected' : null,
})

const acceptance = ({ id, dueAt, account }: ScheduledSend): Answer =>
  ok({ scheduled_action_id: id, scheduled_at: new Date(dueAt), platform: account.provider })

const schedule = (store: UserStore, mailbox: Mailbox, asked: z.infer<typeof Scheduling>): Answer => {
  const { accountId, provider, owner } = mailbox
  const sends = store.of(scheduledSends)
  const standing = sends
    .listOf(accountId)
    .filter(({ status }) => status === 'PENDING' || status === 'SUCCESS')
  const repeated =
    asked.client_send_id && standing.find(send => send.asked.client_send_id === asked.client_send_id)
  if (repeated) return acceptance(repeated)

  const dueAt = Date.parse(asked.scheduled_at)
  if (dueAt <= Date.now()) return refusal(400, 'scheduled_at_in_past', 'That time has passed')
  if (dueAt > Date.now() + LONGEST_WAIT_MS)
    return refusal(400, 'scheduled_at_too_far', 'That is more than a year ahead')
  if (standing.filter(({ status }) => status === 'PENDING').length >= MAX_PENDING)
    return refusal(429, 'too_many_scheduled_sends', `At most ${MAX_PENDING} emails can be scheduled`, {
      error_code: 'too_many_scheduled_sends',
    })
  assertDeliverable(asked)

  const draft = findDraft(mailbox, asked.draft_id, asked.original_message_id)
  const message = compose(store, mailbox, asked, draft)
  // The draft that is made again after a cancel can take only files with an address.
  const attachments = message.attachments.map(attachment => keepAsFile(store, attachment))
  if (draft) mailbox.remove(draft.id)
  const account = { accountId, provider, address: owner.address }
  return acceptance(sends.add({ account, dueAt, asked, message: { ...message, attachments } }))
}

export default [
  userRoute(
    'POST /api/vu-zodar/emails/schedule-send',
    (request, store) => {
      const asked = request.readBody(Scheduling)
      return inMailbox(store, asked, mailbox => schedule(store, mailbox, asked))
    },
    LARGE_BODY,
  ),

  userRoute('GET /api/vu-zodar/emails/scheduled', (request, store) => {
    const { account_id: accountId, limit } = request.readQuery(Listing)
    if (!findAccount(store, accountId)) return notConnected()
    const unsent = store
      .of(scheduledSends)
      .listOf(accountId)
      .filter(({ status }) => status === 'PENDING' || status === 'FAILED')
    return ok({ emails: unsent.slice(0, limit).map(scheduledRecord) })
  }),

  userRoute('POST /api/vu-zodar/emails/scheduled/cancel', (request, store) => {
    const asked = request.readBody(z.object({ scheduled_action_id: z.string() }))
    const sends = store.of(scheduledSends)
    const send = sends.find(asked.scheduled_action_id)
    if (!send) return refusal(404, 'scheduled_action_not_found', 'There is no such scheduled email')
    if (send.status === 'SUCCESS' || send.status === 'FAILED')
      return refusal(409, 'not_cancelable', 'Its time has come already', { current_status: send.status })
    return ok({ cancelled: true, email: scheduledRecord(sends.cancel(send)) })
  }),
]
