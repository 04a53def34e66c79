// Lists, counts and cancels the messages that wait on the backend for the time of their sending.

import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { messageOf } from '#shared/outside-values.ts'
import { compareTexts } from '#shared/text/compare.ts'
import type { EmailAttachment, EmailRow, ScheduledMeta } from '#shared/types/email.ts'
import type { CancelScheduledOutcome, ScheduledEmail } from '#shared/types/scheduled-email.ts'
import { useReturnedSends } from '../../returned-sends.ts'
import type { EmailContext } from './context.ts'
import type { clearList } from './list/clear-list.ts'
import { listHostedAccounts, listViewedHostedAccounts, loadHostedList } from './list/hosted-list.ts'
import { fenceList } from './list/view-selector.ts'
import type { selection } from './reading/selection.ts'
import { embedPictures } from './scheduled-pictures.ts'

type Cancellation = Readonly<{
  outcome: CancelScheduledOutcome
  retreatFailed: boolean
  /** The message could not be sent, and its text is back in Drafts. */
  isInDrafts?: true
}>

type Scheduled = {
  /** The messages by action id, which is also the row's id. Includes those that have left the list but may be open. */
  listed: ReadonlyMap<string, ScheduledEmail>
  /** Cancelled messages. They are not shown again, though the server can still list them. */
  cancelledIds: ReadonlySet<string>
  /** Maps an account to the messages that the server has last listed. */
  waitingIds: ReadonlyMap<string, readonly string[]>
  /** Messages that the user has cancelled here. Their rows stay until their text is in Drafts. */
  wantedBackIds: ReadonlySet<string>
  recountAt: number
  /** True when an account did not answer the last count. */
  lacksAnswers: boolean
}

/** How long the sending of a message may take once its time has come. */
const LEAVING_MS = 10_000
const MINUTE_MS = 60_000

const FAILED: Cancellation = { outcome: 'error', retreatFailed: false }

