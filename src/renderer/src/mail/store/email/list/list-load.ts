// Loads the first page of a list: from the cache at once, and from the servers where the cache cannot tell.

import { watch } from 'vue'
import type { FolderKey } from '#shared/mail/folders.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { AccountFolder, CachedListPage, ListFilters } from '#shared/types/mail-lists.ts'
import { type InboxRead, keepInboxRead } from '../../../first-reads.ts'
import type { accountScope } from '../accounts/account-scope.ts'
import type { EmailContext } from '../context.ts'
import type { folderStats } from '../counts/folder-stats.ts'
import type { scheduled } from '../scheduled.ts'
import type { snoozed } from '../snoozed.ts'
import type { clearList } from './clear-list.ts'
import type { listWindow } from './list-window.ts'
import type { olderPages } from './older-pages.ts'
import { fenceList, LIST_PAGE_SIZE, readListFilters, readListView } from './view-selector.ts'

type Store = EmailContext<
  | typeof accountScope
  | typeof clearList
  | typeof olderPages
  | typeof scheduled
  | typeof snoozed
  | typeof folderStats
  | typeof listWindow
>

type LoadOptions = Readonly<{
  /** "swr" shows the cached page, and then the server's. */
  source?: 'cache' | 'swr' | 'remote'
  /** Reads the cache and starts no sync. An unread or flagged list that is empty there still asks the server. */
  noNetwork?: boolean
}>

type Load = Required<LoadOptions> & Readonly<{ filters: ListFilters; isCurrent: () => boolean }>

type Page = Pick<CachedListPage, 'emails' | 'threads' | 'hasMore'>

export const listLoad = (store: Store) => {
  const { state, generations, actions } = store
  let isWaitingForFolder = () => false
  /** The last loaded list of all accounts, with the accounts whose mail it has requested. */
  let jointList = { isCurrent: () => false, accountIds: new Set<string>() }
  const listedAccountIds = () =>
    new Set(actions.activeViewListTarget()?.scope.map(({ accountId }) => accountId))

  /** Clears list and selection before its first wait: callers that select a message one tick later rely on that. */
  const loadEmails = async ({ source = 'swr', noNetwork = false }: LoadOptions = {}): Promise<void> => {
    if (store.isScheduledView.value) return actions.loadScheduled()
    if (store.isSnoozedView.value) return actions.loadSnoozed()
    const view = readListView(store)
    if (!view && !store.activeAccount.value && state.activeAccountId !== null) {
      state.emails = []
      return
    }
    actions.clearListState()
    const generation = generations.listLoad
    const isCurrent = fenceList(store)
    state.listLoading = view !== null
    if (!view) {
      isWaitingForFolder = isCurrent
      return
    }

    const filters = readListFilters(store)
    const load = { filters, isCurrent, noNetwork, source: noNetwork || filters.searchTerm ? 'cache' : source }
    if ('folderKey' in view) {
      jointList = { isCurrent, accountIds: listedAccountIds() }
      await loadAllAccounts(store, view.folderKey, load)
    } else await loadFolder(store, view, load)
    if (isCurrent()) void actions.refreshFolderStats()
    if (generations.listLoad === generation) state.listLoading = false
  }

  // A new account is listed before its folders are.
  watch(
    () => readListView(store) !== null,
    hasView => {
      if (hasView && isWaitingForFolder()) void loadEmails()
    },
  )

  // The list of all accounts has asked only for the mail of the folders that were known, so it also waits for those
  // of a new account. And it has to drop the mail of an account that was removed on another device: nothing of it can
  // be opened any more.
  watch(listedAccountIds, accountIds => {
    const { isCurrent, accountIds: askedIds } = jointList
    const view = isCurrent() && readListView(store)
    if (!view || !('folderKey' in view)) return
    jointList = { isCurrent, accountIds }
    if (!askedIds.isSubsetOf(accountIds)) void actions.reloadListFromCache()
    if (accountIds.isSubsetOf(askedIds)) return
    const sync = syncAllAccounts(store, view.folderKey, isCurrent)
    if (state.emails.length === 0) void reloadAfterSyncs(store, [sync], isCurrent)
  })

  return {
    loadEmails,
    readListFilters: () => readListFilters(store),
    settleFirstSync: (ok: boolean) => settleFirstSync(store, ok),
  }
}

