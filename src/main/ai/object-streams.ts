// Reads an event stream whose frames contain one JSON object each.

import { getLogger } from '#main/foundation/logger.ts'
import { errorNameOf, isRecord } from '#shared/outside-values.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import type { StreamName } from './answer-streams.ts'
import { EventStreamReader } from './event-stream.ts'

const log = getLogger('main')

export async function* readObjects(
  body: AsyncIterable<Uint8Array>,
  name: StreamName,
): AsyncGenerator<WireRecord> {
  const reader = new EventStreamReader()
  for await (const bytes of body) for (const { data } of reader.feed(bytes)) yield* parseObject(data, name)
  yield* parseObject(reader.takeRest().data, name)
}

const parseObject = (data: string, { tag, reqId }: StreamName): readonly WireRecord[] => {
  if (!data.trim()) return []
  try {
    const value: unknown = JSON.parse(data)
    return isRecord(value) ? [value] : []
  } catch (error) {
    // The parser's message is not logged, because it quotes the text, which is somebody's mail.
    log.warn(`[${tag}] Bad SSE JSON`, { reqId, reason: errorNameOf(error) })
    return []
  }
}
