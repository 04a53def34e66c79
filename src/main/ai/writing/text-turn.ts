// Passes a text by the assistant on to the window, which interprets it.

import { isLoggedOutAnswer } from '#main/foundation/http/logged-out.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { parseRecord } from '#shared/outside-values.ts'
import type { AiDraftWriteEvent } from '#shared/types/ai-write.ts'
import type { StreamListener } from '../answer-streams.ts'

const log = getLogger('main')

const PAGE_START = /^\s*<(?:!doctype|html)\b/i

/**
 * Yields each piece at once. Only a character whose bytes are incomplete has to wait. Throws for a gateway's page and
 * for the answer to an ended session: both can come with status 200, and would be inserted into the message.
 */
export async function* readText(body: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let text = ''
  for await (const bytes of body) {
    const piece = decoder.decode(bytes, { stream: true })
    text += piece
    if (PAGE_START.test(text)) throw new Error('The server has answered a page')
    yield piece
  }
  yield decoder.decode()
  if (isLoggedOutAnswer(parseRecord(text))) throw new Error('The session has ended')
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
      log.info('[AiDraftWrite] Done', { reqId, length, chunks: pieces })
    },
    fail: message => push({ reqId, type: 'error', message }),
  }
}
