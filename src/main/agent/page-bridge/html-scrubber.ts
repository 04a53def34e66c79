import { once } from 'node:events'
import { MessageChannel, Worker } from 'node:worker_threads'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { variablesWithCompileCache } from '#platform/process/compile-cache.ts'
import type { ScrubRequest } from './scrub-worker.ts'

export type HtmlScrubber = Readonly<{
  /** Nothing for HTML that is too deeply nested, or cannot be read within the limits. */
  scrub(html: string, maxLength: number): Promise<string | undefined>
  close(): Promise<void>
}>

/** A short mail can become millions of elements: each paragraph repeats all the formatting that was never closed. */
const LIMITS = { timeMs: 20_000, memoryMb: 512 }

const log = taggedLog('[PageBridge]')

/** Its thread starts with the first request. */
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
    // Its message could quote the mail.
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
      // Its answer can have come at the same moment.
      worker = undefined
      void asked.terminate()
    }, timeMs)
    asked.postMessage(request, [answerTo])
    // Also when the thread ends before it has answered.
    await once(answers, 'close')
    clearTimeout(timer)
    if (!answer) worker = undefined
    return answer?.scrubbed
  }

  return {
    /** One after the other: a thread that has to be ended takes no other mail with it. */
    scrub: (html, maxLength) => inTurn(() => ask(html, maxLength)),
    async close() {
      await worker?.terminate()
    },
  }
}
