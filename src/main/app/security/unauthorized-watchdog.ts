/*
 * Turns refusals into session checks through an observer that remembers when the last check began
 * and whether it is still running.
 */
import type { UnauthorizedObserver } from '#main/foundation/http/observers.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { AuthService } from '#main/session/auth-service.ts'

const COOLDOWN_MS = 60_000
const log = getLogger('main')

/**
 * Checks the session when the backend refuses a request. Many refusals arrive together, so there is only one check per
 * minute.
 */
export const createUnauthorizedWatchdog = (
  auth: Pick<AuthService, 'isLoggedIn' | 'revalidateAsync'>,
): UnauthorizedObserver => {
  // With 0, refusals in the first minute of the process would be ignored, because
  // `performance.now()` counts from its start.
  let lastCheckAt = Number.NEGATIVE_INFINITY
  let isChecking = false
  return (source = 'http_401') => {
    const now = performance.now()
    if (!auth.isLoggedIn() || isChecking || now - lastCheckAt < COOLDOWN_MS) return
    lastCheckAt = now
    isChecking = true
    log.warn(`[SessionWatchdog] Session rejection source:${source} triggering revalidation`)
    trackEvent('auth_session_recheck_triggered', { source })
    auth
      .revalidateAsync()
      .catch((error: unknown) => log.warn('[SessionWatchdog] Revalidation threw', error))
      .finally(() => {
        // Also runs after a failed check, which would otherwise block all later ones.
        isChecking = false
      })
  }
}
