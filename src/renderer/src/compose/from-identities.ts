// The addresses that a message can be sent from, and which of them a composer starts with.

import { accountDisplayEmail, canonicalPlatform, type ProviderKind } from '#shared/mail/account-ids.ts'
import { bareAddressOf, isSameMailbox } from '#shared/mail/addresses.ts'
import { deriveSelfAddresses, identityDisplayName } from '#shared/mail/identities.ts'
import { listOf, textOf } from '#shared/outside-values.ts'
import type { Account, SendAsIdentity } from '#shared/types/account.ts'
import type { ComposerMode } from '#shared/types/compose.ts'

export type FromIdentityOption = Readonly<{
  /** The owner's id, "::" and the address in lower case. */
  id: string
  email: string
  platform: string | null
  avatar: string | null
  source: SendAsIdentity['source']
  isPrimary: boolean
  sendCapability: NonNullable<SendAsIdentity['sendCapability']>
  providerDefault: boolean
  /** The user's saved default for this account. */
  isPreferred: boolean
  displayName: string
  verified: boolean
  groupKind: NonNullable<SendAsIdentity['groupKind']> | null
  learnedOutcome: NonNullable<SendAsIdentity['learnedOutcome']> | null
  ownerAccountId: string | null
  ownerAccountEmail: string | null
}>

type Options = readonly FromIdentityOption[]
type Accounts = readonly (Account | null | undefined)[] | null | undefined
type OptionalText = string | null | undefined

export type FromSection = Readonly<{ key: 'verified' | 'groups'; options: Options }>

/** What a message tells about the mailbox that it belongs to. */
export type IdentityHint = Readonly<
  Partial<Record<'account_id' | 'accountId' | 'account_email' | 'platform' | 'from_address', OptionalText>>
>

/** A message that is answered or forwarded: whose it is, who wrote it, and to whom it went. */
export type Delivery = Readonly<{
  options: Options
  ownerAccountId: OptionalText
  originFrom?: OptionalText
  originTo?: readonly string[] | null | undefined
  originCc?: readonly string[] | null | undefined
}>

const PLATFORM_TAGS: Readonly<Record<ProviderKind, string>> = {
  gmail: 'Gmail',
  outlook: 'Outlook',
  imap: 'IMAP',
}

const fold = (text: OptionalText): string => textOf(text).trim().toLowerCase()

export const buildFromIdentities = (accounts: Accounts): Options => {
  const options = new Map<string, FromIdentityOption>()
  for (const account of accounts ?? []) {
    if (!account) continue
    for (const identity of identitiesOf(account)) {
      const option = toOption(account, identity)
      if (option.email && !options.has(option.id)) options.set(option.id, option)
    }
  }
  return [...options.values()]
}

const identitiesOf = (account: Account): readonly SendAsIdentity[] =>
  account.sendAs?.length
    ? account.sendAs
    : [{ address: accountDisplayEmail(account), displayName: '', source: 'primary', verified: true }]

const toOption = (account: Account, identity: SendAsIdentity): FromIdentityOption => {
  const isPrimary = identity.source === 'primary'
  const capability = identity.sendCapability ?? (isPrimary || identity.verified ? 'supported' : 'unknown')
  return {
    id: `${textOf(account.id)}::${fold(identity.address)}`,
    email: textOf(identity.address).trim(),
    platform: account.platform || null,
    avatar: account.avatar || null,
    source: identity.source,
    isPrimary,
    sendCapability: identity.learnedOutcome === 'denied' ? 'unsupported' : capability,
    providerDefault: identity.providerDefault === true,
    isPreferred: fold(identity.address) === fold(account.preferredFromAddress),
    displayName: identityDisplayName(identity, isPrimary, account),
    verified: identity.verified !== false,
    groupKind: identity.groupKind ?? null,
    learnedOutcome: identity.learnedOutcome ?? null,
    ownerAccountId: account.id || null,
    ownerAccountEmail: account.email || null,
  }
}

/** The options of all accounts, and the addresses that a reply to all from one of them leaves out. */
export const buildComposeIdentityContext = ({
  accounts,
  selfAccountId,
}: Readonly<{ accounts: Accounts; selfAccountId?: OptionalText }>) => ({
  options: buildFromIdentities(accounts),
  selfAddrs: selfAccountId
    ? deriveSelfAddresses(accounts?.find(account => account?.id === selfAccountId))
    : [],
})

/** The sections of the From menu. Groups that the user may not be allowed to send as stand apart. */
export const partitionFromOptions = (options: Options): readonly FromSection[] => {
  const isDoubtfulGroup = ({ source, verified, learnedOutcome }: FromIdentityOption) =>
    source === 'group' && (!verified || learnedOutcome === 'denied')
  const sections: readonly FromSection[] = [
    { key: 'verified', options: options.filter(option => !isDoubtfulGroup(option)) },
    { key: 'groups', options: options.filter(isDoubtfulGroup) },
  ]
  return sections.filter(section => section.options.length > 0)
}

const ownedBy = (options: Options, accountId: OptionalText): Options =>
  accountId ? options.filter(({ ownerAccountId }) => ownerAccountId === accountId) : []

/** The senders that are offered in this mode: only a new message can change its account. */
export const scopeFromOptionsForMode = (
  options: Options,
  mode: ComposerMode,
  ownerAccountId: OptionalText,
): Options => (mode === 'new' ? options : ownedBy(options, ownerAccountId))

