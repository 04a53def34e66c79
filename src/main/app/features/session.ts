/*
 * Brings back the session of the last run and tells the rest of the application when that attempt
 * is over. The `start` step waits for the keychain, loads the session and, if there is one, runs
 * the opening that the caller passes in. Other features wait on one shared promise through
 * `sessionRestored`.
 */
import { setVURaziUnauthorizedObserver } from '#main/foundation/http/observers.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { Session } from '#main/session/auth-context.ts'
import { pushAuthEvents } from '../bridge/account/auth-events.ts'
import { createUnauthorizedWatchdog } from '../security/unauthorized-watchdog.ts'
import type { Core } from './core.ts'

export type SessionServices = Readonly<{
  /** Resolves when it is known whether anybody is signed in, whatever the result. Never rejects. */
  sessionRestored: () => Promise<void>
}>

type OpenSession = (session: Session) => Promise<void>

const log = getLogger('main')

/** Restores the session at the start, and checks it when the backend refuses a request. */
export const createSession = ({ appWindows, auth, config, environment, keychain, userInfo }: Core) => {
  // Only ever resolved, never rejected, which is what `SessionServices` promises.
  const restored = Promise.withResolvers<void>()
  setVURaziUnauthorizedObserver(createUnauthorizedWatchdog(auth))
  environment.onLoginEndpointChange(id => void config.setLoginEndpoint(id))
  pushAuthEvents({ auth, environment, windows: () => appWindows.all() })

  const restore = async (openRestored: OpenSession): Promise<void> => {
    try {
      await keychain.ready
      await auth.loadSession()
      const session = auth.getSession()
      // Awaited, so `sessionRestored` resolves only after this opening has ended. An error from
      // the opening is caught and logged below like one from the loading.
      if (session) await openRestored(session)
    } catch (error) {
      log.error('[App] loadSession failed', error)
    } finally {
      // In `finally`, so that those who wait go on after a failure too. The late restore starts
      // only after this first attempt and delays nobody.
      restored.resolve()
      void keychain.late.then(() => auth.restoreLateSession())
    }
  }

  return {
    services: { sessionRestored: () => restored.promise } satisfies SessionServices,
    start: (openRestored: OpenSession) => [{ name: 'session', run: () => restore(openRestored) }],
    // Only a restored session is checked with the backend. With `isRestored` false the step does
    // nothing.
    open: (isRestored: boolean) => [
      { name: 'session check', run: () => isRestored && auth.revalidateAsync() },
    ],
    signOut: [{ name: 'user information', run: () => userInfo.destroy() }],
  }
}
