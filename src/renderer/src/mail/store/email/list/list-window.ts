// Moves the list's rows, a window that slides over the cached list, so that a folder of any size costs the same
// memory.

import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { cursorOf } from '#shared/mail/list-cursor.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { EmailRow, ListWindowResult, WindowCursor } from '#shared/types/email.ts'
import type { ListWindowRequest, ThreadMetadataById } from '#shared/types/mail-lists.ts'
import type { EmailContext } from '../context.ts'
import type { EmailState } from '../state.ts'
import { fenceList, LIST_PAGE_SIZE, readListFilters, readListView } from './view-selector.ts'
import { createWindowLane } from './window-lane.ts'

type Span = Pick<
  ListWindowRequest,
  'op' | 'upper' | 'lower' | 'targetIndex' | 'anchor' | 'limit' | 'keepsPlace'
>
type Metadata = EmailState['threadsMetadata']
type JumpTarget = Readonly<{ targetIndex: number } | { anchor: WindowCursor }>

export const WINDOW_RETAIN = 500
/** Extra rows that a reload reads: room for the mail that has arrived since the last read, also after a night. */
const WINDOW_RELOAD_SLACK = 450
const WINDOW_UP_PAGE = 100

const NEWEST_ROWS: Span = { op: 'reload', limit: WINDOW_UP_PAGE }

export const listWindow = (store: EmailContext) => {
  const lane = createWindowLane(
    () => reload(store),
    isBusy => {
      store.state.windowLaneBusy = isBusy
    },
  )
  store.user.onSignOut(lane.reset)

  return {
    reloadListFromCache: lane.addReload,
    loadWindowUp: () => lane.add(() => prependNewerRows(store)),
    /** Appends one page from the cache. */
    loadWindowDown: () => lane.add(() => appendOlderRows(store)),
    jumpToWindowIndex: (targetIndex: number) => lane.addMove(() => jump(store, { targetIndex })),
    jumpToWindowCursor: ({ ts, id }: WindowCursor) => lane.addMove(() => jump(store, { anchor: { ts, id } })),
    jumpToWindowTop: () => lane.addMove(() => moveToTop(store)),
    resetWindowLane: lane.reset,
  }
}

const reload = async (store: EmailContext): Promise<void> => {
  const { state, internal, log } = store
  const hadGap = internal.listHasGap
  const lengthBefore = state.emails.length
  // Without an upper bound new mail flows in at the top.
  const upper = state.windowHeadGap > 0 ? cursorOf(state.emails[0]) : null
  const lower = cursorOf(state.emails.at(-1))
  const limit = Math.min(WINDOW_RETAIN, lengthBefore) + WINDOW_RELOAD_SLACK + countStickyIds(state)
  const show = (result: ListWindowResult, headGap: number): void => {
    replaceWindow(store, result, headGap)
    state.listReloadCount++
    const rows = state.emails.length
    if (rows !== lengthBefore)
      log.info(`[EmailStore] list_reload rows:${rows} len_before:${lengthBefore} limit:${limit}`)
  }

  const keepsPlace = state.windowPlaceId !== null
  let mayPushOutView = keepsPlace
  const readRows = (from: WindowCursor | null) =>
    readWindow(store, { op: 'reload', upper: from, lower, limit, keepsPlace }, result => {
      if (result.emails.length === 0) return 'empty'
      if (result.truncated && mayPushOutView) return 'crowded'
      show(result, from ? result.geometry.aboveTop : 0)
      return 'shown'
    })

  let outcome = lengthBefore === 0 ? 'empty' : await readRows(upper)
  if (outcome === 'crowded') {
    mayPushOutView = false
    const place = state.emails.findIndex(({ id }) => id === state.windowPlaceId)
    outcome = await readRows(cursorOf(state.emails[Math.max(0, place - WINDOW_RETAIN)]))
  }
  if (outcome === 'empty') await readWindow(store, NEWEST_ROWS, result => show(result, 0))
  if (internal.listHasGap && !hadGap) void store.gapFound.trigger()
}

const prependNewerRows = async (store: EmailContext): Promise<void> => {
  const { state } = store
  const lower = cursorOf(state.emails[0])
  if (state.windowHeadGap === 0 || !lower) return
  await readWindow(store, { op: 'up', lower, limit: WINDOW_UP_PAGE }, result => {
    const { emails, threads, truncated, geometry } = result
    const fresh = selectFreshRows(state, emails)
    if (fresh.length > 0) keepFirstRows(state, [...fresh, ...state.emails], addMetadata(state, threads))
    const rowsAbove = geometry.aboveTop + (fresh[0] ? emails.indexOf(fresh[0]) : emails.length)
    state.windowHeadGap = truncated ? rowsAbove : 0
    state.windowTotal = geometry.total
  })
}

const appendOlderRows = async (store: EmailContext): Promise<void> => {
  const { state } = store
  const upper = cursorOf(state.emails.at(-1))
  // One row more, because the answer begins with the last known row.
  await readWindow(store, { op: 'reload', upper, limit: LIST_PAGE_SIZE + 1 }, result => {
    const fresh = selectFreshRows(state, result.emails)
    updateListEnd(state, result)
    if (fresh.length === 0) return
    const rows = [...state.emails, ...fresh]
    const trimmed = Math.max(0, rows.length - WINDOW_RETAIN)
    setRows(state, rows.slice(trimmed), addMetadata(state, result.threads))
    state.windowHeadGap += trimmed
  })
}