export const scheduled = (store: EmailContext<typeof clearList | typeof selection>) => {
  const { state, user, mail, log, actions } = store
  const memory = user.state<Scheduled>(() => ({
    listed: new Map(),
    cancelledIds: new Set(),
    waitingIds: new Map(),
    wantedBackIds: new Set(),
    recountAt: Number.POSITIVE_INFINITY,
    lacksAnswers: false,
  }))

  const rememberListed = (emails: readonly ScheduledEmail[]): void => {
    const listed = emails.map(email => [email.scheduledActionId, email] as const)
    memory.listed = new Map([...memory.listed, ...listed])
  }

  /** Nothing reports when a message leaves, so the server is asked again once one should have. */
  const scheduleRecount = (time: number): void => {
    if (time >= memory.recountAt) return
    const isFirst = memory.recountAt === Number.POSITIVE_INFINITY
    memory.recountAt = time
    if (isFirst) waitForRecount()
  }

  /** Timers stop while the computer sleeps, so the clock decides, and is checked often. */
  const waitForRecount = (): void => {
    user.setTimeout(() => {
      if (Date.now() < memory.recountAt) return waitForRecount()
      memory.recountAt = Number.POSITIVE_INFINITY
      void probeScheduledVisibility()
    }, LEAVING_MS)
  }

  const listWaiting = async (accountId: string): Promise<readonly ScheduledEmail[]> => {
    const isSameUser = user.fence()
    const listed = await mail.listScheduled({ accountId })
    const waiting = listed
      .filter(({ scheduledActionId }) => !memory.cancelledIds.has(scheduledActionId))
      .map(email => ({ ...email, accountId: email.accountId ?? accountId }))
    if (!isSameUser()) return waiting
    const ids = waiting.map(({ scheduledActionId }) => scheduledActionId)
    memory.waitingIds = new Map(memory.waitingIds).set(accountId, ids)
    for (const email of waiting) scheduleRecount(recountTimeOf(email))
    return waiting
  }

  /**
   * Updates the shown list: removes what has left or was cancelled on another device, marks what could not be sent,
   * and adds what is new. The open message stays open.
   */
  const updateRows = (accountId: string, waiting: readonly ScheduledEmail[]): void => {
    for (const email of waiting)
      store.patchEmailRow(email.scheduledActionId, { scheduledMeta: toScheduledMeta(email) })
    const waitingIds = new Set(waiting.map(({ scheduledActionId }) => scheduledActionId))
    const hasLeft = (row: EmailRow): boolean =>
      row.accountId === accountId &&
      !waitingIds.has(row.id) &&
      (!memory.wantedBackIds.has(row.id) || Date.parse(row.date) <= Date.now())
    const knownIds = new Set([...memory.cancelledIds, ...state.emails.map(({ id }) => id)])
    const added = waiting.filter(({ scheduledActionId }) => !knownIds.has(scheduledActionId))
    if (added.length === 0 && !state.emails.some(hasLeft)) return
    rememberListed(added)
    state.emails = [...state.emails.filter(row => !hasLeft(row)), ...added.map(toRow)].toSorted(
      (one, other) => compareTexts(one.date, other.date),
    )
  }

  const listOfView = async (): Promise<readonly ScheduledEmail[]> => {
    const accounts = listViewedHostedAccounts(store)
    const answers = await Promise.allSettled(accounts.map(({ id }) => listWaiting(id)))
    const emails = answers.flatMap(answer => (answer.status === 'fulfilled' ? answer.value : []))
    const failures = answers.flatMap((answer, index) =>
      answer.status === 'rejected' ? [{ accountId: accounts[index]?.id, reason: answer.reason }] : [],
    )
    for (const { accountId, reason } of failures)
      log.warn(
        `[EmailStore] scheduled aggregate per-account failed account_id:${accountId ?? '-'} reason:${messageOf(reason)}`,
      )
    if (failures.length === 0) return emails
    if (emails.length > 0) {
      // Ask again later: nothing else reports that the rest is missing.
      scheduleRecount(Date.now() + MINUTE_MS)
      return emails
    }
    throw state.activeAccountId ? failures[0]?.reason : new Error('Failed to load scheduled emails')
  }

  const updateCount = (accountId: string): void => {
    const waitingIds = memory.waitingIds.get(accountId) ?? []
    const count = waitingIds.filter(id => !memory.cancelledIds.has(id)).length
    state.scheduledCountByAccount = new Map(state.scheduledCountByAccount).set(accountId, count)
  }

  const forgetCancelled = (scheduledActionId: string, accountId: string): void => {
    memory.cancelledIds = new Set([...memory.cancelledIds, scheduledActionId])
    memory.listed = new Map([...memory.listed].filter(([id]) => id !== scheduledActionId))
    state.emails = state.emails.filter(({ id }) => id !== scheduledActionId)
    if (state.selectedEmailId === scheduledActionId) actions.clearSelection()
    // Counts the list again, as an open message may have been sent before and is not counted any more.
    updateCount(accountId)
  }

  /** Counts the scheduled messages of all accounts. An account that fails keeps its number. */
  const probeScheduledVisibility = async (): Promise<void> => {
    const isLatest = user.fenceLatest('scheduledCounts')
    const isListSame = fenceList(store)
    const answers = await Promise.all(
      listHostedAccounts(store).map(async ({ id }) => {
        const waiting = await listWaiting(id).catch(() => null)
        return { id, waiting }
      }),
    )
    if (!isLatest()) return
    memory.lacksAnswers = answers.some(({ waiting }) => !waiting)
    const viewedIds = new Set(listViewedHostedAccounts(store).map(({ id }) => id))
    // A load that still runs, or has begun since, brings the whole list.
    const isListShown = store.isScheduledView.value && !state.listLoading && isListSame()
    for (const { id, waiting } of answers) {
      if (waiting && isListShown && viewedIds.has(id)) updateRows(id, waiting)
      if (!waiting && state.scheduledCountByAccount.get(id)) scheduleRecount(Date.now() + MINUTE_MS)
    }
    const counts = answers.flatMap(({ id, waiting }): [string, number][] => {
      const count = waiting
        ? waiting.filter(({ scheduledActionId }) => !memory.cancelledIds.has(scheduledActionId)).length
        : state.scheduledCountByAccount.get(id)
      return count === undefined ? [] : [[id, count]]
    })
    state.scheduledCountByAccount = new Map(counts)
  }

  return {
    loadScheduled: (): Promise<void> =>
      loadHostedList(store, async isCurrent => {
        const emails = await listOfView()
        if (!isCurrent()) return
        const waiting = emails
          .filter(({ scheduledActionId }) => !memory.cancelledIds.has(scheduledActionId))
          .toSorted((one, other) => compareTexts(one.scheduledAt, other.scheduledAt))
        rememberListed(waiting)
        state.emails = waiting.map(toRow)
        for (const { id } of listViewedHostedAccounts(store)) if (memory.waitingIds.has(id)) updateCount(id)
        const aggregate = state.activeAccountId === null
        track('mail_scheduled_list_viewed', { count: waiting.length, aggregate })
      }),

    probeScheduledVisibility,

    /** Adds the pictures to the open message, which shows without them until they have come. */
    async showScheduledPictures({ id, htmlBody }: EmailRow): Promise<void> {
      const email = memory.listed.get(id)
      if (email && htmlBody)
        store.patchEmailRow(id, { htmlBody: await embedPictures(htmlBody, email.attachments) })
    },

    /** Repeats the count when an account did not answer the last one. */
    async completeScheduledVisibility(): Promise<void> {
      if (memory.lacksAnswers) await probeScheduledVisibility()
    },

    clearScheduledVisibility(): void {
      user.fenceLatest('scheduledCounts')
      state.scheduledCountByAccount = new Map()
    },

    /**
     * Cancels a scheduled message. The row stays while it may still leave, or its text is not in Drafts. Never
     * rejects.
     */
    async cancelScheduledEmail(scheduledActionId: string): Promise<Cancellation> {
      const email = memory.listed.get(scheduledActionId) ?? null
      const accountId = email?.accountId ?? state.activeAccountId
      if (!accountId) {
        log.error(
          `[EmailStore] cancelScheduledEmail aborted reason:no_account action_id:${scheduledActionId}`,
        )
        return FAILED
      }
      const isSameUser = user.fence()
      memory.wantedBackIds = new Set([...memory.wantedBackIds, scheduledActionId])
      try {
        const answer = await mail.cancelScheduled({ accountId, scheduledActionId, email })
        const { outcome } = answer
        const retreatFailed = answer.outcome === 'cancelled' && answer.retreatFailed === true
        const isInDrafts = answer.outcome === 'sendFailed' && answer.isInDrafts === true
        if (isSameUser() && !retreatFailed && (isInDrafts || ENDS.includes(outcome))) {
          forgetCancelled(scheduledActionId, accountId)
          if (isInDrafts || IN_DRAFTS.includes(outcome)) useReturnedSends().add(scheduledActionId)
        }
        return { outcome, retreatFailed, ...(isInDrafts && { isInDrafts }) }
      } catch (error) {
        log.error(
          `[EmailStore] cancelScheduledEmail failed action_id:${scheduledActionId} reason:${messageOf(error)}`,
        )
        return FAILED
      }
    },
  }
}

