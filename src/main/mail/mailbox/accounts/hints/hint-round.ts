// Decides, with one request for all accounts, about which of them the user gets a hint that no mail arrives there.
// Deciding is not showing: only the window's acknowledgement records that the user was warned.

import { randomUUID } from 'node:crypto'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { accountDisplayEmail, canonicalPlatform } from '#shared/mail/account-ids.ts'
import {
  decideMailboxHint,
  isDegradedAccount,
  isMailboxHintVerdictStale,
  MAILBOX_HINT_UNKNOWN_ATTEMPT_LIMIT,
  type MailboxHintDecision,
  type MailboxHintKind,
  namesProvider,
} from '#shared/mail/mailbox-hints.ts'
import type { Account, MailboxStats } from '#shared/types/account.ts'
import { captureSessionLease } from '../../leases.ts'
import type { MailboxContext } from '../../mailbox-context.ts'
import { listKnownAccounts } from '../lookups.ts'
import { accountFactsOf, inboxFactsOf, isUndecided } from './hint-facts.ts'

type Round = Readonly<{ mailbox: MailboxContext; userId: string; accountsProbed: number }>

/**
 * Clears outdated verdicts, then sends one request if at least one account is worth it. The answer
 * is used for every account in it, not just for those that caused the request.
 */
export const _runMailboxHintRound = async (mailbox: MailboxContext): Promise<void> => {
  const { api, userId, log } = mailbox
  if (userId === null) return
  // Taken before the request, so that a change of session during the wait can be noticed.
  const isSameSession = captureSessionLease(mailbox)
  // Must run before the filter below, which reads the same entries: an account with an outdated
  // verdict could otherwise pass for decided.
  for (const account of mailbox.accounts.values()) forgetStaleVerdict(mailbox, userId, account)

  const initiators = listKnownAccounts(mailbox).filter(account => isWorthProbing(mailbox, userId, account))
  if (initiators.length === 0) return
  // A failed request charges no account an attempt, so a later round can ask again.
  const probe = await api.listAccountsWithMailboxStats().catch(error => {
    log.warn('mailboxHint probe failed', { initiators: initiators.length, reason: error })
    return null
  })
  if (!probe) return
  // The verdicts would otherwise be recorded for a user whose session has ended.
  if (!isSameSession()) return log.info('mailboxHint probe discarded cause:session_changed')

  const round = { mailbox, userId, accountsProbed: probe.accounts.length }
  for (const probed of probe.accounts) judgeAccount(round, probed, probe.stats[probed.id])
}

/**
 * Errors are caught for each account, so that one unreadable entry stops neither the other
 * accounts nor the round.
 */
const forgetStaleVerdict = ({ config, log }: MailboxContext, userId: string, account: Account): void => {
  try {
    const entry = config.getMailboxHintEntry(userId, account.id)
    const facts = { ...accountFactsOf(account), ...inboxFactsOf(account) }
    if (!entry || !isMailboxHintVerdictStale(entry, facts)) return
    config.clearMailboxHintForAccount(userId, account.id)
    const basis = entry.evidence?.basis ?? 'legacy'
    const accountType = account.accountType ?? 'absent'
    log.info('mailboxHint verdict invalidated', { accountId: account.id, basis, accountType })
    trackEvent('mail_mailbox_hint_ledger_invalidated', {
      basis,
      account_type: accountType,
      platform: platformTagOf(account),
    })
  } catch (error) {
    log.warn('mailboxHint invalidate failed', { accountId: account.id, reason: error })
  }
}

/**
 * An account that has used up its attempts causes no request, but `judgeAccount` does not check
 * that limit, so it can still be judged when another account causes one.
 */
const isWorthProbing = (mailbox: MailboxContext, userId: string, account: Account): boolean => {
  const entry = mailbox.config.getMailboxHintEntry(userId, account.id)
  return (
    !isDegradedAccount(account) &&
    isUndecided(entry, account) &&
    (entry?.unknownAttempts ?? 0) < MAILBOX_HINT_UNKNOWN_ATTEMPT_LIMIT &&
    !hasQueuedHint(mailbox, account.id)
  )
}

