// Checks a refused IMAP login from this device. Some providers refuse logins from abroad with the message
// for a wrong password. When the backend gets that, the same login is tried from here: if it succeeds, the
// password is right.

import { type Clock, systemClock } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { isOfflineForced } from '#main/foundation/offline-switch.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { ImapSmtpLogin, ImapSmtpPreset } from '#shared/types/imap-setup.ts'
import { MailApiError } from '../mail-api-error.ts'
import { isLoginThrottled } from './classify-failure.ts'
import { clientOptionsOf, sanitizedLoginFailureText } from './imap/imap-connect.ts'
import { imapProviderQuirks } from './provider-quirks.ts'
import type { MailEndpoint } from './runtime/mail-credentials.ts'

export type DeviceProbeOutcome = 'ok' | 'auth_failed' | 'throttled' | 'unreachable'

export type ConnectExplanation = Readonly<{ error: unknown; deviceProbe?: DeviceProbeOutcome }>

type Dependencies = Readonly<{
  listPresets: () => Promise<readonly Pick<ImapSmtpPreset, 'profile' | 'imap'>[]>
  probe?: typeof probeDeviceLogin
}>

type Finding = Readonly<{ outcome: DeviceProbeOutcome; note: string }>

const REGION_BLOCKED_REASON = 'provider_region_blocked'
const PROBE_BUDGET_MS = 10_000
const PROBE_TIMEOUT_MS = 15_000

const log = getLogger('main')

/** Never rejects. Returns the same failure unless this device can log in. */
export const explainConnectFailure = async (
  { profile, username, password }: Pick<ImapSmtpLogin, 'profile' | 'username' | 'password'>,
  error: unknown,
  { listPresets, probe = probeDeviceLogin }: Dependencies,
): Promise<ConnectExplanation> => {
  if (!isUnexplainedImapRefusal(error) || !imapProviderQuirks({ profile }).refusesForeignLogins)
    return { error }
  const presets = await listPresets().catch(() => [])
  const endpoint = presets.find(preset => preset.profile === profile)?.imap
  if (!endpoint) return { error }
  const deviceProbe = await probe(endpoint, username, password)
  return { error: deviceProbe === 'ok' ? asRegionBlock(error) : error, deviceProbe }
}

/** Never rejects. A refusal does not count towards blocking the account. */
export const probeDeviceLogin = async (
  endpoint: MailEndpoint,
  username: string,
  password: string,
  timers: Pick<Clock, 'startTimer'> = systemClock,
): Promise<DeviceProbeOutcome> => {
  if (isOfflineForced()) return 'unreachable'
  const { ImapFlow } = await import('imapflow')
  const client = new ImapFlow({
    ...clientOptionsOf({ imap: endpoint, username, password }),
    connectionTimeout: PROBE_TIMEOUT_MS,
    greetingTimeout: PROBE_TIMEOUT_MS,
    socketTimeout: PROBE_TIMEOUT_MS,
  })
  const close = () => client.close()
  client.on('error', close)

  const startMs = performance.now()
  const { promise, resolve } = Promise.withResolvers<Finding>()
  const cancelBudget = timers.startTimer(PROBE_BUDGET_MS, () =>
    resolve({ outcome: 'unreachable', note: 'probe budget exceeded' }),
  )
  client.connect().then(
    () => resolve({ outcome: 'ok', note: '-' }),
    (error: unknown) =>
      resolve({ outcome: outcomeOf(error), note: sanitizedLoginFailureText(error, { username, password }) }),
  )
  const { outcome, note } = await promise
  cancelBudget()

  if (outcome === 'ok') client.logout().then(close, close)
  else close()
  const elapsedMs = Math.round(performance.now() - startMs)
  log[outcome === 'ok' ? 'info' : 'warn']('[NativeMail] Device login probe', {
    host: endpoint.host,
    outcome,
    elapsedMs,
    note,
  })
  return outcome
}

const outcomeOf = (error: unknown): DeviceProbeOutcome => {
  if (recordOf(error).authenticationFailed !== true) return 'unreachable'
  return isLoginThrottled(error) ? 'throttled' : 'auth_failed'
}

const isUnexplainedImapRefusal = (error: unknown): error is MailApiError =>
  error instanceof MailApiError && error.code === 'auth_failed' && !error.reason && error.server === 'imap'

/** Leaves out the provider's own message, which calls the password wrong. */
const asRegionBlock = (error: MailApiError): MailApiError =>
  new MailApiError({
    message: error.message,
    status: error.status,
    code: error.code,
    httpStatus: error.httpStatus,
    retryAfterMs: error.retryAfterMs,
    retryable: error.retryable,
    recommendedClientAction: error.recommendedClientAction,
    server: error.server,
    reason: REGION_BLOCKED_REASON,
  })
