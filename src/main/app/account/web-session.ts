// What the backend's pages that a window embeds leave in the browser. The user's session is never among it: the
// browser's cookies are readable on the disk, so those pages must get the session with each of their requests.

import { getLogger } from '#main/foundation/logger.ts'
import { DEFAULT_MOJO_DEADLINE_MS, withMojoDeadline } from '#main/foundation/runtime-deadline.ts'
import type { WebSession } from '#platform/browser/web-session.ts'

const log = getLogger('main')

/** Never rejects. */
export const clearWebSessionData = async (
  webSession: Promise<Pick<WebSession, 'clearData'>>,
  origins: ReadonlySet<string>,
  deadlineMs = DEFAULT_MOJO_DEADLINE_MS,
): Promise<void> => {
  try {
    await withMojoDeadline((await webSession).clearData([...origins]), deadlineMs, 'clearData')
    log.info('[App] Web session data cleared')
  } catch (error) {
    log.warn('[App] Web session data clear failed', error)
  }
}
