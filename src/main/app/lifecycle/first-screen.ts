import { once } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import type { AppWindows } from '../windows/app-windows.ts'

/** How long a loaded page needs to read its first rows, on a machine that is not busy. */
const ROWS_MS = 400
/** The limit for a page that does not load. */
const LIMIT_MS = 5000

/** Resolves when the first rows of the main window had time to appear, without other work in the main process. */
export const waitForFirstScreen = async ({ events }: Pick<AppWindows, 'events'>): Promise<void> => {
  const showRows = async () => {
    const [window] = await once(events, 'mainOpened')
    await new Promise<void>(resolve => window.on('loaded', resolve))
    await pause(ROWS_MS)
  }
  await Promise.race([showRows(), pause(LIMIT_MS, undefined, { ref: false })])
}
