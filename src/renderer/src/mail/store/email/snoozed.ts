// Lists and counts the snoozed conversations, which the user has put off until later.

import { watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { resolveFolderId } from '#shared/mail/folder-tree.ts'
import { compareTexts } from '#shared/text/compare.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { SnoozedEmails, SnoozeRecord } from '#shared/types/snooze.ts'
import { mergeSnoozedCounts, selectSnoozedProbeTargets } from '../../snoozed-counts.ts'
import type { EmailContext } from './context.ts'
import type { clearList } from './list/clear-list.ts'
import { listViewedHostedAccounts, loadHostedList } from './list/hosted-list.ts'
import { fenceList } from './list/view-selector.ts'
import type { resurfaced } from './resurfaced.ts'
import type { ListFilter } from './state.ts'

type Store = EmailContext<typeof clearList | typeof resurfaced>

const MINUTE_MS = 60_000

type ProbeOptions = Readonly<{
  /** The accounts to ask. Without this field, those whose number is not known yet. */
  accountIds?: readonly string[]
  /** True after a change that the user has just made, which the number must include. */
  force?: boolean
}>

export const snoozed = (store: Store) => {
  const { state, user, roster, actions } = store
  const counting = user.state<{ accountIds: ReadonlySet<string> }>(() => ({ accountIds: new Set() }))

  const mergeCounts = (results: readonly (readonly [accountId: string, count: number | null])[]): void => {
    const presentIds = new Set(roster.accounts.map(({ id }) => id))
    state.snoozedCountByAccount = mergeSnoozedCounts(state.snoozedCountByAccount, results, presentIds)
  }

  /** Call it before the request: of several answers for one account, that of the latest request counts. */
  const fenceCount = (accountId: string) => user.fenceLatest(`snoozedCount ${accountId}`)

  /** Returns a function that stores an account's answer. Null keeps the known number. */
  const claimCounts = (accounts: readonly Account[]) => {
    const fences = new Map(accounts.map(({ id }) => [id, fenceCount(id)]))
    counting.accountIds = new Set([...counting.accountIds, ...fences.keys()])
    return (accountId: string, count: number | null): void => {
      if (!fences.get(accountId)?.()) return
      counting.accountIds = new Set([...counting.accountIds].filter(id => id !== accountId))
      mergeCounts([[accountId, count]])
    }
  }

  const clearSnoozedVisibility = (): void => {
    for (const accountId of counting.accountIds) fenceCount(accountId)
    counting.accountIds = new Set()
    state.snoozedCountByAccount = new Map()
  }

  /** Reads the lists of these accounts. The result of an account that has failed is null. */
  const readLists = (accounts: readonly Account[]): Promise<readonly (SnoozedEmails | null)[]> => {
    const commit = claimCounts(accounts)
    return Promise.all(
      accounts.map(async ({ id: accountId, platform }) => {
        const answer = await callMain(main => main.mail?.listSnoozedEmails({ accountId, platform }))
        const loaded = answer.success ? answer.data : null
        commit(accountId, loaded?.total ?? null)
        return loaded
      }),
    )
  }

  /** Loads the shown list again, after a return from a snooze or a change by another device. Keeps the open message. */
  const updateShownList = async (): Promise<void> => {
    const isCurrent = fenceList(store)
    const isLatest = user.fenceLatest('snoozedList')
    const answers = await readLists(listViewedHostedAccounts(store))
    if (!isCurrent() || !isLatest()) return
    const loaded = answers.filter(answer => answer !== null)
    if (loaded.length === answers.length) showSnoozed(loaded)
    else updateLater()
  }

  /** Whether a row is the user's own reply. It represents a conversation whose other mail is still being moved back. */
  const isOwnReply = ({ accountId, folders }: EmailRow): boolean =>
    folders?.includes(resolveFolderId(store.findAccount(accountId), 'sent') ?? '') ?? false

  /** Whether the list still lacks mail that the main process is fetching. The arrival of that mail changes no count. */
  const lacksMail = (): boolean =>
    state.snoozedUntilByThread.size > state.threadsMetadata.size || state.emails.some(isOwnReply)

  /** Whether another device has changed the times or swapped conversations, which changes no count. */
  const showsOtherTimes = (accountId: string, waiting: readonly SnoozeRecord[]): boolean => {
    const isViewed = listViewedHostedAccounts(store).some(({ id }) => id === accountId)
    const isOther = ({ threadId, snoozedUntil }: SnoozeRecord): boolean =>
      snoozedUntil !== (state.snoozedUntilByThread.get(threadId) ?? null)
    // A load that still runs brings the whole list.
    return isViewed && !state.listLoading && waiting.some(isOther)
  }

  /** Loads the list again later, as an account has not answered and nothing else reports its missing mail. */
  const updateLater = (): void => {
    const isCurrent = fenceList(store)
    const isLatest = user.fenceLatest('snoozedUpdate')
    user.setTimeout(() => {
      if (isCurrent() && isLatest()) void updateShownList()
    }, MINUTE_MS)
  }

  const probeSnoozedVisibility = async ({ accountIds, force }: ProbeOptions = {}): Promise<void> => {
    void actions.refreshResurfaced()
    if (!appPreferences.snoozeEffective) return clearSnoozedVisibility()
    const knownIds = new Set(state.snoozedCountByAccount.keys())
    const scope = { ...(accountIds && { accountIds }), pending: counting.accountIds }
    const targets = selectSnoozedProbeTargets(roster.accounts, knownIds, scope)
    const commit = claimCounts(targets)
    await Promise.all(
      targets.map(async ({ id: accountId, platform }) => {
        const query = { accountId, platform, ...(force && { force }) }
        const answer = await callMain(main => main.mail?.listSnoozed(query))
        const former = state.snoozedCountByAccount.get(accountId)
        const waiting = answer.success ? answer.data.records.filter(isWaiting) : null
        commit(accountId, waiting?.length ?? null)
        const isOutdated =
          state.snoozedCountByAccount.get(accountId) !== former ||
          lacksMail() ||
          showsOtherTimes(accountId, waiting ?? [])
        if (store.isSnoozedView.value && isOutdated) void updateShownList()
      }),
    )
    mergeCounts([])
  }

  const showSnoozed = (answers: readonly SnoozedEmails[]): void => {
    const until = new Map(answers.flatMap(answer => Object.entries(answer.snoozedUntilByThread)))
    const emails = answers.flatMap(answer => answer.emails)
    state.snoozedUntilByThread = until
    state.threadsMetadata = new Map(answers.flatMap(answer => Object.entries(answer.threads)))
    state.emails = emails
      .filter(email => passesFilter(email, state.activeFilter))
      .map(email => ({ ...email, date: until.get(email.threadId ?? '') ?? email.date }))
      .toSorted((one, other) => compareTexts(one.date, other.date))
  }

  // Counts again when the setting is known: it is read for each user, a moment after the first roster has come.
  watch(
    () => appPreferences.snoozeEffective,
    () => void probeSnoozedVisibility(),
  )

  return {
    probeSnoozedVisibility,
    clearSnoozedVisibility,

    /**
     * Counts again for accounts whose inbox has changed, as conversations may have returned or been snoozed
     * elsewhere.
     */
    recountSnoozed(accountIds: Iterable<string>): void {
      // Skip accounts with a running request: it may be a forced one, whose answer a new request would make
      // worthless.
      const outdated = [...accountIds].filter(id => !counting.accountIds.has(id))
      if (outdated.length > 0) void probeSnoozedVisibility({ accountIds: outdated })
    },

    loadSnoozed(): Promise<void> {
      return loadHostedList(store, async isCurrent => {
        const answers = await readLists(listViewedHostedAccounts(store))
        if (!isCurrent()) return
        const loaded = answers.filter(answer => answer !== null)
        if (answers.length > 0 && loaded.length === 0) throw new Error('Failed to load snoozed emails')
        showSnoozed(loaded)
        if (loaded.length < answers.length) updateLater()
        const count = loaded.reduce((sum, { emails }) => sum + emails.length, 0)
        track('mail_snoozed_list_viewed', { count, aggregate: state.activeAccountId === null })
      })
    },
  }
}

const isWaiting = ({ state }: SnoozeRecord): boolean => state === 'snoozed'

const passesFilter = ({ hasAttachments }: EmailRow, filter: ListFilter): boolean => {
  if (filter === 'with-attachments') return hasAttachments === true
  return filter !== 'without-attachments' || !hasAttachments
}
