// Reads the backend's answers while they are being written. Each stream has an id from its caller and runs as long as
// the server takes: only the caller ends it early.

import { VURaziClient } from '#main/foundation/http/client.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { WireRecord } from '#shared/read-fields.ts'

/** Gets nothing more once its stream is cancelled. */
export type StreamListener<Piece> = Readonly<{
  take(piece: Piece): void
  /** Called when the server has closed the stream. */
  end(): void
  fail(message: string): void
}>

/** Identifies a stream in the log. */
export type StreamName = Readonly<{ tag: string; reqId: string }>

type StreamRequest<Piece> = Readonly<{
  path: string
  body: WireRecord
  /** The accepted content type. An event stream by default. */
  accept?: string
  read: (bytes: AsyncIterable<Uint8Array>, name: StreamName) => AsyncIterable<Piece>
}>

const log = getLogger('main')

export class AnswerStreams {
  readonly #tag: string
  readonly #environment: BackendAccess['environment']
  readonly #client: VURaziClient
  readonly #running = new Map<string, AbortController>()

  /** `tag` is the beginning of the log lines. */
  constructor(tag: string, { auth, environment }: BackendAccess) {
    this.#tag = tag
    this.#environment = environment
    this.#client = new VURaziClient({ withAuth: true }, auth)
  }

  /** Whether a stream can start with this id. `operation` names the caller's operation in the log. */
  accepts(operation: string, reqId: string): boolean {
    if (!reqId) log.warn(`[${this.#tag}] ${operation} without reqId`)
    else if (this.#running.has(reqId)) log.warn(`[${this.#tag}] reqId already active`, { reqId })
    else return true
    return false
  }

  start<Piece>(reqId: string, request: StreamRequest<Piece>, listener: StreamListener<Piece>): void {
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
    log.info(`[${this.#tag}] ${words}`, { reqId })
    this.#running.delete(reqId)
    run.abort()
  }

  async #run<Piece>(
    reqId: string,
    { path, body, accept = 'text/event-stream', read }: StreamRequest<Piece>,
    listener: StreamListener<Piece>,
    run: AbortController,
  ) {
    const { signal } = run
    const headers = { Accept: accept }
    let failedWork = 'run threw'
    try {
      const answer = await this.#client.stream(this.#environment.getURL(path), { body, headers, signal })
      if (signal.aborted) return
      if (!answer.ok) return listener.fail(`HTTP ${answer.status} ${answer.statusText}`)
      if (!answer.body) return listener.fail('Empty response body')

      failedWork = 'Stream read failed'
      for await (const piece of read(answer.body, { tag: this.#tag, reqId })) {
        if (signal.aborted) return
        listener.take(piece)
      }
      if (!signal.aborted) listener.end()
    } catch (error) {
      if (signal.aborted) return
      log.error(`[${this.#tag}] ${failedWork}`, { reqId, err: error })
      listener.fail(messageOf(error))
    } finally {
      // After a cancel, the id can already belong to a newer stream.
      if (this.#running.get(reqId) === run) this.#running.delete(reqId)
      // Releases a response that was not read to its end.
      run.abort()
    }
  }
}
