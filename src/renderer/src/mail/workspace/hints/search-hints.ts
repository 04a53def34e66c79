// Finds the best matches in a list that is filtered by a search term, and counts the matches in other folders. This
// takes two reads, and the list may change in between.

import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { messageOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { useSearchStore } from '../../search/search-store.ts'
import type { createOpenEmail } from '../open-email.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import { createCoalescedRunner } from './coalesced-runner.ts'
import { createRemovedIdLedger, isPureRemoval, type RemovedIdLedger } from './removed-ids.ts'
import { pickTopSearchResults } from './top-results.ts'

type ListSearchHints = Readonly<{
  /** The `listKey` of the list that the hints belong to. */
  key: string
  /** The number of matches in other folders. */
  outsideCount: number
  /** True when there may be more. */
  outsideCapped: boolean
  top: readonly EmailRow[]
}>

type HitsInView = Readonly<{ ids: ReadonlySet<string>; isComplete: boolean }>

/** The page size of the two reads. */
export const LIST_SEARCH_HINTS_LIMIT = 100
const REMOVED_RETENTION_MS = 60_000
const REFRESH_DELAY_MS = 250
const LONGEST_REFRESH_MS = 10_000

type Context = WorkspaceContext<typeof createOpenEmail>

export const createSearchHints = ({ store, mail, log, actions }: Context) => {
  const search = useSearchStore()
  const hints = shallowRef<ListSearchHints | null>(null)
  const ledger = createRemovedIdLedger(REMOVED_RETENTION_MS)
  let refreshToken = 0
  let idsSequence = 0

  const _readListSearchHitsInView = async (searchTerm: string) => {
    const target = store.activeViewListTarget()
    if (!target) return null
    const request = { ...store.readListFilters(), searchTerm, limit: LIST_SEARCH_HINTS_LIMIT }
    const { emails, hasMore } =
      target.kind === 'aggregate'
        ? await mail.listFromCacheAggregate({ ...request, folderKey: target.folderKey })
        : await mail.listFromCache({ ...request, accountId: target.accountId, folderId: target.folderId })
    // Read `store.emails` only now: mail that has come into the list meanwhile does not count as elsewhere.
    const ids = new Set([...emails, ...store.emails].map(({ id }) => id))
    return { emails, hits: { ids, isComplete: hasMore === false } }
  }

  const _refreshListSearchHints = async (): Promise<void> => {
    const token = ++refreshToken
    const mark = ledger.mark()
    const idsBefore = idsSequence
    const key = store.listKey
    const term = store.listSearchTerm.trim()
    if (!term || isWithoutSearch(store) || !store.activeViewListTarget()) {
      hints.value = null
      return
    }

    let computedHints: ListSearchHints = { key, outsideCount: 0, outsideCapped: false, top: [] }
    try {
      const everywhere = await mail.search({ query: term, limit: LIST_SEARCH_HINTS_LIMIT }).catch(() => null)
      const inView = await _readListSearchHitsInView(term)
      if (inView) {
        const { count, capped } = countSearchHitsOutsideView(everywhere, inView.hits, LIST_SEARCH_HINTS_LIMIT)
        const top = pickTopSearchResults(term, inView.emails)
        computedHints = { key, outsideCount: count, outsideCapped: capped, top }
      }
    } catch (error) {
      log.warn(`[MailWorkspace] search hints failed reason:${messageOf(error)}`)
    }
    if (token !== refreshToken || key !== store.listKey) return
    hints.value = settleListSearchHints(computedHints, hints.value, mark, idsSequence !== idsBefore, ledger)
  }

  const runner = createCoalescedRunner(_refreshListSearchHints, {
    delayMs: REFRESH_DELAY_MS,
    maxRunMs: LONGEST_REFRESH_MS,
  })
  onScopeDispose(() => {
    refreshToken++
    runner.dispose()
    ledger.clear()
  })

  watch(
    () => store.listKey,
    () => {
      hints.value = null
      runner.runNow()
    },
  )

  // When the list's window moves down, its first rows disappear without having been removed.
  const readFilters = () => `${store.listKey} ${store.windowHeadGap}`
  let previousFilters = readFilters()
  watch([() => store.emails, () => store.listReloadCount], ([emails], [emailsBefore]) => {
    const filters = readFilters()
    const haveFiltersChanged = filters !== previousFilters
    previousFilters = filters
    const [before, after] = [emailsBefore, emails].map(rows => rows.map(({ id }) => id)) as [
      string[],
      string[],
    ]
    if (!store.listSearchTerm.trim() || isNextPage(before, after, ledger)) return

    if (`${before}` !== `${after}`) idsSequence++
    ledger.forget(after)
    if (!haveFiltersChanged && isPureRemoval(before, after)) {
      const removed = new Set(before).difference(new Set(after))
      ledger.add([...removed])
      if (hints.value?.top.some(({ id }) => removed.has(id)))
        hints.value = { ...hints.value, top: hints.value.top.filter(({ id }) => !removed.has(id)) }
    }
    runner.schedule()
  })

  return {
    searchHints: computed(() => {
      if (!hints.value) return null
      // Prefer the rows of the list: only they are updated when a message is read or starred.
      const listed = new Map(store.emails.map(email => [email.id, email]))
      return { ...hints.value, top: hints.value.top.map(email => listed.get(email.id) ?? email) }
    }),

    /** Refreshes the hints after a change of mail that the list may not have loaded. */
    refreshSearchHints: runner.schedule,

    onSearchTopOpen: (email: EmailRow): Promise<void> => actions.selectEmail(email, { source: 'row_click' }),

    /** Shows the matches of all mail. */
    onSearchAllMail(): void {
      search.setActiveContact(null)
      search.setQuery(store.listSearchTerm.trim())
      search.clearInstant()
      search.openOverlay()
    },
  }
}

/** Whether the list has only grown by older rows at its end, and not by rows that an undo has restored. */
const isNextPage = (before: readonly string[], after: readonly string[], ledger: RemovedIdLedger): boolean =>
  before.length > 0 &&
  after.length > before.length &&
  before.every((id, index) => id === after[index]) &&
  !after.some(id => ledger.removedSince(id, 0))

/** The lists of scheduled and snoozed mail cannot be searched. */
const isWithoutSearch = ({ isScheduledView, isSnoozedView }: Context['store']): boolean =>
  isScheduledView || isSnoozedView

/** Counts the matches outside the view. 0 when that is not known exactly: no number is better than a wrong one. */
export const countSearchHitsOutsideView = (
  everywhere: readonly EmailRow[] | null,
  inView: HitsInView | null,
  limit: number,
): Readonly<{ count: number; capped: boolean }> =>
  everywhere && inView?.isComplete
    ? {
        count: everywhere.filter(({ id }) => !inView.ids.has(id)).length,
        capped: everywhere.length >= limit,
      }
    : { count: 0, capped: false }

/** Selects what is still valid in an answer when the list has changed since the request. */
export const settleListSearchHints = (
  found: ListSearchHints,
  previous: ListSearchHints | null,
  mark: number,
  haveIdsChanged: boolean,
  ledger: Pick<RemovedIdLedger, 'removedSince'>,
): ListSearchHints => {
  const top = found.top.filter(({ id }) => !ledger.removedSince(id, mark))
  if (!haveIdsChanged) return { ...found, top }
  const { outsideCount, outsideCapped } =
    previous?.key === found.key ? previous : { outsideCount: 0, outsideCapped: false }
  return { key: found.key, outsideCount, outsideCapped, top }
}
