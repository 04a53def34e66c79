// The state of the search panel. Any screen can fill it in and open the panel; `useSearch` runs the searches.

import { defineStore } from 'pinia'
import { computed, toRefs } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { FoundContact } from '#shared/types/contacts.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type {
  SemanticReport,
  SemanticSearchResult,
  SemanticVerdict,
  SweepHit,
  SweepReport,
} from '#shared/types/semantic-search.ts'

/**
 * Both the filter type and the check in `isPlatformFilterId` derive from this list, so an id added
 * here also joins the group of which only one can be active.
 */
export const PLATFORM_FILTER_IDS = ['gmail', 'outlook', 'imap'] as const
type PlatformFilterId = (typeof PLATFORM_FILTER_IDS)[number]
export type SearchFilterId = 'has-attachment' | 'unread' | 'last-7-days' | 'from-me' | PlatformFilterId

export type PinnedContact = Readonly<{ email: string; displayName: string }>

/** A message that the assistant's sweep has found. Its folders are not known. */
type RecallRow = Pick<
  EmailRow,
  | 'id'
  | 'accountId'
  | 'threadId'
  | 'conversationId'
  | 'subject'
  | 'snippet'
  | 'from'
  | 'date'
  | 'unread'
  | 'isStarred'
  | 'isDraft'
  | 'hasAttachments'
  | 'senderPhotoUrl'
>

/**
 * `source` decides which fields exist: a sweep row has only those of `RecallRow`, so code that
 * needs more of an e-mail must check `source` first.
 */
export type SearchResultRow =
  Readonly<{ source: 'instant'; email: EmailRow }> | Readonly<{ source: 'sweep'; email: RecallRow }>

type SearchStatus = 'idle' | 'loading' | 'success' | 'error'

/**
 * Actions replace the whole slot and don't change it in place. That is why `NO_INSTANT` can serve
 * as the shared starting value for each reset.
 */
type InstantSlot = Readonly<{
  results: readonly EmailRow[]
  total: number
  status: SearchStatus
  error: string | null
  hasMore: boolean
  loadingMore: boolean
}>

type ContactsSlot = Readonly<{
  results: readonly FoundContact[]
  status: SearchStatus
  error: string | null
}>

const NO_INSTANT: InstantSlot = {
  results: [],
  total: 0,
  status: 'idle',
  error: null,
  hasMore: false,
  loadingMore: false,
}
const NO_CONTACTS: ContactsSlot = { results: [], status: 'idle', error: null }
const NOT_JUDGED: SemanticReport = {
  applied: false,
  model: null,
  intent: null,
  intentConfidence: null,
  judged: 0,
  dropped: 0,
}

type Input = {
  /** The search text, as typed. */
  query: string
  /** The active filters, in the order in which they were switched on. */
  filters: readonly SearchFilterId[]
  accountIds: readonly string[] | null
  /** If set, only mail with this person is searched. */
  activeContact: PinnedContact | null
}

const createInput = (): Input => ({ query: '', filters: [], accountIds: null, activeContact: null })

/**
 * What one answer of the assistant has brought, apart from its rows. It is reset as a unit, so
 * nothing judged for one search is left over for the next.
 */
type Judgement = {
  semantic: SemanticReport
  /**
   * Where the next page starts. The assistant's order need not be by date, so the last row's date
   * would be no reliable end of the first page.
   */
  semanticNextBeforeDate: string | null
  /**
   * Messages that the assistant has removed. They are remembered so that neither a later page nor
   * the sweep brings them back.
   */
  semanticPrunedIds: ReadonlySet<string>
  sweepMeta: SweepReport | null
  /** True while a sweep is planned or running. */
  sweepRunning: boolean
}

const createJudgement = (): Judgement => ({
  semantic: NOT_JUDGED,
  semanticNextBeforeDate: null,
  semanticPrunedIds: new Set(),
  sweepMeta: null,
  sweepRunning: false,
})

/**
 * Kept apart from the main state, so `toRefs` does not hand it out. Screens see it only through
 * the computed values below.
 */
type Findings = { verdicts: readonly SemanticVerdict[]; sweepHits: readonly SweepHit[] }

const createFindings = (): Findings => ({ verdicts: [], sweepHits: [] })

