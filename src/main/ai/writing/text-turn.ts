// A text of the assistant on its way to the window, which makes sense of it.

import { getLogger } from '#main/foundation/logger.ts'
import type { AiDraftWriteEvent } from '#shared/types/ai-write.ts'
import type { StreamListener } from '../answer-streams.ts'

const log = getLogger('main')

/** Hands on what there is at once. Only a letter whose bytes are cut apart waits for its rest. */
export async function* readText(body: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  for await (const bytes of body) yield decoder.decode(bytes, { stream: true })
  yield decoder.decode()
}

export const createTextTurn = (
  reqId: string,
  push: (event: AiDraftWriteEvent) => void,
): StreamListener<string> => {
  let pieces = 0
  let length = 0
  return {
    take(data) {
      if (data === '') return
      pieces += 1
      length += data.length
      push({ reqId, type: 'chunk', data })
    },
    end() {
      push({ reqId, type: 'done' })
      log.info(`[AiDraftWrite] Done reqId:${reqId} length:${length} chunks:${pieces}`)
    },
    fail: message => push({ reqId, type: 'error', message }),
  }
}
