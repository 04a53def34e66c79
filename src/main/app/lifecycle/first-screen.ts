import { once } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import type { Lifecycle } from '#platform/process/lifecycle.ts'
import type { AppWindows } from '../windows/app-windows.ts'

/** How long a page reads for its first rows once it has loaded, on a machine that is not busy. */
const ROWS_MS = 400
/** For a page that does not load. */
const LIMIT_MS = 5000

/** Settles when the main window has had the main process for itself, and at once when the application is to end. */
export const passFirstScreen = async (
  { events }: Pick<AppWindows, 'events'>,
  lifecycle: Pick<Lifecycle, 'beforeQuit'>,
): Promise<void> => {
  const quit = Promise.withResolvers<void>()
  lifecycle.beforeQuit(quit.resolve)
  const showRows = async () => {
    const [window] = await once(events, 'mainOpened')
    await new Promise<void>(resolve => window.on('loaded', resolve))
    await pause(ROWS_MS)
  }
  await Promise.race([showRows(), pause(LIMIT_MS, undefined, { ref: false }), quit.promise])
}
