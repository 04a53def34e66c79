import { once } from 'node:events'
import { MessageChannel, Worker } from 'node:worker_threads'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { variablesWithCompileCache } from '#platform/process/compile-cache.ts'
import type { ScrubRequest } from './scrub-worker.ts'

export type HtmlScrubber = Readonly<{
  /** Undefined for HTML that is nested too deeply, or cannot be processed within the limits. */
  scrub(html: string, maxLength: number): Promise<string | undefined>
  close(): Promise<void>
}>

/**
 * The limits for one message. A short mail can become millions of elements, because each paragraph repeats all
 * formatting that was never closed.
 */
const LIMITS = { timeMs: 20_000, memoryMb: 512 }

const log = taggedLog('[PageBridge]')

/** Creates a scrubber. Its thread starts with the first request. */
export const createHtmlScrubber = ({ timeMs, memoryMb } = LIMITS): HtmlScrubber => {
  let worker: Worker | undefined
  const inTurn = oneAtATime()

  const start = (): Worker => {
    const started = new Worker(new URL('scrub-worker.ts', import.meta.url), {
      name: 'mail-html',
      env: variablesWithCompileCache(),
      resourceLimits: { maxOldGenerationSizeMb: memoryMb },
    })
    started.unref()
    // The error's message is not logged, because it could quote the mail.
    started.on('error', ({ name, code = name }: NodeJS.ErrnoException) =>
      log.warn('A mail could not be cleaned', { reason: code }),
    )
    return started
  }

  const ask = async (html: string, maxLength: number): Promise<string | undefined> => {
    worker ??= start()
    const asked = worker
    const { port1: answers, port2: answerTo } = new MessageChannel()
    const request: ScrubRequest = { html, maxLength, answerTo }
    let answer: Readonly<{ scrubbed: string | undefined }> | undefined
    answers.on('message', (scrubbed: string | undefined) => {
      answer = { scrubbed }
      answers.close()
    })
    const timer = setTimeout(() => {
      // The answer may arrive at the same moment.
      worker = undefined
      void asked.terminate()
    }, timeMs)
    asked.postMessage(request, [answerTo])
    // Also happens when the thread ends without an answer.
    await once(answers, 'close')
    clearTimeout(timer)
    if (!answer) worker = undefined
    return answer?.scrubbed
  }

  return {
    /** One message at a time, so that ending a thread affects no other mail. */
    scrub: (html, maxLength) => inTurn(() => ask(html, maxLength)),
    async close() {
      await worker?.terminate()
    },
  }
}
