// Lists what is snoozed as the server knows it: to count it, and to show it with the cached mail.

import { isTransientError } from '#main/foundation/http/errors.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type {
  SnoozeAccount,
  SnoozedEmails,
  SnoozedPage,
  SnoozedQuery,
  SnoozeRecord,
} from '#shared/types/snooze.ts'
import { CoalescedRefresh } from '../../sync/coalesced-refresh.ts'
import { getAccountEmail } from '../accounts/lookups.ts'
import { _resolveInboxFolderId, findFolderIdByKey } from '../folder-lookups.ts'
import { _buildThreadCounts } from '../lists/thread-counts.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _reconcileSnoozeProjection } from './projection-repair.ts'
import { _readThreadMembers } from './snooze.ts'

const SNOOZED_PROBE_MIN_INTERVAL_MS = 15_000
const SNOOZED_LIST_MAX_PAGES = 10
const SNOOZED_LIST_PAGE_SIZE = 100

/**
 * Lists all snoozed conversations, unless a page is asked for. The whole list gives a count, which every window asks
 * for, so those requests of an account share their answers.
 */
export const listSnoozedThreads = (
  mailbox: MailboxContext,
  { force, ...query }: SnoozedQuery,
): Promise<SnoozedPage> => {
  const { api, now, snoozedProbeGates } = mailbox
  if (query.cursor || query.limit) return api.listSnoozedThreads(query)
  const gate =
    snoozedProbeGates.get(query.accountId) ??
    new CoalescedRefresh(() => listAllRecords(mailbox, query), SNOOZED_PROBE_MIN_INTERVAL_MS, now)
  snoozedProbeGates.set(query.accountId, gate)
  return gate.refresh(force ? { force, fresh: true } : {})
}

export const listSnoozedEmails = async (
  mailbox: MailboxContext,
  account: SnoozeAccount,
): Promise<SnoozedEmails> => {
  const { accountId } = account
  const { records, nextCursor } = await listAllRecords(mailbox, account)
  const snoozed = records.filter(({ state }) => state === 'snoozed')
  // A snooze that changes meanwhile can slip from one page to the next, so what is missing here does not end a local
  // one.
  await _reconcileSnoozeProjection(mailbox, account, 'folder_open')

  const emails: EmailRow[] = []
  for (const { threadId } of snoozed.toSorted(byReturn)) {
    const newest = findNewest(await _readThreadMembers(mailbox, accountId, threadId))
    if (newest) emails.push(newest)
  }
  const threads = await _buildThreadCounts(
    mailbox,
    accountId,
    emails,
    _resolveInboxFolderId(mailbox, accountId),
  )
  const counts = { records: snoozed.length, rows: emails.length, threads: Object.keys(threads).length }
  mailbox.log.info('listSnoozedEmails', { accountId, ...counts, complete: nextCursor ? 0 : 1 })
  return {
    emails,
    snoozedUntilByThread: Object.fromEntries(
      snoozed.flatMap(({ threadId, snoozedUntil }) => (snoozedUntil ? [[threadId, snoozedUntil]] : [])),
    ),
    total: snoozed.length,
    threads,
  }
}

/**
 * Lists the snoozes without conversations that were thrown away or reported as spam. The server keeps those, and an
 * undo brings them back.
 */
const listAllRecords = async (mailbox: MailboxContext, account: SnoozeAccount): Promise<SnoozedPage> => {
  const page = await fetchAllRecords(mailbox, account).catch(error =>
    listRememberedRecords(mailbox, account, error),
  )
  const threadIds = page.records.map(({ threadId }) => threadId)
  // The user's own answers stay in their folders.
  const spared = (['sent', 'drafts'] as const).flatMap(
    key => findFolderIdByKey(mailbox, account.accountId, key) ?? [],
  )
  const discarded = await mailbox.storage?.listDiscardedThreads(account.accountId, threadIds, spared)
  return { ...page, records: page.records.filter(({ threadId }) => !discarded?.includes(threadId)) }
}

/** Reads all pages. The cursor of the result is set only when there are still more. */
const fetchAllRecords = async (
  { api, log }: MailboxContext,
  account: SnoozeAccount,
): Promise<SnoozedPage> => {
  // A snooze that begins meanwhile moves those behind it, and the last one of a page then comes again on the next.
  const records = new Map<string, SnoozeRecord>()
  let cursor: string | undefined
  for (let page = 1; ; page++) {
    const answer = await api.listSnoozedThreads({ ...account, cursor, limit: SNOOZED_LIST_PAGE_SIZE })
    for (const record of answer.records) records.set(record.threadId, record)
    if (!answer.nextCursor) return { ...answer, records: [...records.values()] }
    if (page === SNOOZED_LIST_MAX_PAGES) {
      log.warn('listSnoozedEmails page cap hit', {
        accountId: account.accountId,
        pages: page,
        records: records.size,
      })
      return { ...answer, records: [...records.values()] }
    }
    cursor = answer.nextCursor
  }
}

/**
 * Lists the snoozes that this device remembers when the server is out of reach: no other list shows their mail, which
 * is here all the same.
 */
const listRememberedRecords = async (
  mailbox: MailboxContext,
  { accountId, platform }: SnoozeAccount,
  failure: unknown,
): Promise<SnoozedPage> => {
  const { storage, now } = mailbox
  if (!storage || !isTransientError(failure)) throw failure
  const owner = { platform, accountEmail: getAccountEmail(mailbox, accountId) ?? '' }
  const records = (await storage.listSnoozeReconcileTargets(accountId))
    .filter(({ state, snoozedUntil }) => state === 'snoozed' && Date.parse(snoozedUntil ?? '') > now())
    .map(record => ({ ...record, ...owner, resurfacedAt: null }))
  return { ...owner, records, nextCursor: null }
}

const byReturn = (one: SnoozeRecord, other: SnoozeRecord): number => {
  const [until, otherUntil] = [one.snoozedUntil ?? '', other.snoozedUntil ?? '']
  if (until === otherUntil) return 0
  return until < otherUntil ? -1 : 1
}

/**
 * Finds the newest message, without drafts. The members come in the order of the list, where a later date can stand
 * behind an earlier one. An unfinished answer would open in the composer, and a line of a draft offers no way to end
 * the snooze.
 */
const findNewest = (members: readonly EmailRow[]): EmailRow | undefined =>
  members
    .filter(({ isDraft }) => !isDraft)
    .reduce<EmailRow | undefined>(
      (newest, member) => (newest && !(Date.parse(member.date) > Date.parse(newest.date)) ? newest : member),
      undefined,
    )
