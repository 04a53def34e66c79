// Tells in one line under the form what the lookup of an address's mail servers has found.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { ImapConnectDiscoveryState } from './connect-flow-types.ts'

/** Returns that line, or an empty text when there is nothing to say. */
export const discoveryText = (
  { status, domain: lookedUp, result, applied }: ImapConnectDiscoveryState,
  /** The name of the provider that was found. */
  presetName: string | undefined,
): string => {
  const domain = lookedUp ?? ''
  const t = (key: string, values: Readonly<Record<string, string>> = {}): string =>
    i18n.global.t(`settings.accounts.imapConnect.discovery.${key}`, { domain, ...values })
  if (status === 'loading') return t('looking')
  if (status === 'idle' || !result) return ''
  const { kind, hostedBy, oauthProvider } = result
  if (kind === 'custom' && applied) {
    if (!result.imap || !result.smtp) return t('partial')
    return hostedBy ? t('foundHosted', { hostedBy }) : t('found')
  }
  if (kind === 'preset' && presetName) return t('preset', { provider: presetName })
  if (kind === 'oauth' && oauthProvider) {
    const provider = oauthProvider === 'google' ? 'Google' : 'Microsoft'
    return t('oauth', { provider, hostedBy: hostedBy ?? provider })
  }
  return kind === 'unsupported' && hostedBy ? t('unsupported', { hostedBy }) : ''
}