const loadFolder = async (store: Store, folder: AccountFolder, load: Load): Promise<void> => {
  const { filters, source, isCurrent } = load
  const cached = source === 'remote' ? null : await showCachedPage(store, folder, load)
  if (!isCurrent()) return
  if (source !== 'cache' || (hasStateFilter(filters) && mayHaveUncachedRows(cached, filters)))
    await showServerPage(store, folder, load)

  const { emails, listHasMore } = store.state
  const shown = { emails, hasMore: listHasMore || cached?.hasMore === true }
  if (isCurrent() && hasCacheOnlyFilter(filters) && mayHaveUncachedRows(shown, filters))
    fillFromOlderPages(store)
}

const showCachedPage = async (store: Store, folder: AccountFolder, load: Load): Promise<Page | null> => {
  const { state, internal, mail } = store
  const syncsBefore = internal.viewSyncSettledCount
  try {
    const request = { ...folder, ...load.filters, limit: LIST_PAGE_SIZE }
    keepForNextStart(store, { operation: 'listFromCache', request })
    const page = await mail.listFromCache(request)
    if (!load.isCurrent()) return null
    if (page.emails.length > 0) showPage(store, page)
    else if (!page.initialSyncDone && !load.filters.searchTerm) {
      state.listAwaitingFirstSync = true
      if (internal.viewSyncSettledCount !== syncsBefore) void settleFirstSync(store, internal.viewSyncLastOk)
    }
    return page
  } catch (error) {
    return ignoreCacheFailure(store, error)
  }
}

/** Stores the request for the next start, which begins with the inbox and without filters. */
const keepForNextStart = ({ state, roster }: Store, read: InboxRead): void => {
  const { filterAttachments, searchTerm } = read.request
  const isFiltered = hasStateFilter(read.request) || filterAttachments !== undefined || searchTerm
  if (state.activeFolderKey === 'inbox' && !isFiltered) keepInboxRead(roster.userId, read)
}

const showServerPage = async (store: Store, folder: AccountFolder, { filters, isCurrent }: Load) => {
  const { mail } = store
  const { category: _category, stickyEmailIds: _emailIds, stickyThreadIds: _threadIds, ...known } = filters
  try {
    let page: Page = await mail.listFromNetwork({
      ...folder,
      ...known,
      limit: LIST_PAGE_SIZE,
      includeBody: false,
    })
    if (isCurrent() && (hasCacheOnlyFilter(filters) || filters.filterFlagged))
      page = await mail.listFromCache({ ...folder, ...readListFilters(store), limit: LIST_PAGE_SIZE })
    if (isCurrent()) showPage(store, page)
  } catch (error) {
    if (isCurrent()) store.setListError(messageOf(error), 'sync')
  }
}

/** Loads the list of all accounts. It never reads a server's page: new mail comes with the syncs of the accounts. */
const loadAllAccounts = async (store: Store, folderKey: FolderKey, load: Load): Promise<void> => {
  const { mail, log } = store
  const { filters, noNetwork, isCurrent } = load
  const cached = await showCachedJointPage(store, folderKey, load)
  if (!isCurrent()) return

  const syncs: Promise<unknown>[] = []
  if (!noNetwork && !filters.searchTerm) syncs.push(syncAllAccounts(store, folderKey, isCurrent))
  if (hasStateFilter(filters) && mayHaveUncachedRows(cached, filters)) {
    const { filterUnread, filterFlagged } = filters
    const request = {
      folderKey,
      ...(filterUnread && { filterUnread }),
      ...(filterFlagged && { filterFlagged }),
    }
    const logFailure = (error: unknown) => log.debug(`[EmailStore] fill failed reason:${messageOf(error)}`)
    syncs.push(mail.kickoffAggregateSync(request).catch(logFailure))
  }
  if (syncs.length > 0 && !cached?.emails.length) void reloadAfterSyncs(store, syncs, isCurrent)
  if (hasCacheOnlyFilter(filters) && mayHaveUncachedRows(cached, filters)) fillFromOlderPages(store)
}

