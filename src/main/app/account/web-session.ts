// The sign-in of the backend's pages that a window embeds: a cookie for each origin of the backend.

import { getLogger } from '#main/foundation/logger.ts'
import type { Session } from '#main/session/auth-context.ts'
import type { WebSession } from '#platform/browser/web-session.ts'
import { DEFAULT_MOJO_DEADLINE_MS, withMojoDeadline } from '../lifecycle/runtime-deadline.ts'

const log = getLogger('main')

export class WebSignIn {
  readonly #webSession: () => Promise<Pick<WebSession, 'writeCookie' | 'clearData'>>
  readonly #origins: ReadonlySet<string>
  readonly #deadlineMs: number
  #pendingWrites: Promise<unknown> | undefined

  constructor(
    webSession: () => Promise<Pick<WebSession, 'writeCookie' | 'clearData'>>,
    origins: ReadonlySet<string>,
    deadlineMs = DEFAULT_MOJO_DEADLINE_MS,
  ) {
    this.#webSession = webSession
    this.#origins = origins
    this.#deadlineMs = deadlineMs
  }

  /**
   * Answers whether the backend's pages know the session now. Only for a web session that keeps its cookies in memory:
   * on the disk anybody could read them.
   */
  writeCookie(session: Pick<Session, 'sessionId'>): Promise<boolean> {
    const write = this.#write(session)
    this.#pendingWrites = Promise.all([this.#pendingWrites, write])
    return write
  }

  /** Never rejects. */
  async clear(): Promise<void> {
    // Or they would bring the cookie back.
    await this.#pendingWrites
    try {
      const webSession = await this.#webSession()
      await withMojoDeadline(webSession.clearData([...this.#origins]), this.#deadlineMs, 'clearData')
      log.info('[App] Web session data cleared')
    } catch (error) {
      log.warn('[App] Web session data clear failed', error)
    }
  }

  async #write({ sessionId }: Pick<Session, 'sessionId'>): Promise<boolean> {
    const origins = [...this.#origins]
    try {
      const webSession = await this.#webSession()
      const writes = origins.map(origin =>
        webSession.writeCookie(origin, {
          name: 'session_id',
          value: sessionId,
          httpOnly: true,
          secure: origin.startsWith('https:'),
          sameSite: 'lax',
        }),
      )
      await withMojoDeadline(Promise.all(writes), this.#deadlineMs, 'writeCookie')
      log.info(`[App] Web session cookie synced origins:${origins.join(',')}`)
      return true
    } catch (error) {
      log.warn('[App] Web session cookie sync failed', error)
      return false
    }
  }
}