/** The outcomes after which the message is no longer waiting. */
const ENDS: readonly CancelScheduledOutcome[] = ['cancelled', 'gone', 'alreadyCancelled', 'alreadySent']

/** The outcomes after which the text is back in Drafts. */
const IN_DRAFTS: readonly CancelScheduledOutcome[] = ['cancelled', 'alreadyCancelled']

/** When to count again because this message should have left. Never for one that cannot leave without the user. */
const recountTimeOf = ({ scheduledAt, hasError, needsReauth }: ScheduledEmail): number => {
  const dueAt = Date.parse(scheduledAt)
  if (hasError || needsReauth || Number.isNaN(dueAt)) return Number.POSITIVE_INFINITY
  return dueAt > Date.now() ? dueAt + LEAVING_MS : Date.now() + MINUTE_MS
}

const toScheduledMeta = ({ status, hasError, needsReauth, errorReason }: ScheduledEmail): ScheduledMeta => ({
  status,
  hasError,
  needsReauth,
  errorReason,
})

const toRow = (email: ScheduledEmail): EmailRow => {
  const attachments = email.attachments.filter(({ isInline }) => !isInline).map(toAttachment)
  return {
    id: email.scheduledActionId,
    accountId: email.accountId ?? '',
    accountEmail: email.accountEmail,
    platform: email.platform,
    folderId: '',
    threadId: email.threadId,
    conversationId: email.conversationId,
    subject: email.subject,
    snippet: email.snippet,
    from: email.fromAddress ?? email.accountEmail ?? '',
    to: email.to,
    cc: email.cc,
    bcc: email.bcc,
    date: email.scheduledAt,
    unread: false,
    isStarred: false,
    isDraft: false,
    attachments,
    // A record without a list of files may still say that there are some.
    hasAttachments: attachments.length > 0 || (email.attachments.length === 0 && email.hasAttachments),
    scheduledMeta: toScheduledMeta(email),
    [email.contentType === 'html' ? 'htmlBody' : 'textBody']: email.body,
  }
}

const toAttachment = (file: ScheduledEmail['attachments'][number]): EmailAttachment => ({
  id: file.id || file.clientId || file.filename,
  filename: file.filename,
  mimeType: file.mimeType,
  size: file.size,
  contentId: file.contentId ?? null,
  isInlineFromApi: false,
  downloadUrl: null,
  storageUrl: file.storageUrl ?? null,
})
