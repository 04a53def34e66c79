// Runs the searches of the panel: for mail, for contacts, and the assistant's sweep. Late answers are ignored.

import { computed } from 'vue'
import { callMain, IPC_UNAVAILABLE } from '#renderer/core/bridge.ts'
import { perfSpan } from '#renderer/core/perf/span-flush.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { IpcError } from '#shared/types/ipc-result.ts'
import type { MailSearch } from '#shared/types/mail-search.ts'
import { buildFilters, inputKeyOf } from './search-request.ts'
import { type SearchFilterId, type SearchResultRow, useSearchStore } from './search-store.ts'
import { useSweep } from './sweep.ts'

const INSTANT_DEBOUNCE_MS = 150
const SEMANTIC_DEBOUNCE_MS = 350
const CONTACTS_DEBOUNCE_MS = 150
/**
 * Also the measure for further pages: 50 rows mean that there may be more, 49 that the end is
 * reached.
 */
const INSTANT_LIMIT = 50
const CONTACTS_LIMIT = 5

const FUNNEL_USE = { surface: 'search_overlay' } as const

/**
 * Answers true until a later run on the same subject begins. It has to be asked again after each
 * wait, before the store is changed.
 */
type Fence = () => boolean

export const useSearch = () => {
  const store = useSearchStore()
  const user = useUserScope()
  const { scheduleSweep, supersedeSweep } = useSweep(store, user)
  const runs = user.state<{
    /** True while a search is planned or running. */
    instantPending: boolean
    contactsPending: boolean
    /** The input that the shown results belong to. */
    instantKey: string | null
    /**
     * The trimmed text that the listed contacts belong to. While it differs from the present text,
     * a pending contact search counts as unfinished.
     */
    contactsQuery: string | null
  }>(() => ({ instantPending: false, contactsPending: false, instantKey: null, contactsQuery: null }))
  let cancelInstant: (() => void) | undefined
  let cancelContacts: (() => void) | undefined
  /** Tells whether no newer input has come since the latest search. */
  let isCurrentInstant: Fence = () => false
  // Already resolved at the start, so the first search does not wait.
  let runningSearch: Promise<unknown> = Promise.resolve()

  // Pages go through here as well, so a new search also waits for a page that is still loading.
  // The assistant's searches are not recorded.
  const searchMail = (search: MailSearch) => {
    const answer = callMain(main => main.mail?.search(search))
    runningSearch = answer
    return answer
  }

  // Plans a search and makes all earlier ones outdated at once, not only when the delay has
  // passed. An answer that arrives during the delay is therefore dropped.
  const runInstantSearch = (text: string): void => {
    cancelInstant?.()
    supersedeSweep()
    const isCurrent = user.fenceLatest('instant')
    // Kept for `loadMoreInstant`, whose pages belong to this search and become outdated with it.
    isCurrentInstant = isCurrent
    const query = text.trim()
    // An empty text clears the rows even if a pinned contact leads to a new search right after.
    if (!query) store.clearInstant()
    runs.instantPending = query !== '' || store.activeContact !== null
    if (!runs.instantPending) return
    // Without a text there are no earlier results to show meanwhile.
    if (!query) store.startInstant()
    // Read once per run, so the delay and the kind of search agree even if the preference changes
    // before the timer fires.
    const isSemantic = appPreferences.showZaraSemanticSearchEffective
    cancelInstant = user.setTimeout(
      () => void searchInstant(query, isSemantic, isCurrent),
      isSemantic ? SEMANTIC_DEBOUNCE_MS : INSTANT_DEBOUNCE_MS,
    )
  }

  const searchInstant = async (query: string, isSemantic: boolean, isCurrent: Fence): Promise<void> => {
    // Wait for the running search. One for a frequent word is slower than the typing, and they must not pile up.
    if (!isSemantic) await runningSearch
    // Several searches may have waited for the same answer. All but the latest end here, without
    // having sent anything.
    if (!isCurrent()) return
    store.startInstant()
    featureFunnel.start('search', FUNNEL_USE)
    // Taken in the same step as the request, so the key describes the input that was really sent,
    // not what the user types during the wait.
    const key = inputKeyOf(store)
    const request = { query, limit: INSTANT_LIMIT, filters: buildFilters(store) }
    const settle = () => Object.assign(runs, { instantPending: false, instantKey: key })
    // An ended sweep leaves `sweepRunning` as it was. A successful search resets it with the
    // judgement, but a failure has to do it by `finishSweep`.
    const fail = (error: IpcError) => {
      store.failInstant(describeError(error))
      store.finishSweep()
      settle()
      featureFunnel.fail('search', { ...FUNNEL_USE, reason: 'error' })
    }
    const succeed = (count: number) => {
      settle()
      reportResults('instant', count)
      // The number of searchable messages matters only for an empty result. It is not awaited, so
      // the search counts as finished before the number arrives.
      if (count === 0) void refreshScope(isCurrent)
      featureFunnel.ok('search', FUNNEL_USE)
    }

    const span = perfSpan.start('search.instant')
    if (isSemantic) {
      const answer = await callMain(main => main.mail?.searchSemantic(request))
      span.end()
      if (!isCurrent()) return
      if (!answer.success) return fail(answer.error)
      store.setInstantSemanticResults(answer.data)
      succeed(answer.data.emails.length)
      // Comes after the results are stored, for two reasons: storing them sets `sweepRunning` to
      // false, and the sweep excludes the rows that are then in the store.
      scheduleSweep(query, isCurrent)
    } else {
      const answer = await searchMail(request)
      span.end()
      if (!isCurrent()) return
      if (!answer.success) return fail(answer.error)
      store.setInstantResults(answer.data, answer.data.length >= INSTANT_LIMIT)
      succeed(answer.data.length)
    }
  }

  const refreshScope = async (isCurrent: Fence): Promise<void> => {
    const answer = await callMain(main => main.mail?.searchScope())
    // A failure stays silent: the earlier count remains and nothing is tracked.
    if (!isCurrent() || !answer.success) return
    const { indexedCount } = answer.data
    store.setScope(indexedCount)
    track('search_scope_hint_shown', { indexed_count: indexedCount, filter_count: store.filters.length })
  }

  // Looks for contacts while a text is typed and none is pinned. In other cases the list is
  // emptied at once, and the new fence keeps a late answer from filling it again.
  const runContactsSearch = (text: string): void => {
    cancelContacts?.()
    const isCurrent = user.fenceLatest('contacts')
    const query = text.trim()
    runs.contactsPending = query !== '' && !store.activeContact
    if (runs.contactsPending)
      cancelContacts = user.setTimeout(() => void searchContacts(query, isCurrent), CONTACTS_DEBOUNCE_MS)
    else store.clearContacts()
  }

  const searchContacts = async (query: string, isCurrent: Fence): Promise<void> => {
    store.startContacts()
    const request = { prefix: query, limit: CONTACTS_LIMIT, withPhotos: true }
    const answer = await callMain(main => main.mail?.searchContacts(request))
    if (!isCurrent()) return
    if (answer.success) store.setContactsResults(answer.data)
    else store.failContacts(describeError(answer.error))
    // Set after the store, in the same step, so no screen sees the search as finished with the old
    // contacts.
    Object.assign(runs, { contactsPending: false, contactsQuery: query })
  }

  const runSearch = (text: string): void => {
    runInstantSearch(text)
    runContactsSearch(text)
  }

  /** Loads the next page. It may repeat mail of the same time, which the store drops. */
  const loadMoreInstant = async (): Promise<void> => {
    const { status, hasMore, loadingMore, results } = store.instant
    // While a new search is planned, the shown results belong to an older input.
    if (status !== 'success' || !hasMore || loadingMore || runs.instantPending) return
    // The date from the assistant applies to the first further page. Later pages, and those of a
    // plain search, start at the date of the last row.
    const beforeDate = store.consumeSemanticBeforeDate() ?? results.at(-1)?.date
    if (!beforeDate) return
    // Takes over the fence of the search instead of a new one: a page must not make its own search
    // outdated.
    const isCurrent = isCurrentInstant
    store.startInstantLoadMore()
    // Add room for the results that come again: otherwise a page of mail with one time would end the search.
    const limit = INSTANT_LIMIT + results.filter(({ date }) => date === beforeDate).length
    const request = { query: store.query.trim(), limit, beforeDate, filters: buildFilters(store) }
    const answer = await searchMail(request)
    // Leaves `loadingMore` as it is, since the newer run resets it when it starts or clears the
    // results.
    if (!isCurrent()) return
    // An empty last page ends the wait and the paging, while the rows and the successful status
    // stay.
    if (!answer.success) return store.appendInstantResults([], false)
    store.appendInstantResults(answer.data, answer.data.length >= limit)
    // Counts the rows of the answer, including repeats that the store has dropped.
    reportResults('instant_more', answer.data.length)
  }

  const reportResults = (source: 'instant' | 'instant_more', count: number): void =>
    track('search_results_shown', { source, count, filter_count: store.filters.length })

  const isInstantShown = () => store.instant.status === 'success' || store.instant.status === 'error'

  return {
    runInstantSearch,
    runContactsSearch,
    runSearch,
    loadMoreInstant,
    setQuery: store.setQuery,

    clearAll(): void {
      cancelInstant?.()
      cancelContacts?.()
      supersedeSweep()
      // Taking new fences makes answers that are still under way outdated. Cancelling the timers
      // stops only searches that have not begun.
      for (const subject of ['instant', 'contacts']) user.fenceLatest(subject)
      Object.assign(runs, { instantPending: false, contactsPending: false })
      store.clearAll()
    },

    toggleFilter(filter: SearchFilterId): void {
      store.toggleFilter(filter)
      // Read after the change, so `active` tells the new state of the filter.
      track('search_filter_toggled', { filter, active: store.filters.includes(filter) })
      // Without a text or a pinned contact there is nothing to search, and the filter waits for
      // the next input.
      if (store.query.trim() || store.activeContact) runSearch(store.query)
    },

    trackResultClick({ email, source }: SearchResultRow): void {
      track('search_result_clicked', { source, has_thread: Boolean(email.threadId) })
    },

    /** True while the shown results do not belong to the present input. */
    instantPending: computed(
      () => runs.instantPending && !(isInstantShown() && runs.instantKey === inputKeyOf(store)),
    ),
    contactsPending: computed(
      () =>
        runs.contactsPending &&
        store.contacts.status !== 'idle' &&
        (store.contacts.status === 'loading' || runs.contactsQuery !== store.query.trim()),
    ),
    hasScheduledRun: computed(() => runs.instantPending || runs.contactsPending),
  }
}

/**
 * `||` also replaces an empty message, so the panel never gets an error without a text.
 */
const describeError = ({ code, message }: IpcError): string =>
  code === IPC_UNAVAILABLE ? 'No bridge' : message || 'unknown'
