// Loads the rows below the window. They always come from the cache; a server's page only extends what is cached. So
// no gap can open between two pages, and one set of rules decides what a filter or a tab shows.

import type { FolderKey } from '#shared/mail/folders.ts'
import { cursorOf } from '#shared/mail/list-cursor.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { AccountFolder, StateFilters } from '#shared/types/mail-lists.ts'
import type { EmailContext } from '../context.ts'
import type { listWindow } from './list-window.ts'
import { WINDOW_RETAIN } from './list-window.ts'
import { fenceList, LIST_PAGE_SIZE, type ListView, readListView } from './view-selector.ts'

type Store = EmailContext<typeof listWindow>
type AllAccountsView = Extract<ListView, { folderKey: FolderKey }>

const MAX_STARVED_RETRIES = 3
const STARVED_RETRY_DELAY_MS = 1500
/** How many pages one load may read that contain only cached mail. */
const MAX_PAGES_TO_PASS_FLOOR = 40

const NO_CURSOR = { pageToken: null, beforeDate: null, floorMs: null }

export const olderPages = (store: Store) => {
  const { state, internal, generations, user } = store
  let starvedRetries = 0
  let cancelStarvedRetry = () => {}

  /**
   * `reason` is "auto_fill" when the user has not asked for more, and "gap" to load only the rows that an earlier
   * load has left out.
   */
  const loadMoreEmails = async (reason: string): Promise<void> => {
    const view = readListView(store)
    if (!view || !state.listHasMore) return
    if (reason === 'gap') {
      if (!internal.listHasGap && !state.loadMoreFailed) return
      // A load that has begun without a network may have been the last try.
      starvedRetries = 0
      // One more page would push rows out of a full window, perhaps those in view. The list requests it when the user
      // reaches its end.
      if (!internal.listHasGap && state.emails.length > WINDOW_RETAIN - LIST_PAGE_SIZE) {
        state.loadMoreFailed = false
        return
      }
    }
    if (state.listLoadingMore) return
    const generation = generations.listLoad
    const isSameList = fenceList(store)
    cancelStarvedRetry()
    if (reason !== 'auto_fill') starvedRetries = 0

    state.listLoadingMore = true
    const hasGrown = await extendWindow(store, view, isSameList)
    if (generations.listLoad === generation) state.listLoadingMore = false
    if (!isSameList()) return

    state.loadMoreFailed = !hasGrown && state.listHasMore
    if (!state.loadMoreFailed) starvedRetries = 0
    else if (starvedRetries++ < MAX_STARVED_RETRIES) {
      const retry = () => isSameList() && void loadMoreEmails('auto_fill')
      cancelStarvedRetry = user.setTimeout(retry, STARVED_RETRY_DELAY_MS)
    }
  }

  store.gapFound.on(() => void loadMoreEmails('gap'))

  return {
    loadMoreEmails,
    resetOlderPages(): void {
      cancelStarvedRetry()
      starvedRetries = 0
      state.loadMoreCursor = NO_CURSOR
      state.listLoadingMore = false
      state.loadMoreFailed = false
    },
  }
}

/**
 * Loads older rows. Returns whether the window ends with another row now: a reload may have brought the rows first,
 * which counts too.
 */
const extendWindow = async (store: Store, view: ListView, isSameList: () => boolean): Promise<boolean> => {
  const { state, internal, actions, log } = store
  if ('folderKey' in view && internal.listHasGap) return closeGap(store, view, isSameList)
  const lastId = state.emails.at(-1)?.id
  const hasGrown = () => state.emails.at(-1)?.id !== lastId

  await actions.loadWindowDown()
  if (!isSameList() || hasGrown() || !state.listHasMore || store.listSearchParam()) return hasGrown()
  try {
    if ('folderKey' in view) await pullAllAccounts(store, view)
    else await pullBelowFloor(store, view, isSameList)
  } catch (error) {
    log.warn(`[EmailStore] older page failed reason:${messageOf(error)}`)
    // The server may have refused the token.
    if (isSameList()) state.loadMoreCursor = NO_CURSOR
  }
  if (isSameList() && !hasGrown()) await actions.loadWindowDown()
  return hasGrown()
}

const pullAllAccounts = (store: Store, view: AllAccountsView) =>
  store.mail.loadMoreAggregate({ ...view, ...readPulledFilter(store), category: store.category.value })

/**
 * Loads what is missing between the rows. The end of the window stays where it is: the user may be anywhere above.
 * Returns whether nothing is missing now.
 */
const closeGap = async (store: Store, view: AllAccountsView, isSameList: () => boolean): Promise<boolean> => {
  const { internal, actions, log } = store
  try {
    while (isSameList() && internal.listHasGap) {
      const { advanced } = await pullAllAccounts(store, view)
      if (!advanced) return false
      if (isSameList()) await actions.reloadListFromCache()
    }
  } catch (error) {
    log.warn(`[EmailStore] missing page failed reason:${messageOf(error)}`)
  }
  return !internal.listHasGap
}

/**
 * Loads mail that is older than the cached mail. IMAP and Gmail cut a date to its day, so it can take several pages
 * to get there.
 */
const pullBelowFloor = async (store: Store, folder: AccountFolder, isSameList: () => boolean) => {
  const { state, mail } = store
  const floorMs = await readFloor(store, folder)
  if (!isSameList()) return
  // Old mail may have been removed from the cache since the last page. The page after that one would leave a gap.
  const hasRisen = floorMs !== null && floorMs > (state.loadMoreCursor.floorMs ?? Number.POSITIVE_INFINITY)
  if (!state.loadMoreCursor.pageToken || hasRisen) {
    // One millisecond later: the last page may have ended among the messages of that time.
    const beforeDate = floorMs === null ? null : new Date(floorMs + 1).toISOString()
    state.loadMoreCursor = { ...NO_CURSOR, beforeDate }
  }

  for (let pages = 0; pages < MAX_PAGES_TO_PASS_FLOOR; pages++) {
    const { pageToken, beforeDate } = state.loadMoreCursor
    const page = await mail.listFromNetwork({
      ...folder,
      ...readPulledFilter(store),
      ...(beforeDate && { beforeDate }),
      ...(pageToken && { pageToken }),
      limit: LIST_PAGE_SIZE,
      includeBody: false,
    })
    const reachedMs = await readFloor(store, folder)
    if (!isSameList()) return
    state.loadMoreCursor = { pageToken: page.pageToken, beforeDate, floorMs: reachedMs }
    if (!page.pageToken || floorMs === null || page.emails.some(({ date }) => Date.parse(date) < floorMs))
      return
  }
}

/**
 * The time down to which the viewed list is complete in the cache. Null when that is not known: then only a page from
 * the top leaves no gap.
 */
const readFloor = async ({ state, mail }: Store, folder: AccountFolder): Promise<number | null> => {
  const { syncedOldestDateTs } = await mail.listFromCache({ ...folder, limit: 1 })
  const lastRowMs = cursorOf(state.emails.at(-1))?.ts ?? Number.POSITIVE_INFINITY
  return typeof syncedOldestDateTs === 'number' ? Math.min(syncedOldestDateTs, lastRowMs) : null
}

/**
 * Asks for unread or flagged mail, never for both: a page of mail that is unread and flagged completes neither list.
 */
const readPulledFilter = ({ state }: Store): StateFilters =>
  state.filterFlagged ? { filterFlagged: true } : { filterUnread: state.activeFilter === 'unread' }
