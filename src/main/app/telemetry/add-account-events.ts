// Builds the usage events for the return from the browser after an attempt to add an account.

import type { TelemetryEvent } from '#shared/telemetry/build-event.ts'
import { buildFeatureResult, funnelProviderOf } from '#shared/telemetry/features.ts'
import { checkedCode } from '#shared/telemetry/values.ts'

type AddAccountReturn = Readonly<{
  ok: boolean
  cancelled?: boolean | undefined
  errorCode?: string | undefined
  provider?: string | undefined
  source?: string | undefined
  /** True when the account has appeared, and its success was reported, before the return. */
  terminalAlreadyReported?: boolean | undefined
  sovereignCloud?: string | undefined
  mailProvider?: string | undefined
}>

/** The reasons by error code. Any other code becomes "error". */
const FUNNEL_REASONS: ReadonlyMap<string | undefined, string> = new Map([
  ['timeout', 'timeout'],
  ['cancelled', 'cancelled'],
  ['access_denied', 'cancelled'],
  ['admin_consent_required', 'permission'],
  ['consent_required', 'permission'],
  ['verifier_mismatch', 'auth'],
  ['invalid_grant', 'auth'],
  ['auth_failed', 'auth'],
  ['network_error', 'offline'],
  ['offline', 'offline'],
])

/** Returns the event that ends an attempt. Null for a success that was already reported. */
export const decideAddAccountTerminal = (back: AddAccountReturn): TelemetryEvent | null => {
  const { ok, cancelled = false } = back
  // The values come from a link, which can contain anything.
  const provider = checkedCode(back.provider) ?? 'unknown'
  const source = back.source || 'deeplink'
  if (ok)
    return back.terminalAlreadyReported
      ? null
      : { name: 'account_add_succeeded', properties: { provider, source } }
  const reason = checkedCode(back.errorCode) ?? (cancelled ? 'cancelled' : 'unknown')
  const sovereignCloud = checkedCode(back.sovereignCloud)
  const mailProvider = checkedCode(back.mailProvider)
  const properties = {
    provider,
    reason,
    cancelled,
    source,
    ...(sovereignCloud && { sovereign_cloud: sovereignCloud }),
    ...(mailProvider && { mail_provider: mailProvider }),
  }
  return { name: 'account_add_failed', properties }
}

export const buildAddAccountFunnelResult = (
  result: Readonly<{
    ok: boolean
    provider?: string | undefined
    reason?: string | undefined
    /** The number of accounts before this one was added. */
    knownAccountCount: number
  }>,
): TelemetryEvent => {
  const { ok, provider, reason, knownAccountCount } = result
  return buildFeatureResult({
    feature: Math.floor(knownAccountCount) > 0 ? 'second_account_add' : 'mailbox_connect',
    surface: 'settings',
    accountProvider: funnelProviderOf(provider),
    ok,
    reason: FUNNEL_REASONS.get(reason) ?? 'error',
  })
}
