/*
 * Starts, ends, acknowledges and lists the snoozes of an account's conversations. Each route goes
 * through inAccount first and then works on the snoozes store with the account it was given. What
 * a route may do depends on stateOf: only a snooze that is still waiting can be ended early, and
 * only one that has resurfaced can be acknowledged. In other states those two routes change
 * nothing and say so in their answer, without an error.
 */
import { z } from 'zod'
import { type Answer, ok, refusal } from '../../answers.ts'
import { findAccount } from '../../mail/accounts.ts'
import type { MailAccount } from '../../mail/mail-account.ts'
import { notConnected } from '../../mail/missing-account.ts'
import { snoozeRecord, snoozes, stateOf } from '../../mail/snoozes.ts'
import { userRoute } from '../../router.ts'
import type { UserStore } from '../../store/user-store.ts'

/**
 * Both fields are optional in the schema so that inAccount can answer their absence with its own
 * code, unresolved_account.
 */
const OfAccount = z.object({ account_id: z.string().optional(), platform: z.string().optional() })
const OfThread = OfAccount.extend({ thread_id: z.string() })
const NewSnooze = OfThread.extend({ snoozed_until: z.string() })
const OfThreads = OfAccount.extend({ thread_ids: z.array(z.string()) })
const PageQuery = OfAccount.extend({
  cursor: z.coerce.number().int().nonnegative().default(0),
  limit: z.coerce.number().int().positive().default(50),
})

/** Answers for the account of a request, which has to name both its id and its provider. */
const inAccount = (
  store: UserStore,
  { account_id: accountId, platform: provider }: z.infer<typeof OfAccount>,
  answer: (account: MailAccount) => Answer,
): Answer => {
  if (!accountId || !provider) return refusal(400, 'unresolved_account')
  const account = findAccount(store, accountId)
  // A known id with the wrong provider gets the same answer as an unknown id.
  return account?.provider === provider ? answer(account) : notConnected()
}

const ownerOf = ({ provider, address }: MailAccount) => ({ platform: provider, account_email: address })

export default [
  userRoute('POST /api/vu-zodar/threads/snooze', (request, store) => {
    const asked = request.readBody(NewSnooze)
    return inAccount(store, asked, account => {
      // The store returns either the new snooze or a text, which is the code of the refusal.
      const snooze = store.of(snoozes).start(account, asked.thread_id, Date.parse(asked.snoozed_until))
      return typeof snooze === 'string' ? refusal(400, snooze) : ok({ snooze: snoozeRecord(snooze) })
    })
  }),

  userRoute('POST /api/vu-zodar/threads/unsnooze', (request, store) => {
    const asked = request.readBody(OfThread)
    return inAccount(store, asked, account => {
      const snooze = store.of(snoozes).find(account, asked.thread_id)
      const isWaiting = snooze !== undefined && stateOf(snooze) === 'snoozed'
      if (isWaiting) store.of(snoozes).cancel(snooze)
      return ok({ thread_id: asked.thread_id, unsnoozed: isWaiting })
    })
  }),

  userRoute('POST /api/vu-zodar/threads/snooze/acknowledge', (request, store) => {
    const asked = request.readBody(OfThread)
    return inAccount(store, asked, account => {
      const before = store.of(snoozes).find(account, asked.thread_id)
      const isBack = before !== undefined && stateOf(before) === 'resurfaced'
      // Takes the snooze that acknowledge returns, so the flag and version in the answer are those
      // after the change.
      const snooze = isBack ? store.of(snoozes).acknowledge(before) : before
      // If the conversation has no snooze, snoozed_at and version are left out altogether.
      return ok({
        acknowledged: isBack,
        resurface_acknowledged: snooze?.isAcknowledged ?? false,
        ...(snooze && { snoozed_at: snoozeRecord(snooze).snoozed_at, version: snooze.version }),
      })
    })
  }),

  userRoute('POST /api/vu-zodar/threads/snooze/reconcile', (request, store) => {
    const asked = request.readBody(OfThreads)
    return inAccount(store, asked, account => {
      // Conversations without a snooze are dropped, so the client learns of them by their absence.
      const known = asked.thread_ids.flatMap(id => store.of(snoozes).find(account, id) ?? [])
      const threads = known.map(snooze => ({
        ...snoozeRecord(snooze),
        resurface_acknowledged: snooze.isAcknowledged,
      }))
      return ok({ ...ownerOf(account), threads })
    })
  }),

  userRoute('GET /api/vu-zodar/threads/snoozed', (request, store) => {
    const asked = request.readQuery(PageQuery)
    return inAccount(store, asked, account => {
      // The cursor is a position in the list. With 120 snoozes and a limit of 50, the pages give
      // "50", "100" and then null. With exactly 100, the second page gives null already, so no
      // empty page follows.
      const end = asked.cursor + asked.limit
      const all = store.of(snoozes).listOf(account)
      return ok({
        ...ownerOf(account),
        threads: all.slice(asked.cursor, end).map(snoozeRecord),
        next_cursor: end < all.length ? String(end) : null,
      })
    })
  }),
]
