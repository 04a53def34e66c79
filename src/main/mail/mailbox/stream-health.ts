// Shares the inboxes between the change stream and the scheduler: what a healthy stream covers is pulled rarely.

import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { DEFAULT_INTERVALS, filterInboxKeysForTick, type InboxKey } from '../sync/live/mail-scheduler.ts'
import { getAccountPlatform, listKnownAccounts } from './accounts/lookups.ts'
import type { MailboxContext } from './mailbox-context.ts'

/** Lists the inboxes. An account whose folders are unknown has none. */
export const _listAccountInboxKeys = (mailbox: MailboxContext): readonly InboxKey[] =>
  listKnownAccounts(mailbox).flatMap(account => {
    const inbox = account.folders?.primary?.find(({ id, wellKnownName }) =>
      [wellKnownName, id].some(name => name?.toLowerCase() === 'inbox'),
    )
    return inbox ? [{ accountId: account.id, folderId: inbox.id }] : []
  })

export const _listAccountInboxKeysForTick = (mailbox: MailboxContext): readonly InboxKey[] => {
  const { keys, heldAccountIds, lastStreamCoveredSweepAt } = filterInboxKeysForTick({
    keys: _listAccountInboxKeys(mailbox),
    platformOf: accountId => mailbox.accounts.get(accountId)?.platform,
    longPollHealthy: mailbox.lastLongPollHealthy,
    lastStreamCoveredSweepAt: mailbox.lastStreamCoveredSweepAt,
    relaxedMs: DEFAULT_INTERVALS.folderUpdate.longPollHealthy,
    now: mailbox.now(),
  })
  mailbox.lastStreamCoveredSweepAt = lastStreamCoveredSweepAt
  mailbox.tickHeldAccountIds = heldAccountIds
  return keys
}

export const _reconcileLongPollHealth = (mailbox: MailboxContext): void => {
  const { longPollService, scheduler } = mailbox
  if (!longPollService || !scheduler) return
  const healthy = longPollService.isHealthy()
  if (healthy !== mailbox.lastLongPollHealthy) {
    mailbox.lastLongPollHealthy = healthy
    trackEvent('sync_adaptive_poll_changed', { healthy })
  }
  // An IMAP inbox is not on the stream, so it keeps the scheduler at its usual pace.
  scheduler.setLongPollHealthy(healthy && !_hasImapInboxAccounts(mailbox), {
    catchUp: !longPollService.isBackingOff(),
  })
}

const _hasImapInboxAccounts = (mailbox: MailboxContext): boolean =>
  _listAccountInboxKeys(mailbox).some(({ accountId }) => getAccountPlatform(mailbox, accountId) === 'imap')