/** Moves the window to a place in the list. Returns whether it has moved. */
const jump = async (store: EmailContext, target: JumpTarget): Promise<boolean> => {
  // While rows are missing between the target and the window, the list still reaches to the window's present end.
  const end = store.internal.listHasGap && { lower: cursorOf(store.state.emails.at(-1)), keepsPlace: true }
  const span: Span = { op: 'jump', ...target, ...end, limit: WINDOW_UP_PAGE }
  const hasMoved = await readWindow(store, span, result => {
    const { emails, geometry } = result
    if (emails.length === 0) return false
    store.generations.windowEpoch++
    replaceWindow(store, result, geometry.aboveTop)
    store.log.info(
      `[EmailStore] window_jump rows:${emails.length} above_top:${geometry.aboveTop} total:${geometry.total}`,
      `target:${'anchor' in target ? 'cursor' : target.targetIndex}`,
    )
    return true
  })
  return hasMoved === true
}

const moveToTop = async (store: EmailContext): Promise<boolean> => {
  const hasMoved = await readWindow(store, NEWEST_ROWS, result => {
    store.generations.windowEpoch++
    replaceWindow(store, result, 0)
    store.log.info(`[EmailStore] window_top rows:${result.emails.length} total:${result.geometry.total}`)
    return true
  })
  return hasMoved === true
}

/**
 * Reads rows from the cache and hands them to `apply`. Returns what that returns, or null after a failed or overtaken
 * read. `apply` runs in the same tick as the check, so nothing can come between them.
 */
const readWindow = async <Outcome>(
  store: EmailContext,
  span: Span,
  apply: (result: ListWindowResult) => Outcome,
): Promise<Outcome | null> => {
  const { generations, mail, log } = store
  const view = readListView(store)
  if (!view) return null
  const isSameList = fenceList(store)
  const epoch = generations.windowEpoch
  const { selectedIds } = store.internal
  try {
    const request = { ...view, ...readListFilters(store), ...span, selectedIds: [...selectedIds] }
    const result = await mail.listWindowRead(request)
    if (!isSameList() || generations.windowEpoch !== epoch) return null
    const goneIds = selectedIds.difference(new Set(result.selectedIds))
    return keepSelectedRows(store, goneIds, () => apply(result))
  } catch (error) {
    log.debug(`[EmailStore] window read failed op:${span.op} reason:${messageOf(error)}`)
    return null
  }
}

/** Keeps the selected rows that the window leaves behind: the user selects messages, scrolls on and selects more. */
const keepSelectedRows = <Outcome>(
  { state, internal, findEmailRows }: EmailContext,
  goneIds: ReadonlySet<string>,
  moveWindow: () => Outcome,
): Outcome => {
  const listed = findEmailRows([...internal.selectedIds.difference(goneIds)])
  const outcome = moveWindow()
  const shownIds = new Set(state.emails.map(({ id }) => id))
  const outside = listed.filter(({ id }) => !shownIds.has(id))
  // The replies in Sent came along with their conversation.
  const threadIds = appPreferences.conversationViewEnabled
    ? outside.map(({ threadId }) => threadId ?? '')
    : []
  const members = [...new Set(threadIds)]
    .flatMap(threadId => state.threadMessagesCache.get(threadId) ?? [])
    .filter(({ id }) => goneIds.has(id) && internal.selectedIds.has(id))
  state.selectedRowsOutside = [...outside, ...members]
  return outcome
}

/**
 * Shows the rows that were read. After a read from the top, `headGap` must be 0 and not the counted number: that may
 * include rows that a waiting change hides, and would shut new mail out.
 */
const replaceWindow = (
  { state, internal }: EmailContext,
  result: ListWindowResult,
  headGap: number,
): void => {
  updateListEnd(state, result)
  internal.listHasGap = result.hasGap === true
  const metadata = new Map(Object.entries(result.threads))
  // While the user is somewhere in the list any row may be in view, so surplus rows stay until the user pages on.
  if (state.windowPlaceId) setRows(state, result.emails, metadata)
  else keepFirstRows(state, result.emails, metadata)
  state.windowHeadGap = Math.max(0, headGap)
}

const updateListEnd = (state: EmailState, { geometry, hasMoreBelow, truncated }: ListWindowResult): void => {
  state.windowTotal = geometry.total
  if (hasMoreBelow !== null) state.listHasMore = hasMoreBelow || truncated
}

const addMetadata = ({ threadsMetadata }: EmailState, threads: ThreadMetadataById): Metadata =>
  new Map([...threadsMetadata, ...Object.entries(threads)])

const keepFirstRows = (state: EmailState, rows: readonly EmailRow[], metadata: Metadata): void => {
  setRows(state, rows.slice(0, WINDOW_RETAIN), metadata)
  if (rows.length > WINDOW_RETAIN) state.listHasMore = true
}

/** Replaces the rows. The metadata of a conversation is dropped with its last row. */
const setRows = (state: EmailState, rows: readonly EmailRow[], metadata: Metadata): void => {
  const threadIds = new Set(rows.map(({ threadId }) => threadId))
  state.threadsMetadata = new Map([...metadata].filter(([threadId]) => threadIds.has(threadId)))
  state.emails = rows
}

const selectFreshRows = (state: EmailState, rows: readonly EmailRow[]): readonly EmailRow[] => {
  const shownIds = new Set(state.emails.map(({ id }) => id))
  return rows.filter(({ id }) => id && !shownIds.has(id))
}

const countStickyIds = (state: EmailState): number =>
  state.activeFilter === 'unread' || state.filterFlagged
    ? state.unreadStickyEmailIds.size + state.unreadStickyThreadIds.size
    : 0
