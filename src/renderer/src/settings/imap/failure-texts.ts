// Explains in the user's words why an account was not connected, and what to do next.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { ImapConnectSnapshot } from './connect-flow-types.ts'
import type { ImapConnectProfile } from './provider-profiles.ts'

export type ShownAttempt = Readonly<{
  snapshot: ImapConnectSnapshot
  profile: ImapConnectProfile | null
  providerTitle: string
}>

const ROOT = 'settings.accounts.imapConnect'

const LINK_FAILURE_KEYS: ReadonlyMap<string | null, string> = new Map([
  ['host_not_found', 'hostNotFound'],
  ['connection_refused', 'refused'],
  ['connection_timeout', 'timeout'],
  ['certificate_refused', 'certificate'],
  ['tls_failed', 'tls'],
  ['starttls_missing', 'starttls'],
])
const LINK_FAILURE_CODE_KEYS: ReadonlyMap<string | null, string> = new Map([
  ['provider_unreachable', 'refused'],
  ['provider_timeout', 'timeout'],
])
const AUTH_REASON_KEYS: ReadonlyMap<string | null, string> = new Map([
  ['app_password_required', 'appPassword'],
  ['imap_disabled', 'imapDisabled'],
  ['smtp_auth_disabled', 'smtpDisabled'],
  ['provider_region_blocked', 'regionBlocked'],
])

const t = (key: string, values: Readonly<Record<string, unknown>> = {}): string =>
  i18n.global.t(`${ROOT}.${key}`, values)

/** Explains why there was no connection to a server. Empty for any other failure. */
const linkFailureText = ({ snapshot, profile, providerTitle }: ShownAttempt): string => {
  const { lastFailure, fields } = snapshot
  const key =
    lastFailure && (LINK_FAILURE_KEYS.get(lastFailure.reason) ?? LINK_FAILURE_CODE_KEYS.get(lastFailure.code))
  if (!key) return ''
  const isSmtp = lastFailure.server === 'smtp'
  const server = isSmtp ? 'SMTP' : 'IMAP'
  if (!profile?.showsCustomEndpoints)
    return t('errorProviderUnreachable', { provider: providerTitle, server })
  // Texts, because a number would get thousands separators.
  const port = String(isSmtp ? fields.smtpPort : fields.imapPort)
  const [implicitPort, upgradePort] = isSmtp ? ['465', '587'] : ['993', '143']
  const named = { server, host: isSmtp ? fields.smtpHost : fields.imapHost, port, implicitPort }
  const isUpgraded = (isSmtp ? fields.smtpTls : fields.imapTls) === 'starttls'
  // The advice must not be what the user has chosen already.
  const isAdviceChosen = key === 'tls' && (isUpgraded || port === implicitPort)
  return t(`linkError.${isAdviceChosen ? 'tlsOnOtherPort' : key}`, {
    ...named,
    ...(isUpgraded
      ? { otherPort: implicitPort, security: 'TLS' }
      : { otherPort: upgradePort, security: 'STARTTLS' }),
  })
}

/** Returns the mail server's own words, if they add something to ours. */
export const serverWords = (attempt: ShownAttempt): string =>
  linkFailureText(attempt) ? '' : (attempt.snapshot.lastFailure?.providerMessage ?? '')

export const uiErrorText = (attempt: ShownAttempt): string => {
  switch (attempt.snapshot.uiErrorKind) {
    case 'invalid_request':
      return linkFailureText(attempt) || t('errorInvalidRequest')
    case 'transient':
      return linkFailureText(attempt) || t('errorTransient')
    case 'required_fields':
      return t('errorRequiredFields')
    case 'endpoint':
      return t('errorEndpoint')
    case 'auth_retry':
    case null:
      // The preparations say what to do after a wrong password.
      return ''
  }
}

/** Explains why the password was refused. Empty if it was simply wrong. */
export const authFailureText = ({ lastFailure }: ImapConnectSnapshot): string => {
  const key = AUTH_REASON_KEYS.get(lastFailure?.reason ?? null)
  return key ? t(`authReason.${key}`) : ''
}

/** Returns all that the user reads about the failure, to pass on when they ask for help. */
export const shownFailureText = (attempt: ShownAttempt): string => {
  const { snapshot, profile } = attempt
  const { step, pauseReason } = snapshot
  if (step === 'credentials') return uiErrorText(attempt)
  const explanation = authFailureText(snapshot)
  if (step === 'prepare_after_auth_failure')
    return [t('authRetryTitle'), explanation, t('authRetryBody')].filter(Boolean).join(' ')
  if (pauseReason !== 'repeated_auth_failure' || !profile) return ''
  return [i18n.global.t(profile.pauseBodyKey), explanation].filter(Boolean).join(' ')
}
