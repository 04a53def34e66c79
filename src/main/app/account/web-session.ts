// What the backend's pages that a window embeds leave in the browser. The user's session is never among it: the
// browser's cookies are readable on the disk, so those pages must get the session with each of their requests.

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

/** A file tells that the browser may hold something of a user. It outlives a kill in the middle of their sign-out. */
export const usedWebSession = ({ userDataFolder, webSession, origins, isSignedIn }: WebSessionOptions) => {
  const mark = join(userDataFolder, 'web-session-in-use')
  const clear = async (): Promise<void> => {
    const isCleared = await clearWebSessionData(webSession(), origins)
    if (isCleared && !isSignedIn()) rmSync(mark, { force: true })
  }
  return {
    noteUser: () => writeFileSync(mark, ''),
    clear,
    /** Once it is known whether anybody is signed in. */
    async clearLeftovers(): Promise<void> {
      if (existsSync(mark) && !isSignedIn()) await clear()
    },
  }
}

/** Never rejects. Answers whether nothing is left. */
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
