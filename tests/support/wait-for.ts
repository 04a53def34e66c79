import { setTimeout as pause } from 'node:timers/promises'

const PAUSE_MS = 20

/**
 * Waits until the condition returns something other than false, null or undefined, and returns that. Also fails in time
 * if the condition itself hangs. Reads as a sentence: `waitFor('the window to close', () => window.isClosed())`.
 */
export const waitFor = async <Answer>(
  what: string,
  condition: () => Answer | Promise<Answer>,
  timeoutMs = 60_000,
): Promise<Exclude<Answer, false | null | undefined>> => {
  const start = performance.now()
  const end = new AbortController()
  const timeIsUp = pause(timeoutMs, undefined, { signal: end.signal }).then(() => {
    throw new Error('The last look has not ended')
  })
  timeIsUp.catch(() => undefined)
  let lastFailure: unknown
  try {
    while (performance.now() - start < timeoutMs) {
      try {
        const answer = await Promise.race([condition(), timeIsUp])
        if (answer !== false && answer !== null && answer !== undefined)
          return answer as Exclude<Answer, false | null | undefined>
        lastFailure = undefined
      } catch (error) {
        lastFailure = error
      }
      await pause(PAUSE_MS)
    }
  } finally {
    end.abort()
  }
  throw new Error(`Waited ${timeoutMs / 1000} s for ${what}`, { cause: lastFailure })
}

/**
 * Waits until the number reaches the goal, for as long as it goes on changing. For hundreds of messages, which take a
 * busy machine minutes.
 */
export const waitForNumber = async (
  what: string,
  goal: number,
  measure: () => number | Promise<number>,
): Promise<void> => {
  let last = await measure()
  while (last !== goal)
    last = await waitFor(what, async () => {
      const current = await measure()
      return current !== last && current
    })
}
