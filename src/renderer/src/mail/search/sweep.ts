// After the assistant has judged what was found, it looks through the newest mail for what the words have missed.

import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import type { UserScope } from '#renderer/core/user-scope.ts'
import { buildFilters, type SearchStore } from './search-request.ts'

/** Users often type on when they see the first answer. */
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
    /** Whatever it still finds belongs to an older search. */
    supersedeSweep(): void {
      cancelStart?.()
      current.reqId = null
    },
  }
}
