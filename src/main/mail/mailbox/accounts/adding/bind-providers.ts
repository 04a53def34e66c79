// The providers whose accounts are added in the browser (a "bind"), with their names and the permissions to ask for.

import type { BindProvider } from '#main/session/bind/add-mailbox-attempt.ts'

export const BIND_PROVIDERS = {
  google: { serverName: 'google', platform: 'gmail', scopes: 'gmail,calendar,contacts_readonly' },
  outlook: { serverName: 'microsoft', platform: 'outlook', scopes: 'email,calendar,contacts' },
} as const satisfies Record<BindProvider, object>

const PROVIDERS: readonly BindProvider[] = ['google', 'outlook']

export const providerOfPlatform = (platform: string | undefined): BindProvider | undefined =>
  PROVIDERS.find(provider => BIND_PROVIDERS[provider].platform === platform)

export const providerOfServerName = (name: string | undefined): BindProvider | undefined =>
  PROVIDERS.find(provider => BIND_PROVIDERS[provider].serverName === name)
