/*
 * Schedules mail for a later time, lists what is waiting or has failed, and cancels it. Sends lie
 * in two stores: smtpSends for accounts found in imapAccounts, scheduledSends for the other
 * mailboxes. Listing and cancelling look through both, so they need not know which kind an account
 * is. Scheduling takes one of two paths, yet both ask answerEarly before they add anything, and
 * both answer a new send and a repeated request in the same form.
 */
import { z } from 'zod'
import { type Answer, ok, refusal } from '../../answers.ts'
import { findAccount, needsSignIn } from '../../mail/accounts.ts'
import { inMailbox } from '../../mail/asked-mailbox.ts'
import { deleteStoredFiles, storeAsFile } from '../../mail/files.ts'
import { type ImapAccount, imapAccounts } from '../../mail/imap/imap-accounts.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { notConnected } from '../../mail/missing-account.ts'
import { findDraft } from '../../mail/sending/drafts.ts'
import { assertDeliverable, compose, LARGE_BODY, Outgoing } from '../../mail/sending/outgoing.ts'
import { scheduledSends } from '../../mail/sending/scheduled-sends.ts'
import { planSmtpSend } from '../../mail/sending/smtp-plan.ts'
import { type SmtpSend, smtpSends } from '../../mail/sending/smtp-sends.ts'
import { userRoute } from '../../router.ts'
import type { UserStore } from '../../store/user-store.ts'

/**
 * The time must carry a zone, either Z or an offset such as +02:00. Date.parse therefore gives the
 * same instant whatever time zone the server runs in.
 */
const Scheduling = Outgoing.extend({ scheduled_at: z.iso.datetime({ offset: true }) })
type Scheduling = z.infer<typeof Scheduling>
/**
 * Query values arrive as text, so limit is converted first. Zero, fractions and text that is no
 * number fail the schema.
 */
const Listing = z.object({ account_id: z.string(), limit: z.coerce.number().int().positive().default(100) })

/** The fields that scheduled sends of sample mailboxes and of real mail servers share. */
type ScheduledSend = Pick<
  SmtpSend,
  'id' | 'account' | 'dueAt' | 'status' | 'asked' | 'message' | 'untoldProblem'
>

/**
 * Counts the pending sends of one account, not those of all accounts together.
 */
const MAX_PENDING = 100
/**
 * 365 days of 86,400,000 ms each, which makes 31,536,000,000 ms.
 */
const LONGEST_WAIT_MS = 365 * 86_400_000

const allSends = (store: UserStore) => [store.of(scheduledSends), store.of(smtpSends)] as const

/**
 * The two stores hold different types, so the list is typed by the fields they share.
 */
const sendsOf = (store: UserStore, accountId: string): readonly ScheduledSend[] =>
  allSends(store).flatMap<ScheduledSend>(sends => sends.listOf(accountId))

/** Whether the list shows a send. A failed one is left out once a notice in the inbox has told the user. */
const isListed = (store: UserStore, { status, account, untoldProblem }: ScheduledSend): boolean =>
  status === 'PENDING' ||
  (status === 'FAILED' && (untoldProblem !== undefined || !isOnRealServer(store, account.accountId)))

/**
 * A failed send of an account outside imapAccounts stays in the list even without an
 * untoldProblem, and its error_reason is then account_not_connected.
 */
const isOnRealServer = (store: UserStore, accountId: string): boolean =>
  store.of(imapAccounts).find(accountId) !== undefined

/**
 * Subject, body and recipients are given back as the client asked for them, while the snippet and
 * the attachment details come from the composed message. The file id and path are taken from the
 * requested attachment at the same index, so both lists have to keep the same order. Where the
 * request has no entry at an index, the two fields are undefined.
 */
const scheduledRecord = (
  store: UserStore,
  { id, account, dueAt, status, asked, message, untoldProblem }: ScheduledSend,
) => ({
  scheduled_action_id: id,
  account_id: account.accountId,
  account_email: account.address,
  from_address: asked.from_address,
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
  attachments: message.attachments.map((attachment, index) => ({
    filename: attachment.filename,
    content_type: attachment.mimeType,
    size: attachment.size,
    storage_url: attachment.storageUrl,
    content_id: attachment.contentId,
    is_inline: attachment.isInline,
    orvisto_file_id: asked.attachments?.[index]?.orvisto_file_id,
    orvisto_file_path: asked.attachments?.[index]?.orvisto_file_path,
  })),
  has_error: status === 'FAILED',
  error_reason: status === 'FAILED' ? (untoldProblem?.text ?? 'account_not_connected') : null,
  needs_reauth: isOnRealServer(store, account.accountId) && needsSignIn(store, account),
})

/**
 * For a repeated request this reports the time that was stored first, not the one in the repeat.
 */
const acceptance = ({ id, dueAt, account }: ScheduledSend): Answer =>
  ok({ scheduled_action_id: id, scheduled_at: new Date(dueAt), platform: account.provider })

