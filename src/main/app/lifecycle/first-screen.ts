import { once } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import type { AppWindows } from '../windows/app-windows.ts'

/** How long a page reads for its first rows once it has loaded, on a machine that is not busy. */
const ROWS_MS = 400
/** For a page that does not load. */
const LIMIT_MS = 5000

/** Settles when the main window has had the main process for itself. */
export const firstScreenIsThere = async ({ events }: Pick<AppWindows, 'events'>): Promise<void> => {
  const showRows = async () => {
    const [window] = await once(events, 'mainOpened')
    await new Promise<void>(resolve => window.on('loaded', resolve))
    await pause(ROWS_MS)
  }
  await Promise.race([showRows(), pause(LIMIT_MS, undefined, { ref: false })])
}
