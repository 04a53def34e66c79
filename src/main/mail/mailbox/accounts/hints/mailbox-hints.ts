// Tells the user once about an account that receives no mail, because it shows an empty inbox and no reason. Changes of
// the registry start a round of decisions, and a hint stays queued until a window says that it has shown it.

import type { Account } from '#shared/types/account.ts'
import type { MailboxHint } from '#shared/types/mailbox-hint.ts'
import type { MailboxContext } from '../../mailbox-context.ts'
import { hasInboxArrived, hasRecovered, isUndecided } from './hint-facts.ts'
import { _runMailboxHintRound } from './hint-round.ts'
import { createMailboxHintState, type MailboxHintState } from './hint-state.ts'

type Registry = ReadonlyMap<string, Account>

/** Returns the oldest hint. It stays queued, so a window that reloads gets it again. */
export const peekMailboxHint = ({ hints }: MailboxContext): MailboxHint | null => hints.pending[0] ?? null

/** Records that a hint was shown. False for one that is not queued, such as one of an earlier user. */
export const ackMailboxHint = (
  { hints, userId, config, log }: MailboxContext,
  deliveryId: string,
): boolean => {
  const shown = hints.pending.find(hint => hint.deliveryId === deliveryId)
  if (!shown || userId === null) return false
  hints.pending = hints.pending.filter(hint => hint !== shown)
  config.recordMailboxHintVerdict(userId, shown.accountId, 'warned', undefined, shown.kind)
  log.info('mailboxHint acked', { accountId: shown.accountId, kind: shown.kind })
  return true
}

/** Runs a step whose failure must not end the registration, removal or closing that it belongs to. */
export const _runMailboxHintStep = ({ log }: MailboxContext, name: string, step: () => unknown): void => {
  try {
    step()
  } catch (error) {
    log.warn('mailboxHint step failed', { step: name, reason: error })
  }
}

export const _noteMailboxHintInputs = (mailbox: MailboxContext, previous: Registry, next: Registry): void => {
  const { config, hints, userId } = mailbox
  // A stored account has no counted inbox, so otherwise every start would give the attempts back.
  const hasBecomeReady = (before: Account, now: Account) =>
    hasRecovered(before, now) || (hints.hasSeenFirstRefresh && hasInboxArrived(before, now))
  const reasons = new Set<string>()
  if (next.keys().some(accountId => !previous.has(accountId))) reasons.add('membership')
  for (const [accountId, before] of previous) {
    const account = next.get(accountId)
    if (!account) _dropMailboxHintsForAccount(mailbox, accountId)
    if (!account || !hasBecomeReady(before, account)) continue
    if (userId !== null && isUndecided(config.getMailboxHintEntry(userId, accountId), account))
      config.resetMailboxHintUnknownAttempts(userId, accountId)
    reasons.add('readiness')
  }
  if (reasons.size > 0) _bumpMailboxHintRevision(mailbox, [...reasons].join('+'))
}

/** Starts a round after the server's first list, because stored accounts are no news to the registry. */
export const noteAccountsRefreshed = (mailbox: MailboxContext): void => {
  if (mailbox.hints.hasSeenFirstRefresh) return
  mailbox.hints.hasSeenFirstRefresh = true
  _runMailboxHintStep(mailbox, 'first_refresh', () => _bumpMailboxHintRevision(mailbox, 'first_refresh'))
}

/**
 * Drops the hints of an account without counting them as shown: an account that returns is judged again. Returns their
 * number.
 */
export const _dropMailboxHintsForAccount = ({ hints, log }: MailboxContext, accountId: string): number => {
  const kept = hints.pending.filter(hint => hint.accountId !== accountId)
  const count = hints.pending.length - kept.length
  hints.pending = kept
  if (count > 0) log.info('mailboxHint dropped', { accountId, count, cause: 'account_gone' })
  return count
}

/** Forgets all hints, and ends every lease of the session. */
export const _resetMailboxHintState = (mailbox: MailboxContext): void => {
  mailbox.mailboxHintSessionGeneration++
  mailbox.hints = createMailboxHintState()
}

const _bumpMailboxHintRevision = (mailbox: MailboxContext, reason: string): void => {
  const { hints, log } = mailbox
  hints.revision++
  log.debug('mailboxHint revision bumped', { reason, revision: hints.revision })
  if (hints.isDraining) return
  hints.isDraining = true
  queueMicrotask(() => void drain(mailbox, hints))
}

/** Runs rounds until nothing has changed, so that an account that appears during a round gets the next one. */
const drain = async (mailbox: MailboxContext, hints: MailboxHintState): Promise<void> => {
  try {
    while (mailbox.hints === hints && hints.observedRevision < hints.revision) {
      hints.observedRevision = hints.revision
      await _runMailboxHintRound(mailbox)
    }
  } catch (error) {
    mailbox.log.warn('mailboxHint round failed', error)
  } finally {
    hints.isDraining = false
  }
}
