// Reads the text of one turn, as the main process pushes it.

import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import type { AiDraftWriteStart } from '#shared/types/ai-write.ts'

/**
 * A stream of the text. It fails with the server's words, or when `signal` aborts. The request ends when its reader
 * stops.
 */
export const readTurn = (request: AiDraftWriteStart, signal: AbortSignal): ReadableStream<string> => {
  const { reqId } = request
  let release = () => {}
  const cancel = (): void => {
    release()
    void callMain(main => main.aiDraftWrite?.cancel({ reqId }))
  }
  return new ReadableStream({
    async start(controller) {
      const abort = (): void => {
        cancel()
        controller.error(new Error('aborted'))
      }
      // Listens before the start, since the first pieces can come ahead of its answer.
      const unsubscribe = listenToMain(main =>
        main.aiDraftWrite?.onEvent(event => {
          if (event.reqId !== reqId) return
          if (event.type === 'chunk') controller.enqueue(event.data)
          if (event.type !== 'done' && event.type !== 'error') return
          release()
          if (event.type === 'done') controller.close()
          else controller.error(new Error(event.message))
        }),
      )
      release = () => {
        unsubscribe()
        signal.removeEventListener('abort', abort)
      }
      signal.addEventListener('abort', abort)
      const started = await callMain(main => main.aiDraftWrite?.start(request))
      if (started.success) return
      release()
      throw new Error(started.error.message || 'Failed to start AI write')
    },
    cancel,
  })
}
