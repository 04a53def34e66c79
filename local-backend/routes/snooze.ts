/*
 * Lets a client snooze mail threads, end or acknowledge a snooze, and read back what is snoozed.
 * Every route first finds the mailbox through `inMailbox`, which answers itself if that fails, and
 * then works on the snoozes kept in the user's store. A snooze is looked up by mailbox and thread,
 * and `stateOf` decides whether it can be cancelled or acknowledged.
 */
import { type Answer, json } from '../answers.ts'
import type { Mailbox } from '../mailbox.ts'
import { mailboxes } from '../mailboxes.ts'
import { notConnected } from '../missing-account.ts'
import type { ReceivedRequest } from '../router.ts'
import { userRoute } from '../sessions.ts'
import { snoozeRecord, snoozes, stateOf } from '../snoozes.ts'
import type { BackendStore } from '../store.ts'

type Asked = Readonly<{
  account_id?: string
  platform?: string
  thread_id?: string
  thread_ids?: readonly string[]
  snoozed_until?: string
}>

const refusal = (error: string): Answer => json({ status: 1, error, message: error }, 400)

/** These requests have to name the mailbox in both ways. */
const inMailbox = (
  store: BackendStore,
  { account_id: accountId, platform }: Asked,
  answer: (mailbox: Mailbox) => Answer,
): Answer => {
  // An empty string counts as missing here.
  if (!accountId || !platform) return refusal('unresolved_account')
  // An unknown account and a known one on another platform get the same answer.
  const mailbox = store.of(mailboxes).find(accountId)
  return mailbox?.provider === platform ? answer(mailbox) : notConnected()
}

const bodyOf = (request: ReceivedRequest) => request.json() as Asked

const ownerOf = ({ provider, owner }: Mailbox) => ({
  status: 0,
  platform: provider,
  account_email: owner.address,
})

export default [
  userRoute('POST /api/vu-zodar/threads/snooze', (request, store) => {
    const asked = bodyOf(request)
    return inMailbox(store, asked, mailbox => {
      // A missing or unreadable time becomes NaN and goes to `start` like that. `start` returns a
      // text instead of a snooze when it refuses, and that text becomes the error code.
      const until = Date.parse(asked.snoozed_until ?? '')
      const snooze = store.of(snoozes).start(mailbox, asked.thread_id ?? '', until)
      return typeof snooze === 'string' ? refusal(snooze) : json({ status: 0, snooze: snoozeRecord(snooze) })
    })
  }),

  userRoute('POST /api/vu-zodar/threads/unsnooze', (request, store) => {
    const asked = bodyOf(request)
    return inMailbox(store, asked, mailbox => {
      const snooze = store.of(snoozes).find(mailbox, asked.thread_id ?? '')
      // A thread without a waiting snooze is no error: the answer has status 0 and `unsnoozed:
      // false`.
      const isWaiting = snooze !== undefined && stateOf(snooze) === 'snoozed'
      if (isWaiting) store.of(snoozes).cancel(snooze)
      return json({ status: 0, thread_id: asked.thread_id, unsnoozed: isWaiting })
    })
  }),

  userRoute('POST /api/vu-zodar/threads/snooze/acknowledge', (request, store) => {
    const asked = bodyOf(request)
    return inMailbox(store, asked, mailbox => {
      const snooze = store.of(snoozes).find(mailbox, asked.thread_id ?? '')
      const isBack = snooze !== undefined && stateOf(snooze) === 'resurfaced'
      if (isBack) store.of(snoozes).acknowledge(snooze)
      // Built after `acknowledge`, so `resurface_acknowledged` shows the state after this request,
      // while `acknowledged` says whether this request found a resurfaced snooze.
      return json({
        status: 0,
        acknowledged: isBack,
        resurface_acknowledged: snooze?.isAcknowledged ?? false,
        ...(snooze && { snoozed_at: snoozeRecord(snooze).snoozed_at, version: snooze.version }),
      })
    })
  }),

  userRoute('POST /api/vu-zodar/threads/snooze/reconcile', (request, store) => {
    const asked = bodyOf(request)
    return inMailbox(store, asked, mailbox => {
      // Ids without a snooze drop out, because `flatMap` flattens the empty list to nothing. The
      // others keep the order of the request.
      const known = (asked.thread_ids ?? []).flatMap(id => store.of(snoozes).find(mailbox, id) ?? [])
      const threads = known.map(snooze => ({
        ...snoozeRecord(snooze),
        resurface_acknowledged: snooze.isAcknowledged,
      }))
      return json({ ...ownerOf(mailbox), threads })
    })
  }),

  userRoute('GET /api/vu-zodar/threads/snoozed', ({ query }, store) =>
    inMailbox(store, Object.fromEntries(query), mailbox => {
      // The cursor is an offset into the list. With 120 snoozes and the default limit, the pages
      // start at 0, 50 and 100, and the last has `next_cursor: null`.
      const start = Number(query.get('cursor') ?? 0)
      const end = start + Number(query.get('limit') ?? 50)
      const all = store.of(snoozes).listOf(mailbox)
      return json({
        ...ownerOf(mailbox),
        threads: all.slice(start, end).map(snoozeRecord),
        next_cursor: end < all.length ? String(end) : null,
      })
    }),
  ),
]
