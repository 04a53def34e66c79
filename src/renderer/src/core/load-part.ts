import { promiseTimeout } from '@vueuse/core'

const RETRY_MS = 500

/**
 * Imports a part of the UI, with several tries. When the machine's network changes, the browser breaks off requests,
 * also those for the application's own scripts.
 */
export const loadPart = async <Part>(load: () => Promise<Part>, triesLeft = 5): Promise<Part> => {
  try {
    return await load()
  } catch (error) {
    if (triesLeft === 1) throw error
  }
  await promiseTimeout(RETRY_MS)
  return loadPart(load, triesLeft - 1)
}
