// Answers that come as a stream of JSON objects. Each runs under an id that its caller has made up.

import { VURaziClient } from '#main/foundation/http/client.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { errorNameOf, isRecord, messageOf } from '#shared/outside-values.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import { EventStreamReader } from './event-stream.ts'

/** Hears nothing any more once its stream is cancelled. */
export type StreamListener = Readonly<{
  take(object: WireRecord): void
  /** The server has closed the stream. */
  end(): void
  fail(message: string): void
}>

type StreamRequest = Readonly<{ path: string; body: WireRecord }>

const log = getLogger('main')

export class ObjectStreams {
  readonly #tag: string
  readonly #environment: BackendAccess['environment']
  readonly #client: VURaziClient
  readonly #running = new Map<string, AbortController>()

  /** `tag` begins the log lines. */
  constructor(tag: string, { auth, environment }: BackendAccess) {
    this.#tag = tag
    this.#environment = environment
    this.#client = new VURaziClient({ withAuth: true }, auth)
  }

  /** Whether a stream can start under this id. `operation` names the caller's in the log. */
  accepts(operation: string, reqId: string): boolean {
    if (!reqId) log.warn(`[${this.#tag}] ${operation} without reqId`)
    else if (this.#running.has(reqId)) log.warn(`[${this.#tag}] reqId already active reqId:${reqId}`)
    else return true
    return false
  }

  start(reqId: string, request: StreamRequest, listener: StreamListener): void {
    const run = new AbortController()
    this.#running.set(reqId, run)
    void this.#run(reqId, request, listener, run)
  }

  cancel(reqId: string): void {
    this.#end(reqId, 'Cancelled')
  }

  cancelAll(): void {
    for (const reqId of this.#running.keys()) this.#end(reqId, 'CancelAll')
  }

  #end(reqId: string, words: string): void {
    const run = this.#running.get(reqId)
    if (!run) return
    log.info(`[${this.#tag}] ${words} reqId:${reqId}`)
    this.#running.delete(reqId)
    run.abort()
  }

  async #run(reqId: string, { path, body }: StreamRequest, listener: StreamListener, run: AbortController) {
    const { signal } = run
    let failedWork = 'run threw'
    try {
      const answer = await this.#client.stream(this.#environment.getURL(path), { body, signal })
      if (signal.aborted) return
      if (!answer.ok) return listener.fail(`HTTP ${answer.status} ${answer.statusText}`)
      if (!answer.body) return listener.fail('Empty response body')

      failedWork = 'Stream read failed'
      for await (const object of this.#readObjects(reqId, answer.body)) {
        if (signal.aborted) return
        listener.take(object)
      }
      if (!signal.aborted) listener.end()
    } catch (error) {
      if (signal.aborted) return
      log.error(`[${this.#tag}] ${failedWork} reqId:${reqId} err:${messageOf(error)}`)
      listener.fail(messageOf(error))
    } finally {
      // After a cancel the id can already belong to a later run.
      if (this.#running.get(reqId) === run) this.#running.delete(reqId)
      // Lets go of an answer that was not read to its end.
      run.abort()
    }
  }

  async *#readObjects(reqId: string, body: AsyncIterable<Uint8Array>): AsyncGenerator<WireRecord> {
    const reader = new EventStreamReader()
    for await (const bytes of body)
      for (const { data } of reader.feed(bytes)) yield* this.#parseObject(reqId, data)
    yield* this.#parseObject(reqId, reader.takeRest().data)
  }

  #parseObject(reqId: string, data: string): readonly WireRecord[] {
    if (!data.trim()) return []
    try {
      const value: unknown = JSON.parse(data)
      return isRecord(value) ? [value] : []
    } catch (error) {
      // The parser's message quotes the text, which is somebody's mail.
      log.warn(`[${this.#tag}] Bad SSE JSON reqId:${reqId} reason:${errorNameOf(error)}`)
      return []
    }
  }
}
