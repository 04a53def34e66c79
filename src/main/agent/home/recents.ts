// Keeps the list of earlier conversations. Windows read only the copy on this device. That follows the server's list,
// which is sorted by the last change, the newest first: its beginning is read regularly, and older pages when the user
// scrolls to them.

import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { filledText, finiteNumber } from '#shared/read-fields.ts'
import {
  type AgentRecentsPage,
  RECENTS_PAGE_SIZE,
  RECENTS_RENDER_LIMIT,
  RECENTS_SERVER_CAP,
  type RecentsSyncResult,
  UNTITLED,
} from '#shared/types/agent-home.ts'
import { checkAgentEnvelope } from '../api-envelope.ts'
import type { AgentRecentsStore, HomeContext, HomeUser } from './home-context.ts'
import { type RecentsPage, readRecentsPage } from './recents-page.ts'

/** How far the device has read the server's list. Pinned conversations do not count. */
type Frontier = Readonly<{ serverOffset: number; serverHasMore: boolean }>

/** How far the device has read the list to find pinned conversations, and how many others it has passed on the way. */
type PinnedFrontier = Readonly<{ offset: number; unpinned: number; hasMore: boolean }>

const FIRST_FRONTIER: Frontier = { serverOffset: 0, serverHasMore: true }
const FIRST_PINNED_FRONTIER: PinnedFrontier = { offset: 0, unpinned: 0, hasMore: true }
/** Greater than the length of the shown list, because there are hidden projects in between. */
const PINNED_DEPTH = 1000
/** The server's status for an unknown conversation. */
const NO_SUCH_PROJECT = -2
const NOTHING_CACHED: AgentRecentsPage = { items: [], total: 0, unreadTotal: 0, hasMore: false }

const log = taggedLog('[AgentHome]')

