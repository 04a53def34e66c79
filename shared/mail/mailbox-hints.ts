// Decides whether a connected account gets the one hint that its mailbox looks empty, or that its mail
// arrives elsewhere.

import { isConsumerMsaAddress } from './addresses.ts'

/** After this many probes with an unknown answer, an account is not probed again until something changes. */
export const MAILBOX_HINT_UNKNOWN_ATTEMPT_LIMIT = 5

export const MAILBOX_HINT_CLEAN_BASES = [
  'non_outlook',
  'enterprise_account_type',
  'consumer_address',
  'inbox_has_mail',
] as const

export const MAILBOX_HINT_KINDS = [
  'generic_empty',
  'shadow_msa',
  'hosted_elsewhere',
  'alias_elsewhere',
] as const

export type MailboxHintCleanBasis = (typeof MAILBOX_HINT_CLEAN_BASES)[number]
export type MailboxHintKind = (typeof MAILBOX_HINT_KINDS)[number]
/** Whether the hint names the provider that has the mail, and can lead there. */
export const namesProvider = (kind: MailboxHintKind): boolean =>
  kind === 'hosted_elsewhere' || kind === 'alias_elsewhere'

export type MailboxHintAccountType = 'personal' | 'enterprise'

export type MailboxHintEvidence = Readonly<{
  basis: MailboxHintCleanBasis
  accountType?: MailboxHintAccountType
}>

export type MailboxHintEntry = Readonly<{
  /** Absent while nothing but unknown probes have been counted. */
  verdict?: 'clean' | 'warned'
  evidence?: MailboxHintEvidence
  warnedKind?: MailboxHintKind
  /** Whether the one later look for another provider has been used up. */
  hostedElsewhereChecked?: boolean
  unknownAttempts?: number
}>

type AccountAddress = Readonly<{ email?: string | undefined; displayEmail?: string | undefined }>

type InboxFacts = Readonly<{
  inboxPresent: boolean
  inboxTotalCountKnown: boolean
  inboxTotalCount?: number | undefined
}>

type AccountFacts = AccountAddress &
  Readonly<{ platform: string; accountType?: MailboxHintAccountType | undefined }>

type AccountHealth = Readonly<{
  needsReauth?: boolean | undefined
  suspended?: boolean | undefined
  isConnected?: boolean | undefined
  hasEmailScope?: boolean | undefined
}>

export type MailboxHintInput = InboxFacts &
  Readonly<{
    account: AccountFacts & AccountHealth
    mailboxState?: 'empty' | 'not_empty' | 'unknown' | undefined
    /**
     * The provider that receives the account's mail. Null when the server answered and named none; absent
     * when it did not answer.
     */
    mailProvider?: string | null | undefined
  }>

export type MailboxHintDecision =
  | Readonly<{
      action: 'retry'
      reason: 'degraded' | 'state_unknown' | 'account_type_unknown' | 'inbox_not_ready'
    }>
  | Readonly<{ action: 'warn'; kind: MailboxHintKind }>
  | Readonly<{ action: 'clean'; basis: MailboxHintCleanBasis }>

export const isProviderId = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z0-9_]{1,32}$/.test(value)

/** Returns the number of messages in the inbox, or undefined when it can't be relied on. */
export const usableInboxCount = (inbox: InboxFacts): number | undefined => {
  const { inboxPresent, inboxTotalCountKnown, inboxTotalCount: count } = inbox
  return inboxPresent && inboxTotalCountKnown && Number.isInteger(count) && Number(count) >= 0
    ? count
    : undefined
}

export const isDegradedAccount = (account: AccountHealth): boolean =>
  account.needsReauth === true ||
  account.suspended === true ||
  account.isConnected === false ||
  account.hasEmailScope === false

/**
 * Chooses the hint. The order matters: an empty consumer account never waits for its account type, and a
 * named provider outranks the inbox.
 */
export const decideMailboxHint = (input: MailboxHintInput): MailboxHintDecision => {
  const { account, mailboxState } = input
  if (isDegradedAccount(account)) return { action: 'retry', reason: 'degraded' }
  if (mailboxState !== 'empty' && mailboxState !== 'not_empty')
    return { action: 'retry', reason: 'state_unknown' }
  return mailboxState === 'empty' ? decideEmpty(input) : decideFilled(input)
}

const decideEmpty = ({ account, mailProvider }: MailboxHintInput): MailboxHintDecision => {
  if (account.platform !== 'outlook' || isConsumerMsaAddress(account))
    return { action: 'warn', kind: 'generic_empty' }
  if (!account.accountType) return { action: 'retry', reason: 'account_type_unknown' }
  if (account.accountType === 'enterprise') return { action: 'warn', kind: 'generic_empty' }
  return { action: 'warn', kind: isProviderId(mailProvider) ? 'hosted_elsewhere' : 'shadow_msa' }
}

const decideFilled = (input: MailboxHintInput): MailboxHintDecision => {
  const { account, mailProvider } = input
  if (account.platform !== 'outlook') return { action: 'clean', basis: 'non_outlook' }
  if (!account.accountType) return { action: 'retry', reason: 'account_type_unknown' }
  if (account.accountType === 'enterprise') return { action: 'clean', basis: 'enterprise_account_type' }
  if (isConsumerMsaAddress(account)) return { action: 'clean', basis: 'consumer_address' }
  if (isProviderId(mailProvider)) return { action: 'warn', kind: 'alias_elsewhere' }
  const count = usableInboxCount(input)
  if (count === undefined) return { action: 'retry', reason: 'inbox_not_ready' }
  return count === 0 ? { action: 'warn', kind: 'shadow_msa' } : { action: 'clean', basis: 'inbox_has_mail' }
}

/** Whether a clean verdict rested on the account type and an empty inbox now contradicts it. */
export const isMailboxHintVerdictStale = (
  entry: MailboxHintEntry,
  account: AccountFacts & InboxFacts,
): boolean =>
  entry.verdict === 'clean' &&
  (entry.evidence === undefined || entry.evidence.basis === 'enterprise_account_type') &&
  account.platform === 'outlook' &&
  account.accountType !== 'enterprise' &&
  !isConsumerMsaAddress(account) &&
  usableInboxCount(account) === 0

/** Whether a decided account may still get the one later look for another provider. */
export const isMailboxHintVerdictUpgradable = (entry: MailboxHintEntry, account: AccountFacts): boolean =>
  entry.verdict !== undefined &&
  entry.warnedKind !== 'hosted_elsewhere' &&
  entry.warnedKind !== 'alias_elsewhere' &&
  entry.hostedElsewhereChecked !== true &&
  account.platform === 'outlook' &&
  account.accountType === 'personal' &&
  !isConsumerMsaAddress(account)
