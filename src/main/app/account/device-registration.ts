/*
 * Posts the device's id, platform and application version under the current session, and reports
 * the start and the end of each attempt to the log and to tracking. The public method decides
 * whether a request is needed, and the private one sends it and turns a failed request into a
 * report. They share one field, which remembers the latest running request together with its
 * session.
 */
import type { DeviceConfigService } from '#main/foundation/device-identity.ts'
import type { EnvProvider } from '#main/foundation/env-provider.ts'
import { VURaziClient } from '#main/foundation/http/client.ts'
import { redactText } from '#main/foundation/http/redact-url.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { AuthService } from '#main/session/auth-service.ts'
import { messageOf } from '#shared/outside-values.ts'

type RegistrationReason = 'app_start' | 'accounts_changed'

type RegistrationCollaborators = Readonly<{
  auth: Pick<AuthService, 'getSessionId'>
  environment: Pick<EnvProvider, 'getURL' | 'appVersion'>
  device: Pick<DeviceConfigService, 'getDeviceId'>
}>

const log = getLogger('main')

/** Tells the backend that this device runs the application for the signed-in user. Nothing has to wait for that. */
export class DeviceRegistrationService {
  readonly #collaborators: RegistrationCollaborators
  /**
   * The session's id is kept beside the promise, so that a call joins only a request for its own
   * user. A request for the next user replaces this value while the older one still runs.
   */
  #inFlight: Readonly<{ sessionId: string; done: Promise<void> }> | undefined

  constructor(collaborators: RegistrationCollaborators) {
    this.#collaborators = collaborators
  }

  /** Never rejects. Calls for the same user during a request share its result. */
  async register(reason: RegistrationReason): Promise<void> {
    const sessionId = this.#collaborators.auth.getSessionId()
    // An empty id is treated like null. The skip is logged but not tracked.
    if (!sessionId) {
      log.info('[DeviceRegistration] skipped', { reason, cause: 'not_logged_in' })
      return
    }
    // The reason of a joined call appears only in the log, since the tracked events carry the
    // reason of the call that sent the request.
    if (this.#inFlight?.sessionId === sessionId) {
      log.info('[DeviceRegistration] coalesced', { reason })
      return this.#inFlight.done
    }
    // There is no await between the check above and the assignment below, so no other call can
    // slip in and send a second request.
    const request = { sessionId, done: this.#send(reason) }
    this.#inFlight = request
    await request.done
    // If the request of user A ends after that of user B has begun, the field holds B's request
    // and must stay. Clearing it regardless would let another call for B send a duplicate.
    if (this.#inFlight === request) this.#inFlight = undefined
  }

  async #send(reason: RegistrationReason): Promise<void> {
    const { auth, environment, device } = this.#collaborators
    const deviceId = device.getDeviceId()
    const { appVersion } = environment
    // This clock is monotonic, so a change of the system time does not distort the duration.
    const start = performance.now()
    const duration = () => Math.round(performance.now() - start)
    log.info('[DeviceRegistration] POST', { reason, deviceId, appVersion })
    trackEvent('device_registration_started', { reason })
    try {
      // The result is read from the client after the post, so each attempt has a client of its
      // own.
      const client = new VURaziClient({ withAuth: true }, auth)
      await client.post(environment.getURL('/api/vu-zodar/devices/register'), {
        device_id: deviceId,
        firebase_token: '',
        platform: process.platform,
        app_version: appVersion,
        app_type: 'vedovud',
      })
      // An error status such as 500 arrives here with ok false. The catch block handles requests
      // that ended without an answer.
      const { ok, status } = client
      const duration_ms = duration()
      const outcome = { reason, status, durationMs: duration_ms }
      if (ok) log.info('[DeviceRegistration] POST succeeded', outcome)
      else log.warn('[DeviceRegistration] POST non_ok', outcome)
      // Status 200 gives "device_registration_succeeded" and 500 gives
      // "device_registration_failed". The latter name is also used in the catch block, where the
      // event has an error in place of the status.
      trackEvent(`device_registration_${ok ? 'succeeded' : 'failed'}`, { reason, status, duration_ms })
    } catch (failure) {
      const duration_ms = duration()
      const error = redactText(messageOf(failure), 200)
      log.warn('[DeviceRegistration] POST failed', { reason, durationMs: duration_ms, error })
      trackEvent('device_registration_failed', { reason, duration_ms, error })
    }
  }
}