export const recentOperations = (home: HomeContext) => {
  const { agentRecentsStore, clock, events, requests, sendToAllWindows } = home
  let frontier = FIRST_FRONTIER
  let pinnedFrontier = FIRST_PINNED_FRONTIER
  const startOver = (): void => {
    frontier = FIRST_FRONTIER
    pinnedFrontier = FIRST_PINNED_FRONTIER
  }
  /** The conversations that the user has deleted on any device since the sign-in. */
  const deletedIds = new Set<string>()
  events.on('userChanged', () => {
    startOver()
    deletedIds.clear()
  })

  // One task at a time: an older page that is written after a rename would restore the old name.
  const inRecentsTurn = oneAtATime()
  const takeTurn = async <Result>(work: (user: HomeUser) => Promise<Result>): Promise<Result> => {
    const user = home.requireUser()
    return inRecentsTurn(async () => {
      refuseEnded(user)
      return work(user)
    })
  }

  const tellWindows = (): void => sendToAllWindows('nativeAgent', 'onRecentsUpdated', undefined)

  const saveName = async (id: string, name: string): Promise<void> =>
    void checkAgentEnvelope(await requests.postRecord('/api/project/update', { id, name }))

  /**
   * Restores names that the server does not know because the application has ended, or lost its connection, before it
   * could send them.
   */
  const restoreNames = async (
    store: AgentRecentsStore,
    { agentItems, untitledIds }: Pick<RecentsPage, 'agentItems' | 'untitledIds'>,
  ): Promise<RecentsPage['agentItems']> => {
    if (untitledIds.size === 0) return agentItems
    const { items: cached } = await store.getAgentRecents(0, RECENTS_RENDER_LIMIT)
    const names = new Map(cached.map(({ id, name }) => [id, name]))
    const restored = agentItems.flatMap(({ id }) => {
      const name = untitledIds.has(id) && names.get(id)
      return name && name !== UNTITLED ? [{ id, name }] : []
    })
    for (const { id, name } of restored)
      await saveName(id, name).catch((error: unknown) => {
        log.warn('recent not named again', { id, err: error })
      })
    return agentItems.map(item => ({ ...item, ...restored.find(({ id }) => id === item.id) }))
  }

  const keepPage = async (user: HomeUser, page: RecentsPage): Promise<void> => {
    refuseEnded(user)
    const store = agentRecentsStore(user.id)
    if (!store) throw new Error('The list of conversations is not open')
    const items = await restoreNames(store, page)
    refuseEnded(user)
    await store.upsertAgentRecents(items, clock.now())
    await store.deleteAgentRecents(page.deletedAgentIds)
    refuseEnded(user)
    for (const id of page.deletedAgentIds) deletedIds.add(id)
  }

  /** Returns false when the pinned conversations were read as far as all others. */
  const readPinnedPage = (): Promise<boolean> =>
    takeTurn(async user => {
      const isBehind = pinnedFrontier.unpinned < frontier.serverOffset || !frontier.serverHasMore
      if (!isBehind || !pinnedFrontier.hasMore) return false
      const page = await readRecentsPage(requests, { offset: pinnedFrontier.offset, skipsPinned: false })
      await keepPage(user, { ...page, agentItems: page.pinnedItems })
      pinnedFrontier = advancePast(pinnedFrontier, page)
      if (page.pinnedItems.length > 0) tellWindows()
      return true
    })

  /** Reads the pinned conversations, which older pages do not contain. After a failure the next sync continues. */
  const readPinned = async (): Promise<void> => {
    try {
      let goesOn = true
      while (goesOn) goesOn = await readPinnedPage()
    } catch (error) {
      log.info('older pinned recents not read', { err: error })
    }
  }

  const sync = async (work: (user: HomeUser) => Promise<RecentsSyncResult>): Promise<RecentsSyncResult> => {
    const result = await takeTurn(work)
    void readPinned()
    return result
  }

  /** Only logs a failure, because nobody waits for the change. */
  const noteLocally = async (note: (store: AgentRecentsStore) => Promise<void>): Promise<void> => {
    try {
      const user = home.user()
      const store = user && agentRecentsStore(user.id)
      if (!store) return
      await note(store)
      tellWindows()
    } catch (error) {
      log.warn('recents note failed', { err: error })
    }
  }

  return {
    async listCachedRecents(
      offset: number,
      limit: number,
      excludedIds: readonly string[] = [],
    ): Promise<AgentRecentsPage> {
      try {
        const user = home.user()
        const page = await (user && agentRecentsStore(user.id)?.getAgentRecents(offset, limit, excludedIds))
        return page ? { ...page, deletedIds: [...deletedIds] } : NOTHING_CACHED
      } catch (error) {
        log.warn('recents cache read failed', { err: error })
        return NOTHING_CACHED
      }
    },

    syncRecentsHead: () =>
      sync(async user => {
        const page = await readRecentsPage(requests, { offset: 0, skipsPinned: false })
        // The user has cleared the data on this device, including the older pages.
        if ((await agentRecentsStore(user.id)?.getAgentRecents(0, 1))?.total === 0) startOver()
        await keepPage(user, page)
        const { rawUnpinnedCount: unpinned, rawCount, agentItems } = page
        // Pinned conversations count towards the length of the page.
        const isFull = Math.max(unpinned, rawCount) >= RECENTS_PAGE_SIZE
        if (frontier.serverOffset <= unpinned)
          frontier = { serverOffset: unpinned, serverHasMore: isFull && unpinned < RECENTS_SERVER_CAP }
        if (pinnedFrontier.offset === 0) pinnedFrontier = advancePast(pinnedFrontier, page)
        tellWindows()
        const { serverHasMore } = frontier
        const fetched = agentItems.length
        log.info('recents head synced', { fetched, unpinned, serverHasMore: Number(serverHasMore) })
        return { serverHasMore, fetched }
      }),

    syncRecentsMore: () =>
      sync(async user => {
        if (!frontier.serverHasMore) return { serverHasMore: false, fetched: 0 }
        const page = await readRecentsPage(requests, { offset: frontier.serverOffset, skipsPinned: true })
        await keepPage(user, page)
        const { rawUnpinnedCount: unpinned, agentItems } = page
        const serverOffset = frontier.serverOffset + unpinned
        const serverHasMore = unpinned >= RECENTS_PAGE_SIZE && serverOffset < RECENTS_SERVER_CAP
        frontier = { serverOffset, serverHasMore }
        tellWindows()
        const fetched = agentItems.length
        log.info('recents backfilled', {
          fetched,
          offset: serverOffset,
          serverHasMore: Number(serverHasMore),
        })
        return { serverHasMore, fetched }
      }),

    /** Renames a conversation. The server no longer changes its title by itself. */
    async renameRecent(id: string, givenName: string): Promise<void> {
      const name = givenName.trim()
      if (!id || !name) return
      await takeTurn(async user => {
        await saveName(id, name)
        await agentRecentsStore(user.id)?.renameAgentRecent(id, name)
        tellWindows()
        log.info('recent renamed', { id })
      })
    },

    /** Deletes a conversation permanently. */
    async deleteRecent(id: string): Promise<void> {
      if (!id) return
      await takeTurn(async user => {
        const query = { project_id: id }
        const { body: answer, isRepeated } = await requests.getWithRepetition('/api/project/delete', query)
        const status = finiteNumber(answer.status) ?? 0
        const isDeletedBefore = isRepeated && status === NO_SUCH_PROJECT
        if (status !== 0 && !isDeletedBefore) {
          log.warn('recent delete rejected', { id, status })
          throw new Error(filledText(answer.message) ?? `project delete failed status:${status}`)
        }
        await agentRecentsStore(user.id)?.deleteAgentRecents([id])
        deletedIds.add(id)
        tellWindows()
        log.info('recent deleted', { id })
      })
    },

    /** Lists a new conversation before the server's list is read again. */
    addRecent(id: string, name: string): Promise<void> {
      const now = clock.now()
      const recent = { id, name, updateTime: new Date(now).toISOString() }
      return noteLocally(store => store.upsertAgentRecents([recent], now))
    },

    /** Marks a conversation as unread until the user opens it. */
    markRecentEnded: (id: string, atMs: number): Promise<void> =>
      noteLocally(store => store.stampAgentRecentEnded(id, atMs)),

    async markRecentViewed(id: string): Promise<void> {
      await agentRecentsStore(home.requireUser().id)?.stampAgentRecentViewed(id, clock.now())
    },
  }
}

const refuseEnded = ({ over }: HomeUser): void => {
  if (over.aborted) throw new Error('session_ended')
}

const advancePast = (
  { offset, unpinned }: PinnedFrontier,
  { rawCount, rawUnpinnedCount }: RecentsPage,
): PinnedFrontier => {
  const nextOffset = offset + rawCount
  return {
    offset: nextOffset,
    unpinned: unpinned + rawUnpinnedCount,
    hasMore: rawCount >= RECENTS_PAGE_SIZE && nextOffset < PINNED_DEPTH,
  }
}
