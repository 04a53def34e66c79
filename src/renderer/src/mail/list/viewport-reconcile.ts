// After scrolling, has the main process compare the messages in view with those on the server.

import { useEventListener, useTimeoutFn } from '@vueuse/core'
import { type MaybeRefOrGetter, toValue, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain, IPC_UNAVAILABLE } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { isGroupFolderId, isVirtualFolderId } from '#shared/mail/folder-ids.ts'
import { resolveActiveFolderId } from '#shared/mail/folder-tree.ts'
import type { ListModel } from './list-model.ts'
import type { ThreadRow } from './list-types.ts'

const SCROLL_SETTLE_MS = 500
/** Rows beyond each edge of the view that are compared too. */
const BUFFER_ROWS = 10
/**
 * Added to the end of a range, which the comparison excludes, so that the newest row is included. It is a whole
 * second because some servers know no smaller unit.
 */
const RANGE_END_MARGIN_MS = 1000

type ReconciledList = Readonly<{
  container: MaybeRefOrGetter<HTMLElement | null>
  threadRows: MaybeRefOrGetter<readonly ThreadRow[]>
  accountId: MaybeRefOrGetter<string | null>
  folderId: MaybeRefOrGetter<string | null>
}>

type DateRange = Readonly<{ fromMs: number; toMs: number; visibleCount: number }>

const log = getLogger('MailList')

/** Reconciles after scrolling, and when a folder's first rows or a refresh have been drawn. */
export const useListReconcile = (list: ListModel, container: ReconciledList['container']): void => {
  const { props, store, threadRows } = list
  const { maybeReconcile, resetDedup } = useViewportReconcile({
    container,
    threadRows,
    accountId: () => store.activeAccountId,
    folderId: () => {
      const folderId = resolveActiveFolderId(store.activeAccount, props.folderKey, props.folderId)
      return isVirtualFolderId(folderId) || isGroupFolderId(folderId, store.activeAccountId) ? null : folderId
    },
  })

  // Waits a moment, so that walking through the folders sends no requests.
  const firstRowsTimer = useTimeoutFn(() => void maybeReconcile(), SCROLL_SETTLE_MS, { immediate: false })
  watch(
    () => threadRows.value.length > 0,
    hasRows => (hasRows ? firstRowsTimer.start() : firstRowsTimer.stop()),
  )

  let keysBeforeRefresh: ReadonlySet<string> = new Set()
  watch(
    () => store.listRefreshing,
    isRefreshing => {
      const keys = new Set(threadRows.value.map(row => row.key))
      if (isRefreshing) keysBeforeRefresh = keys
      else void maybeReconcile(keys.difference(keysBeforeRefresh).size)
    },
    { flush: 'post' },
  )
  watch(list.viewKey, resetDedup)

  // Without the servers nothing was compared, and no error says so.
  whenServersAnswerAgain(() => {
    resetDedup()
    firstRowsTimer.start()
  })
}

export const useViewportReconcile = (list: ReconciledList) => {
  let lastRange: DateRange | null = null

  const resetDedup = (): void => {
    lastRange = null
  }

  /**
   * Compares the rows in view. Returns whether it has done so. Conversations that have just arrived need no
   * comparison, so a view of only new ones is skipped.
   */
  const maybeReconcile = async (newThreadCount?: number): Promise<boolean> => {
    const accountId = toValue(list.accountId)
    const folderId = toValue(list.folderId)
    if (!accountId || !folderId) return false
    const range = readRange(toValue(list.container), toValue(list.threadRows))
    if (!range || (newThreadCount ?? 0) >= range.visibleCount) return false
    if (lastRange && range.fromMs >= lastRange.fromMs && range.toMs <= lastRange.toMs) return false

    lastRange = range
    const fromDate = new Date(range.fromMs).toISOString()
    const toDate = new Date(range.toMs + RANGE_END_MARGIN_MS).toISOString()
    const result = await callMain(main =>
      main.mail?.reconcileViewport({ accountId, folderId, fromDate, toDate }),
    )
    if (!result.success && result.error.code !== IPC_UNAVAILABLE) {
      resetDedup()
      log.warn('reconcile failed', result.error.message)
    }
    return result.success
  }

  const settleTimer = useTimeoutFn(() => void maybeReconcile(), SCROLL_SETTLE_MS, { immediate: false })
  useEventListener(list.container, 'scroll', () => settleTimer.start(), { passive: true })
  watch([() => toValue(list.accountId), () => toValue(list.folderId)], resetDedup)

  return { maybeReconcile, resetDedup }
}

const readRange = (container: HTMLElement | null, rows: readonly ThreadRow[]): DateRange | null => {
  if (!container?.clientHeight) return null
  const keys = readVisibleKeys(container)
  const first = rows.findIndex(row => keys.has(row.key))
  if (first < 0) return null
  const last = rows.findLastIndex(row => keys.has(row.key))
  const dates = rows
    .slice(Math.max(0, first - BUFFER_ROWS), last + BUFFER_ROWS + 1)
    .map(row => row.newestDate)
    .filter(date => date > 0)
  return dates.length > 0
    ? { fromMs: Math.min(...dates), toMs: Math.max(...dates), visibleCount: keys.size }
    : null
}

const readVisibleKeys = (container: HTMLElement): ReadonlySet<string | undefined> => {
  const view = container.getBoundingClientRect()
  const lines = [...container.querySelectorAll<HTMLElement>('[data-row-key]')].filter(line => {
    const { top, bottom } = line.getBoundingClientRect()
    return bottom >= view.top && top <= view.bottom
  })
  return new Set(lines.map(line => line.dataset.rowKey))
}
