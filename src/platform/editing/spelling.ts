import { setTimeout as delay } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import type { Log } from '#shared/types/log.ts'
import { variablesWithCompileCache } from '../process/compile-cache.ts'
import type { SpellingAnswer, SpellingRequest } from './spelling-worker.ts'

export type Spelling = Readonly<{
  /**
   * Returns suggestions. There are none for a word that is correct, that resembles no other, or that takes long: a menu
   * waits for this.
   */
  suggest(word: string): Promise<readonly string[]>
  close(): Promise<void>
}>

const WORD_LIMIT_MS = 300
/** How long loading the dictionary may take. Usually it takes half a second, and more on a busy machine. */
const LOAD_LIMIT_MS = 5000
const NOTHING: readonly string[] = []

type Speller = Readonly<{
  worker: Worker
  loaded: Promise<void>
  ask(word: string): Promise<readonly string[]>
}>

/** Opens the English spell checker. The dictionary is read with the first word. */
export const openSpelling = (log: Pick<Log, 'warn'>): Spelling => {
  let speller: Speller | undefined

  const start = (): Speller => {
    const waiting = new Map<number, (suggestions: readonly string[]) => void>()
    const loaded = Promise.withResolvers<void>()
    const worker = new Worker(new URL('spelling-worker.ts', import.meta.url), {
      name: 'spelling',
      env: variablesWithCompileCache(),
    })
    worker.unref()
    worker.on('message', (answer: SpellingAnswer) => {
      if (answer === 'loaded') return loaded.resolve()
      waiting.get(answer.id)?.(answer.suggestions)
      waiting.delete(answer.id)
    })
    worker.on('error', error => log.warn('[Spelling] The dictionary gives no suggestions', error))
    // The next word starts it again.
    worker.on('exit', () => {
      speller = undefined
      loaded.resolve()
      for (const answer of waiting.values()) answer(NOTHING)
    })
    let lastId = 0
    const ask = (word: string) =>
      new Promise<readonly string[]>(resolve => {
        const request: SpellingRequest = { id: ++lastId, word }
        waiting.set(request.id, resolve)
        worker.postMessage(request)
      })
    return { worker, loaded: loaded.promise, ask }
  }

  return {
    suggest(word) {
      speller ??= start()
      const loaded = Promise.race([speller.loaded, delay(LOAD_LIMIT_MS, undefined, { ref: false })])
      const tooLate = loaded.then(() => delay(WORD_LIMIT_MS, NOTHING, { ref: false }))
      return Promise.race([speller.ask(word), tooLate])
    },
    async close() {
      await speller?.worker.terminate()
    },
  }
}
