import type { PageRequests } from '#shared/bridge/page-messages.ts'

type Flush = () => unknown
type FlushRequest = PageRequests['appQuitDraftFlushRequest']

/** Stores what is being typed when the application is about to end, and says when all of it has been tried. */
export const createQuitDrafts = (done: (requestId: string, losesWords: boolean) => void) => {
  const flushes = new Set<Flush>()
  return {
    register(flush: Flush) {
      flushes.add(flush)
      return () => void flushes.delete(flush)
    },
    async flush(request: Partial<FlushRequest> | undefined): Promise<void> {
      const requestId: unknown = request?.requestId
      if (typeof requestId !== 'string') return
      const answers = await Promise.allSettled([...flushes].map(async flush => flush()))
      done(
        requestId,
        answers.some(answer => answer.status === 'fulfilled' && answer.value === false),
      )
    },
  }
}
