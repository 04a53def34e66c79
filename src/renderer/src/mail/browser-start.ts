import { promiseTimeout } from '@vueuse/core'

const BROWSER_SHOWS_MS = 1500

/** Until the user sees the browser that has been started, more clicks mean the same sign-in. */
export const untilBrowserShows = (): Promise<void> => promiseTimeout(BROWSER_SHOWS_MS)