const syncAllAccounts = async (store: Store, folderKey: FolderKey, isCurrent: () => boolean) => {
  try {
    await store.mail.kickoffAggregateSync({ folderKey })
  } catch (error) {
    if (isCurrent()) store.setListError(messageOf(error), 'sync')
  }
}

const showCachedJointPage = async (store: Store, folderKey: FolderKey, load: Load): Promise<Page | null> => {
  try {
    const request = { folderKey, ...load.filters, limit: LIST_PAGE_SIZE }
    keepForNextStart(store, { operation: 'listFromCacheAggregate', request })
    const page = await store.mail.listFromCacheAggregate(request)
    if (page.emails.length > 0 && load.isCurrent()) showPage(store, page)
    return page
  } catch (error) {
    return ignoreCacheFailure(store, error)
  }
}

/** Reloads the list after each of these syncs. It counts as loading until all of them have ended. */
export const reloadAfterSyncs = async (
  store: EmailContext<typeof listWindow>,
  syncs: readonly Promise<unknown>[],
  isCurrent: () => boolean,
): Promise<void> => {
  const { state, generations, actions } = store
  const generation = generations.listLoad
  state.listFillPending = true
  await Promise.all(
    syncs.map(async sync => {
      await sync
      if (isCurrent()) await actions.reloadListFromCache()
    }),
  )
  if (generations.listLoad === generation) state.listFillPending = false
}

const settleFirstSync = async (store: Store, ok: boolean): Promise<void> => {
  const { state, generations, actions } = store
  const generation = generations.listLoad
  if (ok) await actions.reloadListFromCache()
  if (generations.listLoad !== generation || !state.listAwaitingFirstSync) return
  state.listAwaitingFirstSync = false
  if (!ok && state.emails.length === 0 && !state.listError)
    store.setListError('Initial folder sync failed', 'sync')
}

/** Shows a page at once, and reloads the list for the window's geometry, which a page lacks. */
const showPage = ({ state, generations, actions }: Store, page: Page): void => {
  generations.windowEpoch++
  state.emails = page.emails
  state.windowHeadGap = 0
  state.listHasMore = page.hasMore === true
  state.lastSyncTime = new Date().toISOString()
  if (page.threads) state.threadsMetadata = new Map(Object.entries(page.threads))
  void actions.reloadListFromCache()
}

const fillFromOlderPages = ({ state, actions }: Store): void => {
  state.listHasMore = true
  void actions.loadMoreEmails('auto_fill')
}

/** A failed read of the cache is only logged: the server's page or the next sync fills the list all the same. */
const ignoreCacheFailure = ({ log }: Store, error: unknown): null => {
  log.debug(`[EmailStore] cache read failed reason:${messageOf(error)}`)
  return null
}

/** Whether the server may have rows for an empty page. Never for a search: it looks at the cache only. */
const mayHaveUncachedRows = (page: Page | null, { searchTerm }: ListFilters): boolean =>
  page?.emails.length === 0 && page.hasMore === true && !searchTerm

const hasStateFilter = ({ filterUnread, filterFlagged }: ListFilters): boolean =>
  filterUnread === true || filterFlagged === true

/** Filters that only the cache knows: no server lists by them. */
const hasCacheOnlyFilter = ({ category, filterAttachments }: ListFilters): boolean =>
  category !== 'all' || filterAttachments !== undefined