const createScope = (): Readonly<{ indexedCount: number | null }> => ({ indexedCount: null })

export const useSearchStore = defineStore('search', () => {
  const user = useUserScope()
  const state = user.state(() => ({
    ...createInput(),
    ...createJudgement(),
    instant: NO_INSTANT,
    contacts: NO_CONTACTS,
    scope: createScope(),
    overlayOpen: false,
  }))
  const findings = user.state(createFindings)

  // With search results m0 and m1 and sweep hits m1 and m7, the list is m0, m1, m7: a message in
  // both appears once, as the search's full row.
  const mergedResults = computed((): readonly SearchResultRow[] => {
    const found = idsOf(state.instant.results)
    return [
      ...state.instant.results.map(email => ({ source: 'instant', email }) as const),
      ...findings.sweepHits
        .filter(({ id }) => !found.has(id))
        .map(hit => ({ source: 'sweep', email: toRecallRow(hit) }) as const),
    ]
  })

  // This also sets `sweepRunning` to false, so a new sweep has to be started after the results are
  // stored, not before.
  const forgetJudgement = (): void => {
    Object.assign(state, createJudgement())
    Object.assign(findings, createFindings())
  }
  // Starting from `NO_INSTANT` clears an old error and the wait for a further page. `total` counts
  // the loaded rows, not all matches in the mailbox.
  const showResults = (results: readonly EmailRow[], hasMore: boolean): void => {
    state.instant = { ...NO_INSTANT, results, total: results.length, status: 'success', hasMore }
  }
  const clearInstant = (): void => {
    state.instant = NO_INSTANT
    forgetJudgement()
  }

  return {
    ...toRefs(state),
    /** All results: those of the search, then those that only the sweep has found. */
    mergedResults,
    instantCount: computed(() => mergedResults.value.length),
    hasInstantResults: computed(() => mergedResults.value.length > 0),
    hasContacts: computed(() => state.contacts.results.length > 0),
    sweepIds: computed(() => idsOf(findings.sweepHits)),
    semanticVerdicts: computed(
      () => new Map(findings.verdicts.map(({ emailId, relevance }) => [emailId, relevance])),
    ),
    /** Maps an e-mail to the likelihood, from 0 to 1, that the user is looking for it. */
    semanticScores: computed(
      () =>
        new Map([
          ...findings.verdicts.map(verdict => [verdict.emailId, verdict.keepProbability] as const),
          ...findings.sweepHits.map(hit => [hit.id, hit.keepProbability] as const),
        ]),
    ),

    setQuery(query: string): void {
      state.query = query
    },
    setActiveContact(contact: PinnedContact | null): void {
      state.activeContact = contact
    },
    /** Switches a filter on or off. Only one provider can be chosen at a time. */
    toggleFilter(id: SearchFilterId): void {
      // Drops the id itself and, if it is a provider, any other provider. From unread and gmail,
      // choosing imap leaves unread, and the result is unread, imap.
      const others = state.filters.filter(
        each => each !== id && !(isPlatformFilterId(id) && isPlatformFilterId(each)),
      )
      // Switching off removes just this id. Switching on appends it, which keeps the order of
      // activation.
      state.filters = state.filters.includes(id) ? state.filters.filter(each => each !== id) : [...others, id]
    },

    /** Starts a search. The earlier results stay until the new ones arrive, but get no further page. */
    startInstant(): void {
      // `loadingMore` has to be reset here: a page still under way belongs to the older search,
      // and its answer is dropped without touching the store.
      state.instant = { ...state.instant, status: 'loading', error: null, loadingMore: false }
    },
    setInstantResults(results: readonly EmailRow[], hasMore = false): void {
      showResults(results, hasMore)
      forgetJudgement()
    },
    setInstantSemanticResults(result: SemanticSearchResult): void {
      showResults(result.emails, result.hasMore)
      // Must come before the assignments below, because it would wipe the new judgement too.
      forgetJudgement()
      state.semantic = result.semantic
      state.semanticNextBeforeDate = result.nextBeforeDate
      state.semanticPrunedIds = new Set(result.prunedIds)
      findings.verdicts = result.verdicts
    },
    failInstant(error: string): void {
      // The rows of the last successful search stay visible beside the error.
      state.instant = { ...state.instant, status: 'error', error }
    },
    clearInstant,

    startInstantLoadMore(): void {
      state.instant = { ...state.instant, loadingMore: true }
    },
    /** Adds a page of results. One without new results is the last. */
    appendInstantResults(page: readonly EmailRow[], hasMore: boolean): void {
      // Removed messages count as known, so a page that contains them does not undo the
      // assistant's choice.
      const known = idsOf(state.instant.results).union(state.semanticPrunedIds)
      const fresh = page.filter(({ id }) => !known.has(id))
      const results = [...state.instant.results, ...fresh]
      // A page with only repeats ends the paging even if `hasMore` is true. Otherwise the next
      // request would start at the same date and could bring the same rows forever.
      state.instant = {
        ...state.instant,
        results,
        total: results.length,
        hasMore: hasMore && fresh.length > 0,
        loadingMore: false,
      }
      // A message that the search has now reached itself stops being a sweep hit, so `sweepIds` no
      // longer marks it.
      const freshIds = idsOf(fresh)
      const sweepHits = findings.sweepHits.filter(({ id }) => !freshIds.has(id))
      // Assigns only when something was removed. The filter makes a new array each time, which
      // would needlessly recompute all that depends on the hits.
      if (sweepHits.length < findings.sweepHits.length) findings.sweepHits = sweepHits
    },
    /** Returns the date before which the next page starts after an assistant's search. Null from the second call on. */
    consumeSemanticBeforeDate(): string | null {
      // The date is valid for one page only. After that, the caller goes on from the date of the
      // last row.
      const date = state.semanticNextBeforeDate
      state.semanticNextBeforeDate = null
      return date
    },

    startSweep(): void {
      state.sweepRunning = true
    },
    /** Replaces the sweep's earlier results. */
    setSweepResults(hits: readonly SweepHit[], meta: SweepReport): void {
      // The request already names the shown rows as excluded, but pages may have arrived since
      // then, and removed messages are not in that list. Hence the second check against the
      // present state.
      const known = idsOf(state.instant.results).union(state.semanticPrunedIds)
      findings.sweepHits = hits.filter(({ id }) => !known.has(id))
      state.sweepMeta = meta
    },
    finishSweep(): void {
      state.sweepRunning = false
    },

    startContacts(): void {
      state.contacts = { ...state.contacts, status: 'loading', error: null }
    },
    setContactsResults(results: readonly FoundContact[]): void {
      state.contacts = { results, status: 'success', error: null }
    },
    failContacts(error: string): void {
      state.contacts = { ...state.contacts, status: 'error', error }
    },
    clearContacts(): void {
      state.contacts = NO_CONTACTS
    },

    setScope(indexedCount: number): void {
      state.scope = { indexedCount }
    },
    clearAll(): void {
      // Leaves `overlayOpen` alone, so clearing the panel does not close it. The results and the
      // judgement are reset by `clearInstant`.
      Object.assign(state, createInput(), { contacts: NO_CONTACTS, scope: createScope() })
      clearInstant()
    },
    openOverlay(): void {
      state.overlayOpen = true
    },
    closeOverlay(): void {
      state.overlayOpen = false
    },
  }
})

/**
 * Uses `some` because `includes` on this narrowly typed list would not accept the other filter
 * ids.
 */
export const isPlatformFilterId = (id: SearchFilterId): id is PlatformFilterId =>
  PLATFORM_FILTER_IDS.some(platform => platform === id)

const idsOf = (rows: readonly Readonly<{ id: string }>[]): ReadonlySet<string> =>
  new Set(rows.map(({ id }) => id))

/**
 * Copies the fields one by one, so the hit's scores do not get into the row. The star is always
 * off here, whatever the message has in the mailbox.
 */
const toRecallRow = (hit: SweepHit): RecallRow => ({
  id: hit.id,
  accountId: hit.accountId ?? '',
  threadId: hit.threadId,
  conversationId: hit.conversationId,
  subject: hit.subject,
  snippet: hit.snippet,
  from: hit.from,
  date: hit.date,
  unread: hit.unread,
  isStarred: false,
  isDraft: hit.isDraft,
  hasAttachments: hit.hasAttachments,
  senderPhotoUrl: hit.senderPhotoUrl,
})