/** Answers at once when the message is scheduled already or cannot be scheduled. */
const answerEarly = (store: UserStore, accountId: string, asked: Scheduling): Answer | undefined => {
  // A cancelled send no longer counts, so its client_send_id can be used to schedule the message
  // again. Sends with any other status still answer for their id.
  const standing = sendsOf(store, accountId).filter(({ status }) => status !== 'CANCELLED')
  const repeated =
    asked.client_send_id && standing.find(send => send.asked.client_send_id === asked.client_send_id)
  // This has to come before the checks of the time. A client that repeats its request after the
  // send fell due would otherwise be told that the time has passed, although the message was
  // accepted.
  if (repeated) return acceptance(repeated)

  const dueAt = Date.parse(asked.scheduled_at)
  if (dueAt <= Date.now()) return refusal(400, 'scheduled_at_in_past', 'That time has passed')
  if (dueAt > Date.now() + LONGEST_WAIT_MS)
    return refusal(400, 'scheduled_at_too_far', 'That is more than a year ahead')
  // With 99 pending sends a further one is accepted as the hundredth. With 100 the next is
  // refused.
  if (standing.filter(({ status }) => status === 'PENDING').length >= MAX_PENDING)
    return refusal(429, 'too_many_scheduled_sends', `At most ${MAX_PENDING} emails can be scheduled`, {
      error_code: 'too_many_scheduled_sends',
    })
  return undefined
}

const schedule = (store: UserStore, mailbox: Mailbox, asked: Scheduling): Answer => {
  const { accountId, provider, owner } = mailbox
  const early = answerEarly(store, accountId, asked)
  if (early) return early
  // Runs before the draft is touched, so a message that is rejected here leaves the draft in its
  // mailbox.
  assertDeliverable(asked)
  const draft = findDraft(mailbox, asked.draft_id, asked.original_message_id)
  const message = compose(store, mailbox, asked, draft)
  // Attachments become files with an address, because the draft that is created again after a cancel needs
  // one.
  const attachments = message.attachments.map(attachment => storeAsFile(store, attachment))
  // The draft goes only after the message has been composed from it and its attachments are
  // stored. An error in either step leaves it in place.
  if (draft) mailbox.remove(draft.id)
  const account = { accountId, provider, address: owner.address }
  const dueAt = Date.parse(asked.scheduled_at)
  const scheduled = { ...message, attachments }
  return acceptance(store.of(scheduledSends).add({ account, dueAt, asked, message: scheduled }))
}

const scheduleOnServer = async (
  store: UserStore,
  account: ImapAccount,
  asked: Scheduling,
  signal: AbortSignal,
): Promise<Answer> => {
  // Asked twice, because other requests can run while planSmtpSend is awaited. In that time the
  // same message may have been scheduled, the limit reached or the due time passed.
  const answer = () => answerEarly(store, account.accountId, asked)
  const early = answer()
  if (early) return early
  const plan = await planSmtpSend(store, account, asked)
  const late = answer()
  // The plan has copied files that no stored send will refer to in these cases, so they are
  // deleted here. Otherwise nothing is awaited between the second check and the add, and two equal
  // requests cannot both be added.
  if (late || signal.aborted) await deleteStoredFiles(store, plan.copiedFileIds)
  // If the client has given up, the user was told that nothing was scheduled.
  signal.throwIfAborted()
  const dueAt = Date.parse(asked.scheduled_at)
  return late ?? acceptance(store.of(smtpSends).add({ ...plan, dueAt }))
}

export default [
  userRoute(
    'POST /api/vu-zodar/emails/schedule-send',
    (request, store) => {
      const asked = request.readBody(Scheduling)
      const account = store.of(imapAccounts).find(asked.account_id ?? '')
      if (account) return scheduleOnServer(store, account, asked, request.signal)
      return inMailbox(store, asked, mailbox => schedule(store, mailbox, asked))
    },
    LARGE_BODY,
  ),

  userRoute('GET /api/vu-zodar/emails/scheduled', (request, store) => {
    const { account_id: accountId, limit } = request.readQuery(Listing)
    if (!findAccount(store, accountId)) return notConnected()
    // Filtering comes before the limit, so sends that are not shown do not use up places in the
    // answer.
    const unsent = sendsOf(store, accountId).filter(send => isListed(store, send))
    return ok({ emails: unsent.slice(0, limit).map(send => scheduledRecord(store, send)) })
  }),

  userRoute('POST /api/vu-zodar/emails/scheduled/cancel', (request, store) => {
    const { scheduled_action_id: id } = request.readBody(z.object({ scheduled_action_id: z.string() }))
    // The request names no account, so both stores are searched by id. The store that knows the id
    // is kept, because the cancel has to go to that one.
    const sends = allSends(store).find(candidates => candidates.find(id))
    const send = sends?.find(id)
    if (!sends || !send) return refusal(404, 'scheduled_action_not_found', 'There is no such scheduled email')
    // A client that cancels a failed send has its text and knows of the failure.
    if (send.status === 'FAILED') sends.cancel(id)
    // A send that is CANCELLED already passes, so a client may repeat its cancel and get the same
    // answer.
    if (send.status !== 'PENDING' && send.status !== 'CANCELLED')
      return refusal(409, 'not_cancelable', 'Its time has come already', { current_status: send.status })
    sends.cancel(id)
    // Setting the status here also makes has_error false and error_reason null in the record.
    return ok({ cancelled: true, email: scheduledRecord(store, { ...send, status: 'CANCELLED' }) })
  }),
]
