import { promiseTimeout } from '@vueuse/core'

const BROWSER_SHOWS_MS = 1500

/** Waits until the user sees the browser that has been started. Clicks during that time mean the same sign-in. */
export const waitUntilBrowserShows = (): Promise<void> => promiseTimeout(BROWSER_SHOWS_MS)
