// Guesses the mail provider from the address with which somebody has signed in.

import { emailDomain, GMAIL_DOMAINS, isConsumerMsaAddress } from '#shared/mail/addresses.ts'

export type SuggestedProvider = 'google' | 'outlook'

/** Returns the provider, or null, also for addresses of companies: their domain does not say who keeps their mail. */
export const suggestedOAuthProviderFor = (email: unknown): SuggestedProvider | null => {
  const address = typeof email === 'string' ? email.trim() : ''
  const [name, domainPart, ...more] = address.split('@')
  if (!name || !domainPart || more.length > 0) return null
  const domain = emailDomain(address)
  if (GMAIL_DOMAINS.some(gmail => gmail === domain)) return 'google'
  return isConsumerMsaAddress({ email: address }) ? 'outlook' : null
}

const PROVIDER_LABELS = { google: 'Gmail', outlook: 'Outlook' } as const

export const suggestedProviderLabel = (provider: SuggestedProvider | null): string =>
  provider ? PROVIDER_LABELS[provider] : ''
