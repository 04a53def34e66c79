import type { PageRequests, QuitLoss } from '#shared/bridge/page-messages.ts'

type Flush = () => unknown
type FlushRequest = PageRequests['appQuitDraftFlushRequest']

/**
 * How long a quit waits for the drafts to be stored. Every flush that can tell of lost mail has done so by then, and
 * the main process waits a little longer.
 */
const LOSS_KNOWN_MS = 2_500

/** Stores what is being typed when the application is about to end, and reports when every flush has been tried. */
export const createQuitDrafts = (done: (requestId: string, loss: QuitLoss | null) => void) => {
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
      let loss = null as QuitLoss | null
      const run = async (flush: Flush): Promise<void> => {
        const answer = await flush()
        if (answer === 'draft') loss = answer
        else if (answer === 'send') loss ??= answer
      }
      const storing = Promise.allSettled([...flushes].map(run))
      // Some flushes may hang until the window is gone, such as one that waits for the server.
      if (!request?.isCertain) await waitForDrafts(storing)
      if (request?.isCertain || !loss) {
        await Promise.allSettled([...lastFlushes].map(run))
        await storing
      }
      done(requestId, loss)
    },
  }
}

const waitForDrafts = async (storing: Promise<unknown>): Promise<void> => {
  const limit = Promise.withResolvers<void>()
  const timer = setTimeout(limit.resolve, LOSS_KNOWN_MS)
  await Promise.race([storing, limit.promise])
  clearTimeout(timer)
}
