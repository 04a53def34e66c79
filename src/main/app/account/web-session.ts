// Clears what the backend's embedded pages have stored in the browser. The user's session is never stored there,
// because the browser's cookies can be read from the disk: those pages get the session with each request instead.

import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { getLogger } from '#main/foundation/logger.ts'
import { DEFAULT_MOJO_DEADLINE_MS, withMojoDeadline } from '#main/foundation/runtime-deadline.ts'
import type { WebSession } from '#platform/browser/web-session.ts'

const log = getLogger('main')

type WebSessionOptions = Readonly<{
  userDataFolder: string
  webSession: () => Promise<Pick<WebSession, 'clearData'>>
  origins: ReadonlySet<string>
  isSignedIn: () => boolean
}>

/**
 * Marks with a file that the browser may contain data of a user. The mark remains if the application is killed during a
 * sign-out.
 */
export const trackWebSessionUse = ({
  userDataFolder,
  webSession,
  origins,
  isSignedIn,
}: WebSessionOptions) => {
  const mark = join(userDataFolder, 'web-session-in-use')
  const clear = async (): Promise<void> => {
    const isCleared = await clearWebSessionData(webSession(), origins)
    if (isCleared && !isSignedIn()) rmSync(mark, { force: true })
  }
  return {
    noteUser: () => writeFileSync(mark, ''),
    clear,
    /** Called once it is known whether anybody is signed in. */
    async clearLeftovers(): Promise<void> {
      if (existsSync(mark) && !isSignedIn()) await clear()
    },
  }
}

/** Never rejects. Returns whether everything was cleared. */
export const clearWebSessionData = async (
  webSession: Promise<Pick<WebSession, 'clearData'>>,
  origins: ReadonlySet<string>,
  deadlineMs = DEFAULT_MOJO_DEADLINE_MS,
): Promise<boolean> => {
  try {
    await withMojoDeadline((await webSession).clearData([...origins]), deadlineMs, 'clearData')
    log.info('[App] Web session data cleared')
    return true
  } catch (error) {
    log.warn('[App] Web session data clear failed', error)
    return false
  }
}
