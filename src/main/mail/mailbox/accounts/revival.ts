// Opens a blocked account again: when its user reconnects it, or when the server's list proves that somebody has. A
// plain list lifts no block, because the server takes longer than this device to notice a dead sign-in.

import {
  clearAuthFailures,
  getAuthBlockReason,
  grantRetryOnNewCredential,
  isAccountAuthBlocked,
} from '#main/mail-api/direct/auth-failure-gate.ts'
import type { Account } from '#shared/types/account.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { forgetDriftStreaks } from '../unread/unread-state.ts'

/**
 * Lifts the block of an account. Its queue stays paused until its next registration, because the new sign-in is still
 * to come.
 */
export const clearAuthFailuresForAccount = (mailbox: MailboxContext, accountId: string): void => {
  const { accounts, bodyPrefetchWorker, log } = mailbox
  clearAuthFailures(accountId)
  const account = accounts.get(accountId)
  if (account) {
    mailbox.unreadCountRefreshGeneration++
    forgetDriftStreaks(mailbox.unread, accountId)
  }
  if (account?.needsReauth) {
    accounts.set(accountId, { ...account, needsReauth: false })
    log.info('clearAuthFailures cleared in-memory needs_reauth', { accountId })
  } else log.debug('clearAuthFailures gate reset', { accountId })
  bodyPrefetchWorker?.resumeAccount(accountId)
  bodyPrefetchWorker?.wake()
}

/** Lifts blocks after a bind. A list that was asked for before the bind leaves this to the next one. */
export const _liftDisconnectBlocksIfBindPending = (
  mailbox: MailboxContext,
  reason: string,
  accounts: readonly Account[],
  wasPendingAtRequest: boolean,
): void => {
  if (!wasPendingAtRequest || !mailbox.disconnectRecheckPending) return
  mailbox.disconnectRecheckPending = false
  for (const { id, platform } of accounts) {
    const blockReason = getAuthBlockReason(id)
    // An IMAP account that was removed can keep its row while its login is gone.
    const isDisproved =
      blockReason === 'account_not_connected' || (blockReason === 'account_removed' && platform !== 'imap')
    if (!isDisproved) continue
    mailbox.log.info('Disconnect block lifted — account listed after bind', {
      accountId: id,
      reason,
      blockReason,
    })
    clearAuthFailuresForAccount(mailbox, id)
  }
}

/** Returns the IMAP accounts that the server has signed in to since an earlier list of this session. */
export const _noteImapValidations = (
  { imapValidatedAtSeen }: MailboxContext,
  listed: readonly Account[],
): ReadonlySet<string> => {
  const revalidated = new Set<string>()
  for (const { id, platform, imapLastValidatedAt: validatedAt } of listed) {
    if (platform !== 'imap' || !validatedAt) continue
    const seenAt = imapValidatedAtSeen.get(id)
    if (seenAt && Date.parse(validatedAt) > Date.parse(seenAt)) revalidated.add(id)
    imapValidatedAtSeen.set(id, validatedAt)
  }
  return revalidated
}

/**
 * Returns the Gmail and Outlook accounts that the server has called signed out, and calls signed in now: somebody has
 * reconnected them, perhaps on another device. A server that has never noticed the lost sign-in proves nothing.
 */
export const _noteServerSignIns = (
  mailbox: MailboxContext,
  listed: readonly Account[],
): ReadonlySet<string> => {
  const { serverSignedOutAccountIds: signedOutIds } = mailbox
  mailbox.serverSignedOutAccountIds = new Set(
    listed.filter(({ needsReauth }) => needsReauth).map(({ id }) => id),
  )
  const signedIn = listed.filter(
    ({ id, platform, needsReauth }) => platform !== 'imap' && !needsReauth && signedOutIds.has(id),
  )
  return new Set(signedIn.map(({ id }) => id))
}

/** Opens accounts again that the server lists after an absence: they were added again somewhere else. */
export const _reviveReappearedAccounts = (
  mailbox: MailboxContext,
  listed: readonly Account[],
  revalidated: ReadonlySet<string>,
): void => {
  const { serverListedAccountIds: previousIds, api, log } = mailbox
  mailbox.serverListedAccountIds = new Set(listed.map(({ id }) => id))
  if (!previousIds) return
  for (const { id, platform } of listed) {
    const isImap = platform === 'imap'
    // Adding an IMAP account always checks its login. Without such a check, it was only missing from one answer.
    if (previousIds.has(id) || (isImap && !revalidated.has(id))) continue
    const isRevived = isImap && api.reviveNativeAccount(id)
    const blockReason = isAccountAuthBlocked(id) ? getAuthBlockReason(id) : undefined
    const isLifted = blockReason === 'account_removed' || blockReason === 'account_not_connected'
    if (!isRevived && !isLifted) continue
    log.info('Account re-listed by the server — treated as re-added', {
      accountId: id,
      nativeRevived: isRevived ? 'yes' : 'no',
      blockLifted: isLifted ? blockReason : 'no',
    })
    if (isLifted) clearAuthFailuresForAccount(mailbox, id)
  }
}

/**
 * Gives paused accounts one more attempt. They make no request, so nothing else would notice a sign-in that was mended
 * elsewhere.
 */
export const _retryRevalidatedAccounts = (
  { api, bodyPrefetchWorker, log }: MailboxContext,
  accounts: readonly Account[],
  revalidated: ReadonlySet<string>,
): readonly Account[] => {
  for (const id of revalidated) bodyPrefetchWorker?.resumeAccount(id)
  return accounts.map(account => {
    const { id } = account
    if (!revalidated.has(id) || getAuthBlockReason(id) !== 'needs_reauth') return account
    if (!grantRetryOnNewCredential(id)) return account
    log.info('Credential re-validated by the server while paused — one retry granted', { accountId: id })
    api.suspendNativeAccount(id)
    bodyPrefetchWorker?.wake()
    return { ...account, needsReauth: false }
  })
}
