import { setImmediate as nextTurn } from 'node:timers/promises'

/**
 * Loads the parts of a library one by one. A single import would block the main loop for all of them
 * together.
 */
export const importInSteps = async (parts: readonly (() => Promise<unknown>)[]): Promise<void> => {
  for (const load of parts) {
    await load()
    await nextTurn()
  }
}
