// Refreshes the store when mail has changed. The main process reports every written page and queued change, and a
// burst of reports costs one pass of refreshes.

import { resolveFolderId } from '#shared/mail/folder-tree.ts'
import type { EmailsUpdate } from '#shared/types/mail-events.ts'
import type { EmailContext } from '../context.ts'
import type { counts } from '../counts/counts.ts'
import type { folderStats } from '../counts/folder-stats.ts'
import type { listWindow } from '../list/list-window.ts'
import type { threadMembers } from '../reading/thread-members.ts'
import type { resurfaced } from '../resurfaced.ts'
import type { snoozed } from '../snoozed.ts'

type Store = EmailContext<
  | typeof snoozed
  | typeof threadMembers
  | typeof counts
  | typeof folderStats
  | typeof resurfaced
  | typeof listWindow
>

/**
 * What one burst has to refresh. The sets keep each account once, however many reports name it,
 * and a flag that is set stays set until the burst runs.
 */
type Refreshes = {
  threadAccountIds: Set<string>
  countAccountIds: Set<string>
  inboxAccountIds: Set<string>
  needsFolderStats: boolean
  needsListReload: boolean
}

/**
 * Counts from the first event of a burst. Later ones do not postpone the refresh, or a long sync would show nothing.
 */
const EMAILS_UPDATED_FLUSH_MS = 300

export const createEmailUpdates = (store: Store) => {
  const { user } = store
  const burst = user.state<{ refreshes: Refreshes | null }>(() => ({ refreshes: null }))

  const startBurst = (): Refreshes => {
    // The timer below and the caller hold this same object, so whatever later updates add to it is
    // there when the timer fires.
    const refreshes = {
      threadAccountIds: new Set<string>(),
      countAccountIds: new Set<string>(),
      inboxAccountIds: new Set<string>(),
      needsFolderStats: false,
      needsListReload: false,
    }
    user.setTimeout(() => {
      // Emptied before the refreshes run, so that an update which arrives from now on starts a new
      // burst instead of writing into one that is already spent.
      burst.refreshes = null
      runRefreshes(store, refreshes)
    }, EMAILS_UPDATED_FLUSH_MS)
    return refreshes
  }

  return (update: EmailsUpdate): void => {
    // Only the first update of a burst sets the timer. Updates at 0, 100 and 299 ms all run at 300
    // ms, and one at 310 ms opens the next burst.
    burst.refreshes ??= startBurst()
    collectRefreshes(store, burst.refreshes, update)
  }
}

const collectRefreshes = (store: Store, refreshes: Refreshes, update: EmailsUpdate): void => {
  const { state, actions } = store
  const { accountId, folderId, folderIds } = update
  const account = store.findAccount(accountId)
  /** True for an unknown folder too: any of the changed folders may be it. */
  const mayTouch = (id: string | null) => !folderIds || id === null || folderIds.includes(id)

  // An unknown account has no known drafts or inbox folder, so both count as touched. One refresh
  // too many is preferred to a stale count.
  const touchesDrafts = mayTouch(resolveFolderId(account, 'drafts'))
  const touchesInbox = mayTouch(resolveFolderId(account, 'inbox'))
  if (touchesInbox) refreshes.inboxAccountIds.add(accountId)
  // Collected before the return below, because these counts are also kept for accounts that are
  // not in view.
  if (touchesDrafts || touchesInbox) refreshes.countAccountIds.add(accountId)

  const showsAllAccounts = state.activeAccountId === null && state.activeFolderKey !== null
  // From here on only what is on screen matters: the active account, or any account while one kind
  // of folder is shown for all.
  if (!showsAllAccounts && store.activeAccount.value?.id !== accountId) return
  if (touchesDrafts) void actions.refreshFailedDraftIds()
  refreshes.threadAccountIds.add(accountId)
  actions.scheduleUnreadCountsRefresh()

  const viewedId = account && store.activeFolderIdFor(account)
  // A report with a folderId concerns that folder alone. Without one, folderIds decides, and if
  // that is missing too, every folder may have changed.
  const touchesList = folderId === null ? mayTouch(viewedId) : folderId === viewedId
  if (touchesList) refreshes.needsListReload = true
  // A named folder refreshes the stats even when it is not the viewed one. A report without a name
  // does so only when it touches the list.
  if (touchesList || folderId !== null) refreshes.needsFolderStats = true
}

/**
 * Starts the refreshes without waiting for them. The list and the resurfaced mail come last, as
 * they are needed only when the viewed folder was touched.
 */
const runRefreshes = ({ actions }: Store, refreshes: Refreshes): void => {
  for (const accountId of refreshes.threadAccountIds) void actions.refreshCachedThreads(accountId)
  actions.refreshLocalCounts(refreshes.countAccountIds)
  if (refreshes.needsFolderStats) void actions.refreshFolderStats()
  actions.recountSnoozed(refreshes.inboxAccountIds)
  if (!refreshes.needsListReload) return
  void actions.reloadListFromCache()
  void actions.refreshResurfaced()
}
