// Turns the server's stream for one proposal into events for the window.

import { getLogger } from '#main/foundation/logger.ts'
import { recordOf } from '#shared/outside-values.ts'
import { stringsIn, type WireRecord, wireList, wireText } from '#shared/read-fields.ts'
import type { AiDraftWriteEvent, DraftOperation } from '#shared/types/ai-write.ts'
import type { StreamListener } from '../answer-streams.ts'
import { EventStreamReader } from '../event-stream.ts'
import { parseMutation } from './parse-mutation.ts'

/** Tells the window to ask for a text instead of a proposal. */
const FALLBACK = 'v1'

/** Only changes of the text are shown while they are being written. */
const PREVIEWED: ReadonlySet<DraftOperation['type']> = new Set([
  'replace_body',
  'replace_selection',
  'insert_at_anchor',
])

/**
 * `data` is the parsed JSON, the raw text if it is not JSON, or null if there was none.
 */
type Frame = Readonly<{ name: string; data: unknown }>
type Push = (event: AiDraftWriteEvent) => void

const log = getLogger('main')

/**
 * Serves a single request, because the reader and both flags belong to one stream. Frames from
 * `read` go to `take`, which pushes at most one event for each. `end` or `fail` then closes the
 * turn.
 */
export class ProposalTurn implements StreamListener<Frame> {
  readonly #reqId: string
  readonly #push: Push
  readonly #reader = new EventStreamReader()
  /**
   * Set by the `done` frame. It lets `end` tell a complete stream from one that merely stopped.
   */
  #isDone = false
  /**
   * Used only for the log. It is also set for a malformed proposal, because it is set before
   * parsing.
   */
  #hasProposal = false

  constructor(reqId: string, push: Push) {
    this.#reqId = reqId
    this.#push = push
  }

  async *read(body: AsyncIterable<Uint8Array>): AsyncGenerator<Frame> {
    // A piece can complete several frames or none, and the reader keeps the unfinished rest for
    // the next piece. Frames without an event name are skipped.
    for await (const bytes of body)
      for (const { event, data } of this.#reader.feed(bytes))
        if (event !== null) yield { name: event, data: decode(data) }
  }

  take(frame: Frame): void {
    const event = this.#eventOf(frame)
    if (event) this.#push(event)
  }

  end(): void {
    // The `done` frame has already been passed on as an event, so a complete stream is only
    // logged. Calling `fail` here would push a second `done`.
    if (this.#isDone) {
      log.info('[AiDraftWrite] v2 done', { reqId: this.#reqId, mutation: this.#hasProposal })
      return
    }
    log.warn('[AiDraftWrite] v2 stream ended early', {
      reqId: this.#reqId,
      pending: this.#reader.pendingLength,
    })
    this.fail('stream_incomplete')
  }

  /**
   * The order matters: `done` closes the turn, so the reason has to come before it.
   */
  fail(message: string): void {
    this.#push({ reqId: this.#reqId, type: 'v2-error', message, fallback: FALLBACK })
    this.#push({ reqId: this.#reqId, type: 'done' })
  }

  #eventOf({ name, data }: Frame): AiDraftWriteEvent | undefined {
    const reqId = this.#reqId
    // Lets each case read fields even if the data is null or a text. An error frame with null data
    // thus gets the default message.
    const fields = recordOf(data)
    switch (name) {
      case 'status': {
        // Spreading `false` adds nothing, so the event has `tools` only if the server sent a list.
        // ['search', 7] becomes ['search'].
        const tools = Array.isArray(fields.tools) && { tools: stringsIn(fields.tools) }
        return { reqId, type: 'v2-status', stage: wireText(fields.stage), ...tools }
      }
      case 'preview':
        return this.#previewOf(data, fields)
      case 'mutation':
        return this.#proposalOf(data)
      case 'rejected':
        return this.#rejectionOf(fields)
      case 'error': {
        const message = wireText(fields.message, 'ai_write_v2_failed')
        log.warn('[AiDraftWrite] v2 error frame', { reqId, message })
        // An error frame does not set `#isDone`. Without a `done` frame after it, `end` reports
        // 'stream_incomplete' as well.
        return { reqId, type: 'v2-error', message, fallback: fallbackOf(fields) }
      }
      case 'done':
        this.#isDone = true
        return { reqId, type: 'done' }
      default:
        log.info('[AiDraftWrite] v2 unknown frame', { reqId, name })
        return undefined
    }
  }

  #previewOf(data: unknown, { reset }: WireRecord): AiDraftWriteEvent | undefined {
    const shown = { reqId: this.#reqId, type: 'v2-preview' } as const
    // Comes before parsing, because a reset carries no proposal and would be refused as malformed.
    if (reset === true) return { ...shown, mutation: null }
    const parsed = parseMutation(data)
    // A preview that is malformed or contains even one other operation, such as `set_subject`, is
    // dropped without an event. The `mutation` frame still delivers such an operation.
    const isShown =
      'mutation' in parsed && parsed.mutation.operations.every(({ type }) => PREVIEWED.has(type))
    return isShown ? { ...shown, mutation: parsed.mutation } : undefined
  }

  #proposalOf(data: unknown): AiDraftWriteEvent {
    const reqId = this.#reqId
    this.#hasProposal = true
    const parsed = parseMutation(data)
    if ('rejection' in parsed) {
      const { rejection } = parsed
      log.warn('[AiDraftWrite] v2 malformed mutation', { reqId, detail: rejection.detail })
      return { reqId, type: 'v2-rejected', rejections: [rejection], fallback: FALLBACK }
    }
    const { mutation } = parsed
    const types = mutation.operations.map(({ type }) => type).join('+')
    log.info('[AiDraftWrite] v2 mutation', { reqId, base: mutation.base_revision, operations: types })
    return { reqId, type: 'v2-mutation', mutation }
  }

  #rejectionOf(fields: WireRecord): AiDraftWriteEvent {
    const reqId = this.#reqId
    // Entries of any form become records first, so a missing code gets the default: `{ detail: 'd'
    // }` is reported as 'malformed_proposal'.
    const rejections = wireList(fields.rejections)
      .map(recordOf)
      .map(({ code, detail }) => ({ code: wireText(code, 'malformed_proposal'), detail: wireText(detail) }))
    const codes = rejections.map(({ code }) => code).join('+')
    log.warn('[AiDraftWrite] v2 rejected', { reqId, codes: codes || '-' })
    return { reqId, type: 'v2-rejected', rejections, fallback: fallbackOf(fields) }
  }
}

/**
 * Only a value that is not a text is replaced: null becomes 'v1', while an empty text stays empty.
 */
const fallbackOf = ({ fallback }: WireRecord): string => wireText(fallback, FALLBACK)

/** Null for a frame without data. A text that is not JSON is returned unchanged. */
const decode = (data: string): unknown => {
  // Without this line `JSON.parse` would throw, and the result would be an empty text instead of
  // null.
  if (data === '') return null
  try {
    return JSON.parse(data)
  } catch {
    return data
  }
}
