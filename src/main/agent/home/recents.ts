// The conversations of the past. Windows only read the list that the device keeps. It follows the server's, which is
// sorted by the last change, newest first: its head is read again and again, older pages when the user scrolls there.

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

/** How far down the server's list the device has read. Pinned conversations do not count. */
type Frontier = Readonly<{ serverOffset: number; serverHasMore: boolean }>

/** How far down it has read the same list for what is pinned, and how many other conversations it has passed there. */
type PinnedFrontier = Readonly<{ offset: number; unpinned: number; hasMore: boolean }>

const FIRST_FRONTIER: Frontier = { serverOffset: 0, serverHasMore: true }
const FIRST_PINNED_FRONTIER: PinnedFrontier = { offset: 0, unpinned: 0, hasMore: true }
/** Deeper than the list that is shown, because hidden projects lie between. */
const PINNED_DEPTH = 1000
/** The server's status for a conversation that it does not have. */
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
  /** By the user, on any of their devices, since they are signed in here. */
  const deletedIds = new Set<string>()
  events.on('userChanged', () => {
    startOver()
    deletedIds.clear()
  })

  // An older page that is written after a rename would bring the old name back.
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

  /** Where this application has ended, or lost its connection, before the server had the name that it gave. */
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

  /** False when what is pinned is listed as far down as everything else. */
  const readPinnedPage = (): Promise<boolean> =>
    takeTurn(async user => {
      const isBehind = pinnedFrontier.unpinned < frontier.serverOffset || !frontier.serverHasMore
      if (!isBehind || !pinnedFrontier.hasMore) return false
      const page = await readRecentsPage(requests, { offset: pinnedFrontier.offset, skipsPinned: false })
      await keepPage(user, { ...page, agentItems: page.pinnedItems })
      pinnedFrontier = passPage(pinnedFrontier, page)
      if (page.pinnedItems.length > 0) tellWindows()
      return true
    })

  /** Older pages come without what is pinned. It follows here, and after a failure with the next sync. */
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

  /** Nobody waits for it, so a failure is only logged. */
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
        // The user has cleared what this device keeps, and with it the older pages.
        if ((await agentRecentsStore(user.id)?.getAgentRecents(0, 1))?.total === 0) startOver()
        await keepPage(user, page)
        const { rawUnpinnedCount: unpinned, rawCount, agentItems } = page
        // Pinned conversations take places of the page.
        const isFull = Math.max(unpinned, rawCount) >= RECENTS_PAGE_SIZE
        if (frontier.serverOffset <= unpinned)
          frontier = { serverOffset: unpinned, serverHasMore: isFull && unpinned < RECENTS_SERVER_CAP }
        if (pinnedFrontier.offset === 0) pinnedFrontier = passPage(pinnedFrontier, page)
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

    /** The server gives the conversation no title of its own any more. */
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

    /** For good. */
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

    /** Unread from now on, until the user looks at it. */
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

const passPage = (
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
