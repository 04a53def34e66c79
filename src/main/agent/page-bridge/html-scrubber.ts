import { once } from 'node:events'
import { MessageChannel, Worker } from 'node:worker_threads'
import { variablesWithCompileCache } from '#platform/process/compile-cache.ts'
import type { ScrubRequest } from './scrub-worker.ts'

export type HtmlScrubber = Readonly<{
  /** Nothing for HTML that is too deeply nested, or cannot be read. */
  scrub(html: string): Promise<string | undefined>
  close(): Promise<void>
}>

/** Its thread starts with the first request. */
export const createHtmlScrubber = (): HtmlScrubber => {
  let worker: Worker | undefined

  const start = (): Worker => {
    const started = new Worker(new URL('scrub-worker.ts', import.meta.url), {
      name: 'mail-html',
      env: variablesWithCompileCache(),
    })
    started.unref()
    started.on('exit', () => {
      if (worker === started) worker = undefined
    })
    return started
  }

  return {
    async scrub(html) {
      worker ??= start()
      const { port1: answers, port2: answerTo } = new MessageChannel()
      const request: ScrubRequest = { html, answerTo }
      let scrubbed: string | undefined
      answers.on('message', (answer: string | undefined) => {
        scrubbed = answer
        answers.close()
      })
      worker.postMessage(request, [answerTo])
      // Also when the thread ends before it has answered.
      await once(answers, 'close')
      return scrubbed
    },
    async close() {
      await worker?.terminate()
    },
  }
}
