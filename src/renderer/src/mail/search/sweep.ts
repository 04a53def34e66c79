// Runs the assistant's sweep, which looks through the newest mail for messages that the search has missed.

import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import type { UserScope } from '#renderer/core/user-scope.ts'
import { buildFilters, type SearchStore } from './search-request.ts'

/** Waits a moment, because users often go on typing when they see the first results. */
const SEMANTIC_SWEEP_SETTLE_MS = 400

export const useSweep = (store: SearchStore, user: UserScope) => {
  const current = user.state<{ reqId: string | null }>(() => ({ reqId: null }))
  let sequence = 0
  let cancelStart: (() => void) | undefined

  listenToMain(main =>
    main.mail?.onSweepBatch(({ reqId, hits, meta }) => {
      if (current.reqId !== null && reqId === current.reqId) store.setSweepResults(hits, meta)
    }),
  )

  const run = async (query: string, isCurrentSearch: () => boolean): Promise<void> => {
    const reqId = `sweep-${Date.now()}-${++sequence}`
    current.reqId = reqId
    const excludeIds = store.instant.results.map(({ id }) => id)
    const request = { query, filters: buildFilters(store), excludeIds, reqId }
    const answer = await callMain(main => main.mail?.searchSweep(request))
    if (!isCurrentSearch() || current.reqId !== reqId) return
    if (answer.success) store.setSweepResults(answer.data.hits, answer.data.meta)
    current.reqId = null
    store.finishSweep()
  }

  return {
    scheduleSweep(query: string, isCurrentSearch: () => boolean): void {
      cancelStart?.()
      if (!query) return
      store.startSweep()
      cancelStart = user.setTimeout(() => {
        if (isCurrentSearch()) void run(query, isCurrentSearch)
      }, SEMANTIC_SWEEP_SETTLE_MS)
    },
    /** Ends a running sweep: its results belong to an older search. */
    supersedeSweep(): void {
      cancelStart?.()
      current.reqId = null
    },
  }
}
