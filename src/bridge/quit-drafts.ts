import type { PageRequests } from '#shared/bridge/page-messages.ts'

type Flush = () => unknown
type FlushRequest = PageRequests['appQuitDraftFlushRequest']

/** Stores what is being typed when the application is about to end, and says when all of it has been tried. */
export const createQuitDrafts = (done: (requestId: string, losesWords: boolean) => void) => {
  const flushes = new Set<Flush>()
  const lastFlushes = new Set<Flush>()
  return {
    register(flush: Flush, order?: 'last') {
      const registered = order === 'last' ? lastFlushes : flushes
      registered.add(flush)
      return () => void registered.delete(flush)
    },
    async flush(request: Partial<FlushRequest> | undefined): Promise<void> {
      const requestId: unknown = request?.requestId
      if (typeof requestId !== 'string') return
      const answers = await runAll(flushes)
      const losesWords = answers.some(answer => answer.status === 'fulfilled' && answer.value === false)
      if (request?.isCertain || !losesWords) await runAll(lastFlushes)
      done(requestId, losesWords)
    },
  }
}

const runAll = (flushes: ReadonlySet<Flush>) => Promise.allSettled([...flushes].map(async flush => flush()))
