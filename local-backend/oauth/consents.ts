// Replaces the provider's consent page: the user picks a sample mailbox or denies access, and a link leads
// back to the application.

import { sameEmail } from '#shared/mail/addresses.ts'
import type { Answer } from '../answers.ts'
import { htmlPage } from '../http/html-page.ts'
import { randomText } from '../http/random-text.ts'
import { accountTroubles, calendarTroubles, missingPermissions } from '../mail/accounts.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import { furtherAddressOf } from '../sample/identities.ts'
import type { UserStore } from '../store/user-store.ts'

export const OAUTH_PROVIDERS = {
  google: { name: 'Google', platform: 'gmail' },
  microsoft: { name: 'Microsoft', platform: 'outlook' },
} as const

export type OauthProvider = keyof typeof OAUTH_PROVIDERS

type ConsentRequest = Readonly<{
  providerName: string
  addresses: readonly string[]
  expiresAt: number
  /** What the page asks for when the consent is not for a mailbox. */
  purpose?: Readonly<{ title: string; text: string }> | undefined
  /**
   * Runs once, with the address that the user has allowed, or undefined after a denial. Returns the link back
   * to the application.
   */
  decide(address: string | undefined): string
}>

type Consent = ConsentRequest & { link?: string }

/** Changes to the consent pages that a test can make. */
type ConsentScript = {
  /** Whether the last page lacks the link back to the application. */
  losesLink?: boolean
  /** The requests that bind a mailbox answer 404, as an older backend does. */
  lacksBind?: boolean
  /** The error code with which an otherwise valid redeem is refused. */
  refusal?: string
}

export const CONSENT_LIFE_MS = 5 * 60_000
export const CONSENT_PATH = '/oauth/consent'

export const consentScript = (): ConsentScript => ({})

export const consents = () => {
  const open = new Map<string, Consent>()
  const forgetExpired = () => {
    for (const [token, { expiresAt }] of open) if (expiresAt <= Date.now()) open.delete(token)
  }
  return {
    /** Returns the secret that stands in the address of the consent page. */
    ask(request: ConsentRequest): string {
      forgetExpired()
      const token = randomText()
      open.set(token, { ...request })
      return token
    },
    find(token: string): Consent | undefined {
      forgetExpired()
      return open.get(token)
    },
  }
}

/**
 * Lists the mailboxes to choose from: the hinted one if the provider has it, otherwise a new one and those
 * that the user has removed.
 */
export const offeredAddresses = (
  store: UserStore,
  provider: OauthProvider,
  hint?: string,
): readonly string[] => {
  if (!store.sample) return []
  const { platform } = OAUTH_PROVIDERS[provider]
  const { all, known } = store.of(mailboxes)
  const own = known.filter(mailbox => mailbox.provider === platform && !mailbox.sharedThrough)
  const hinted = own.find(({ owner }) => sameEmail(owner.address, hint))
  if (hinted) return [hinted.owner.address]
  const removed = own.filter(mailbox => !all.includes(mailbox))
  return [furtherAddressOf(platform, own.length), ...removed.map(({ owner }) => owner.address)]
}

/** Adds a mailbox, restores a removed one, or repairs one whose consent was lost or incomplete. */
export const connectMailbox = (store: UserStore, provider: OauthProvider, address: string): void => {
  if (!store.sample) throw new Error('Only a user with sample mail has such mailboxes')
  const { platform } = OAUTH_PROVIDERS[provider]
  const mail = store.of(mailboxes)
  const { accountId } =
    mail.known.find(({ provider, owner }) => provider === platform && owner.address === address) ??
    mail.add(store.sample.furtherMailbox(platform, address))
  mail.reconnect(accountId)
  for (const shared of mail.known) if (shared.sharedThrough === address) mail.reconnect(shared.accountId)
  store.of(accountTroubles).delete(accountId)
  store.of(calendarTroubles).delete(accountId)
  store.of(missingPermissions).delete(accountId)
}

/** Lists connected mailboxes for which the user has not given all permissions. */
export const incompleteAddresses = (store: UserStore, provider: OauthProvider): readonly string[] =>
  store
    .of(mailboxes)
    .all.filter(mailbox => mailbox.provider === OAUTH_PROVIDERS[provider].platform)
    .filter(({ accountId }) => store.of(missingPermissions).get(accountId) !== undefined)
    .map(({ owner }) => owner.address)

export const consentPage = (
  token: string,
  { providerName: name, addresses, purpose }: ConsentRequest,
): Answer => {
  const { title, text: aim } = purpose ?? {
    title: `Connect a ${name} mailbox`,
    text: 'read, send and sort the mail of a sample mailbox',
  }
  const text =
    addresses.length > 0
      ? `This is a local sample, and ${name} is not asked. Vedovud wants to ${aim}.`
      : `This is a local server, and ${name} is not asked. Only IMAP mailboxes work here. Go back with “Deny”, and add the same mailbox with “Any other mailbox (IMAP)”.`
  const allowing = addresses.map(address => ({
    text: `Allow ${address}`,
    address: `${CONSENT_PATH}/${token}/allow?${new URLSearchParams({ address })}`,
  }))
  return htmlPage(title, text, [...allowing, { text: 'Deny', address: `${CONSENT_PATH}/${token}/deny` }])
}