const judgeAccount = (round: Round, probed: Account, stats: MailboxStats | undefined): void => {
  const { mailbox, userId } = round
  const entry = mailbox.config.getMailboxHintEntry(userId, probed.id)
  // Checked again, because the entry or the queue may have changed during the request, and the
  // answer also has accounts that did not pass the filter.
  if (!isUndecided(entry, probed) || hasQueuedHint(mailbox, probed.id)) return
  const account = mailbox.accounts.get(probed.id)
  // An account that is not registered has no inbox facts to judge by. It is charged no attempt.
  if (!account) {
    trackProbe(round, probed, { result: 'retry', retry_reason: 'not_in_snapshot' })
    return
  }
  const mailProvider = stats?.mailProvider
  // Folders and state come from the registered account, and only the account type is taken from
  // the fresh answer.
  const decision = decideMailboxHint({
    account: { ...accountFactsOf(account), accountType: probed.accountType },
    mailboxState: stats?.state,
    mailProvider,
    ...inboxFactsOf(account),
  })
  // An entry with a verdict gets this far only if a named provider could still change it, so the
  // branches after this one are for first verdicts.
  if (entry?.verdict) settleProviderRecheck(round, account, decision, mailProvider)
  else if (decision.action === 'warn') queueHint(round, account, decision.kind, mailProvider)
  else if (decision.action === 'retry') noteRetry(round, account, decision.reason)
  else {
    const { accountType } = probed
    const evidence = { basis: decision.basis, ...(accountType && { accountType }) }
    // Recorded at once, since there is no hint that a window would have to acknowledge.
    mailbox.config.recordMailboxHintVerdict(userId, account.id, 'clean', evidence)
    trackProbe(round, account, { result: 'clean' })
  }
}

/**
 * Notes that an account could not be judged. Only a provider that cannot measure the account uses up one of its
 * attempts: a later account list settles the other reasons.
 */
const noteRetry = (round: Round, account: Account, reason: string): void => {
  const { config, log } = round.mailbox
  // The charge reports whether the limit is now reached, and it is made for this one reason only.
  if (reason === 'state_unknown' && config.chargeMailboxHintUnknown(round.userId, account.id))
    log.info('mailboxHint gave up', { accountId: account.id, reason: 'state_unknown_budget' })
  trackProbe(round, account, { result: 'retry', retry_reason: reason })
}

/**
 * Judges a decided account once more, when its provider can be named. A server without an answer must not use up this
 * one re-check.
 */
const settleProviderRecheck = (
  round: Round,
  account: Account,
  decision: MailboxHintDecision,
  mailProvider: MailboxStats['mailProvider'],
): void => {
  const { config } = round.mailbox
  if (decision.action === 'warn' && namesProvider(decision.kind))
    queueHint(round, account, decision.kind, mailProvider)
  else if (mailProvider === null || (mailProvider && decision.action !== 'retry'))
    config.markMailboxHintHostedElsewhereChecked(round.userId, account.id)
  else config.chargeMailboxHintUnknown(round.userId, account.id)
}

const queueHint = (
  round: Round,
  account: Account,
  kind: MailboxHintKind,
  mailProvider: MailboxStats['mailProvider'],
): void => {
  const { hints, sendToRenderers } = round.mailbox
  const hint = {
    deliveryId: randomUUID(),
    accountId: account.id,
    displayEmail: accountDisplayEmail(account),
    platform: account.platform,
    kind,
    ...(namesProvider(kind) && mailProvider && { mailProvider }),
  }
  // The hint must be in the queue before the event goes out, because the event carries no data and
  // only tells the windows that something is pending.
  hints.pending = [...hints.pending, hint]
  sendToRenderers('mail', 'onMailboxHintPending', undefined)
  trackProbe(round, account, { result: 'warn', kind })
}

/**
 * A queued hint leaves the account without a new verdict until it is acknowledged, so without this
 * check each round could queue another one.
 */
const hasQueuedHint = ({ hints }: MailboxContext, accountId: string): boolean =>
  hints.pending.some(hint => hint.accountId === accountId)

const platformTagOf = ({ platform }: Account): string => canonicalPlatform(platform) ?? 'other'

/**
 * `accounts_probed` is the size of the whole answer and so is the same in all events of a round.
 */
const trackProbe = (round: Round, account: Account, outcome: Readonly<Record<string, string>>): void =>
  trackEvent('mail_mailbox_hint_probe', {
    ...outcome,
    platform: platformTagOf(account),
    accounts_probed: round.accountsProbed,
  })
