// Stops requests for an account whose sign-in has failed, before they reach the network. For Gmail, Outlook
// and IMAP accounts. Counting and blocking are one step, so that exactly one of many refusals that arrive
// together is told that it has blocked the account.

import { isRecent } from '#main/foundation/clock.ts'
import type { AuthBlockReason } from '#shared/types/account.ts'

export type { AuthBlockReason }

/** Limits how often a stale IMAP login is checked. Compared by identity, so the same object must be kept. */
export type ImapVerifyHold = Readonly<{
  parked: boolean
  failures: number
  notBefore: number
  validatedAt?: string
}>

type AccountId = string | null | undefined

/** The state of an account from its first refusal to the next success. */
type Episode = {
  refusals: number
  isBlocked: boolean
  reason?: AuthBlockReason
  blockedAtMs?: number
  wasPrompted: boolean
  hadGoneTeardown: boolean
  hadTenantNotice: boolean
}

const REFUSALS_UNTIL_BLOCK = 3
const IMMEDIATE_BLOCK_REASON: AuthBlockReason = 'account_removed'
const TENANT_PROBE_INTERVAL_MS = 15 * 60 * 1000

const AUTH_BLOCK_REASONS: readonly AuthBlockReason[] = [
  'needs_reauth',
  'account_not_connected',
  'tenant_resource_disabled',
  'account_removed',
]

const episodes = new Map<string, Episode>()
const imapVerifyHolds = new Map<string, ImapVerifyHold>()
const provenLogins = new Set<string>()

const episodeOf = (accountId: string): Episode => {
  const known = episodes.get(accountId)
  if (known) return known
  const episode = {
    refusals: 0,
    isBlocked: false,
    wasPrompted: false,
    hadGoneTeardown: false,
    hadTenantNotice: false,
  }
  episodes.set(accountId, episode)
  return episode
}

/**
 * Whether an error code is a reason for a block: the code of a refused request is the reason of its block.
 */
export const isAuthBlockErrorCode = (code: unknown): code is AuthBlockReason =>
  AUTH_BLOCK_REASONS.some(reason => reason === code)

/** Counts a refusal. Returns true only for the one that has blocked the account. */
export const registerAuthFailure = (
  accountId: AccountId,
  reason: AuthBlockReason = 'needs_reauth',
): boolean => {
  if (!accountId) return false
  if (reason === IMMEDIATE_BLOCK_REASON) return registerTerminalAuthFailure(accountId, reason)
  const episode = episodeOf(accountId)
  expireTenantBlock(episode)
  if (episode.isBlocked) return false
  episode.reason = reason
  episode.refusals += 1
  if (episode.refusals < REFUSALS_UNTIL_BLOCK) return false
  block(episode)
  return true
}

/** Blocks the account at once. Also returns true when it was blocked for another reason before. */
export const registerTerminalAuthFailure = (accountId: AccountId, reason: AuthBlockReason): boolean => {
  if (!accountId) return false
  const episode = episodeOf(accountId)
  const isNews = !episode.isBlocked || episode.reason !== reason
  episode.reason = reason
  if (!episode.isBlocked) block(episode)
  return isNews
}

/** Allows one request after the login was renewed elsewhere. Its first refusal blocks the account again. */
export const grantRetryOnNewCredential = (accountId: AccountId): boolean => {
  const episode = accountId ? episodes.get(accountId) : undefined
  if (!episode?.isBlocked) return false
  allowOneRequest(episode)
  episode.wasPrompted = false
  episode.hadGoneTeardown = false
  return true
}

export const clearAuthFailures = (accountId: AccountId): void => {
  if (!accountId) return
  episodes.delete(accountId)
  imapVerifyHolds.delete(accountId)
  provenLogins.delete(accountId)
}

/**
 * Ends the block of an IMAP account because the backend could log in. The account is marked until the next
 * success, also one of this device.
 */
export const clearForProvenLogin = (accountId: string): void => {
  clearAuthFailures(accountId)
  provenLogins.add(accountId)
}

/** Whether the mail server refuses this device, but not the backend. */
export const isRefusedHereAlone = (accountId: string): boolean =>
  provenLogins.has(accountId) &&
  isAccountAuthBlocked(accountId) &&
  getAuthBlockReason(accountId) === 'needs_reauth'

export const isAccountAuthBlocked = (accountId: AccountId): boolean => {
  const episode = accountId ? episodes.get(accountId) : undefined
  if (episode) expireTenantBlock(episode)
  return episode?.isBlocked ?? false
}

export const authBlockedAccountIds = (): readonly string[] =>
  [...episodes.keys()].filter(accountId => isAccountAuthBlocked(accountId))

export const getAuthBlockReason = (accountId: AccountId): AuthBlockReason | undefined =>
  accountId ? episodes.get(accountId)?.reason : undefined

export const hasPromptedReauth = (accountId: AccountId): boolean =>
  accountId ? (episodes.get(accountId)?.wasPrompted ?? false) : false

export const markPromptedReauth = (accountId: AccountId): void => {
  if (accountId) episodeOf(accountId).wasPrompted = true
}

/** Returns true once per episode, so that one caller removes the account. */
export const claimAccountGoneTeardown = (accountId: AccountId): boolean => claim(accountId, 'hadGoneTeardown')

/** Returns true once per episode, so that one caller notifies the user. */
export const claimTenantBlockNotice = (accountId: AccountId): boolean => claim(accountId, 'hadTenantNotice')

export const getImapVerifyHold = (accountId: AccountId): ImapVerifyHold | undefined =>
  accountId ? imapVerifyHolds.get(accountId) : undefined

export const setImapVerifyHold = (accountId: AccountId, hold: ImapVerifyHold): void => {
  if (accountId) imapVerifyHolds.set(accountId, hold)
}

/**
 * Called when the mailbox closes. Keeps the holds of IMAP checks, or every new sign-in would check a dead
 * login again.
 */
export const resetAuthFailureState = (): void => {
  episodes.clear()
  provenLogins.clear()
}

const claim = (accountId: AccountId, mark: 'hadGoneTeardown' | 'hadTenantNotice'): boolean => {
  if (!accountId) return false
  const episode = episodeOf(accountId)
  if (episode[mark]) return false
  episode[mark] = true
  return true
}

const block = (episode: Episode): void => {
  episode.refusals = REFUSALS_UNTIL_BLOCK
  episode.isBlocked = true
  episode.blockedAtMs = Date.now()
}

const allowOneRequest = (episode: Episode): void => {
  episode.isBlocked = false
  episode.refusals = REFUSALS_UNTIL_BLOCK - 1
  delete episode.blockedAtMs
}

/** Allows one request per interval, since an administrator may unblock the account at any time. */
const expireTenantBlock = (episode: Episode): void => {
  const { isBlocked, reason, blockedAtMs } = episode
  if (!isBlocked || reason !== 'tenant_resource_disabled' || blockedAtMs === undefined) return
  if (!isRecent(blockedAtMs, Date.now(), TENANT_PROBE_INTERVAL_MS)) allowOneRequest(episode)
}
