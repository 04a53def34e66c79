// The names of the provider at which an address really receives its mail. The backend reports it when the account
// that the user connects is not that place.

import { requestSettings } from '#renderer/core/shell-requests.ts'

const NAME_KEYS: ReadonlyMap<string, string> = new Map([
  ['google', 'mail.providerName.google'],
  ['gmail', 'mail.providerName.google'],
  ['icloud', 'mail.providerName.icloud'],
  ['yahoo', 'mail.providerName.yahoo'],
  ['naver', 'mail.providerName.naver'],
  ['daum', 'mail.providerName.daum'],
  ['kakao', 'mail.providerName.kakao'],
])

/** The message key of the provider's name. Null for a provider without one. */
export const mailProviderNameKey = (mailProvider: string | undefined): string | null =>
  NAME_KEYS.get(mailProvider ?? '') ?? null

export const openAddMailbox = (mailProvider: string | undefined): void =>
  requestSettings('accounts', { addMailbox: { mailProvider } })
