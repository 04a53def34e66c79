import { setTimeout as pause } from 'node:timers/promises'

const PAUSE_MS = 20

/**
 * Waits until the condition gives something other than false, null or undefined, and returns it.
 * Reads as a sentence: `waitFor('the window to close', () => window.isClosed())`.
 */
export const waitFor = async <Answer>(
  what: string,
  condition: () => Answer | Promise<Answer>,
  timeoutMs = 30_000,
): Promise<Exclude<Answer, false | null | undefined>> => {
  const start = performance.now()
  let lastFailure: unknown
  while (performance.now() - start < timeoutMs) {
    try {
      const answer = await condition()
      if (answer !== false && answer !== null && answer !== undefined)
        return answer as Exclude<Answer, false | null | undefined>
      lastFailure = undefined
    } catch (error) {
      lastFailure = error
    }
    await pause(PAUSE_MS)
  }
  throw new Error(`Waited ${timeoutMs / 1000} s for ${what}`, { cause: lastFailure })
}