export const canPreferFromOption = (option: FromIdentityOption): boolean =>
  option.verified &&
  option.source !== 'group' &&
  option.sendCapability !== 'unsupported' &&
  option.ownerAccountId !== null

/** The default sender of one account. The user may since have lost the right to send from the saved default. */
export const resolveDefaultFromOption = (pool: Options): FromIdentityOption | null => {
  const allowed = pool.filter(({ sendCapability }) => sendCapability !== 'unsupported')
  return (
    allowed.find(option => option.isPreferred) ??
    allowed.find(option => option.providerDefault) ??
    pool.find(option => option.isPrimary) ??
    pool[0] ??
    null
  )
}

/**
 * The sender with which a composer starts. The most exact thing that the hint tells about an account decides. Without
 * any, it is the first account.
 */
export const resolveInitialFromOption = (
  options: Options,
  hint?: IdentityHint | null,
): FromIdentityOption | null => {
  const having = (
    pool: Options,
    field: 'ownerAccountId' | 'ownerAccountEmail' | 'platform' | 'email',
    value: OptionalText,
  ) => (fold(value) ? pool.filter(option => fold(option[field]) === fold(value)) : [])
  const ofOwnerEmail = having(options, 'ownerAccountEmail', hint?.account_email)
  const pools = [
    having(options, 'ownerAccountId', hint?.account_id || hint?.accountId),
    having(ofOwnerEmail, 'platform', hint?.platform),
    ofOwnerEmail,
    having(options, 'email', hint?.from_address),
    options.filter(({ ownerAccountId }) => ownerAccountId === options[0]?.ownerAccountId),
  ]
  const pool = pools.find(({ length }) => length > 0) ?? []
  return having(pool, 'email', hint?.from_address)[0] ?? resolveDefaultFromOption(pool)
}

const findOwnAmong = (
  { options, ownerAccountId }: Delivery,
  people: readonly OptionalText[],
): FromIdentityOption | null => {
  const eligible = ownedBy(options, ownerAccountId).filter(
    option => option.groupKind === null && canPreferFromOption(option),
  )
  for (const person of people) {
    const own =
      eligible.find(({ email }) => fold(email) === bareAddressOf(person)) ??
      eligible.find(({ email }) => isSameMailbox(email, person))
    if (own) return own
  }
  return null
}

/** The address of the user to which the message was sent: a reply starts from that alias. */
export const resolveAddressedFromOption = (delivery: Delivery): FromIdentityOption | null =>
  findOwnAmong(delivery, [...listOf(delivery.originTo), ...listOf(delivery.originCc)])

export const resolveAddressedAlias = (delivery: Delivery): string | null =>
  resolveAddressedFromOption(delivery)?.email ?? null

const resolveOwnerDefault = ({ options, ownerAccountId }: Delivery): FromIdentityOption | null =>
  resolveDefaultFromOption(ownedBy(options, ownerAccountId))

/**
 * The sender of a further message to the same people, who know the user by the address that received or wrote the last
 * one.
 */
export const resolveDeliveredFromOption = (delivery: Delivery): FromIdentityOption | null =>
  resolveAddressedFromOption(delivery) ??
  findOwnAmong(delivery, [delivery.originFrom]) ??
  resolveOwnerDefault(delivery)

/** The sender of a forward, which starts like a new message while its own account is open. */
export const resolveForwardFromOption = (
  delivery: Delivery & Readonly<{ openAccountId?: OptionalText }>,
): FromIdentityOption | null =>
  delivery.openAccountId === delivery.ownerAccountId
    ? resolveOwnerDefault(delivery)
    : resolveDeliveredFromOption(delivery)

/**
 * The address to send with a message. The primary one goes without saying, except to overwrite the From that a server's
 * draft has stored.
 */
export const fromAddressForSend = (
  option: Pick<FromIdentityOption, 'email' | 'isPrimary'> | null | undefined,
  serverDraftId: OptionalText,
): string | undefined => (option && (!option.isPrimary || serverDraftId) ? option.email : undefined)

/** The addresses, in lower case, that the user has at more than one provider. */
export const ambiguousFromAddresses = (options: Options): ReadonlySet<string> => {
  const firstProviders = new Map<string, ProviderKind>()
  const ambiguous = new Set<string>()
  for (const option of options) {
    const [address, provider] = [fold(option.email), canonicalPlatform(option.platform)]
    if (!address || !provider) continue
    if (!firstProviders.has(address)) firstProviders.set(address, provider)
    else if (firstProviders.get(address) !== provider) ambiguous.add(address)
  }
  return ambiguous
}

export const platformTagForFromOption = (
  option: FromIdentityOption,
  ambiguous: ReadonlySet<string>,
): string => {
  const provider = canonicalPlatform(option.platform)
  return provider && ambiguous.has(fold(option.email)) ? PLATFORM_TAGS[provider] : ''
}

/**
 * Whether the draft may belong to this account. False only when the account's addresses are known and the draft's From
 * is none of them.
 */
export const accountOwnsDraftFrom = (
  account: Pick<Account, 'email' | 'sendAs'>,
  from: OptionalText,
): boolean => {
  const address = bareAddressOf(from)
  if (!address || address === fold(account.email) || !account.sendAs?.length) return true
  return account.sendAs.some(identity => fold(identity.address) === address)
}
