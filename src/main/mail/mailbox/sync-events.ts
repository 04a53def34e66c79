// Turns what the sync manager announces into pushes to the windows.

import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import {
  isCategoryNotificationMode,
  passesProviderNotificationMode,
} from '#shared/mail/notification-modes.ts'
import { isFolderReadMasked, listNewlyAdded, selectNewInboxArrivals } from '../sync/new-mail.ts'
import type { NewEmailsEvent, SyncEvents } from '../sync/sync-types.ts'
import { getAccountSelfEmails } from './accounts/lookups.ts'
import { announceCalendarInvite } from './calendar-invites.ts'
import { _resolveInboxFolderId } from './folder-lookups.ts'
import { captureAccountCacheLease } from './leases.ts'
import type { MailboxContext } from './mailbox-context.ts'
import { getNotificationMode, isEnhancedNotificationsEnabled } from './notifications/settings.ts'
import { _reassertResurfaceFloors, reassertSnoozeHides } from './reading/snooze-guards.ts'
import { _inspectPossibleNdrs } from './sending/bounces.ts'
import { fetchAbsentSnoozes } from './snooze/absent-snoozes.ts'
import { readFirstSnoozes } from './snooze/first-snoozes.ts'
import { repairOverdueSnoozes, repairSnoozesPeriodically } from './snooze/projection-repair.ts'
import { wakeAnsweredThreads } from './snooze/snooze.ts'
import { _maybeCalibrateFolderCounters } from './unread/calibration.ts'
import { refreshCountsQuietly } from './unread/count-polls.ts'
import { _releaseFolderReadIfSettled, listActiveFolderReadOps } from './unread/folder-read.ts'
import { _emitAccountEmails } from './window-events.ts'

/** Must be called once for each new sync manager; the subscriptions end with it. */
export const _wireSyncManagerEvents = (mailbox: MailboxContext): void => {
  const { syncManager, sendToRenderers, log } = mailbox
  if (!syncManager) return
  syncManager.on('folderSyncStarted', folder => sendToRenderers('mail', 'onFolderSyncStarted', folder))
  syncManager.on('snoozeAckDownlinkApplied', ({ count }) => {
    if (count) trackEvent('mail_snooze_ack_downlink_applied', { source: 'changes_event', threads: count })
  })
  syncManager.on('folderSyncCompleted', pass => announceCompletedPass(mailbox, pass))
  syncManager.on('topNPageWritten', ({ accountId, folderId }) =>
    _emitAccountEmails(mailbox, accountId, folderId),
  )
  syncManager.on('bodiesLoaded', ({ accountId, emailIds, hasInvitation }) => {
    // Told also for drafts whose text another device has changed.
    for (const emailId of emailIds) sendToRenderers('mail', 'onEmailDetailUpdated', { accountId, emailId })
    // Neither a change feed nor a list tells that a message holds an invitation.
    if (hasInvitation) announceCalendarInvite(mailbox, accountId)
  })
  syncManager.on('bootstrapComplete', folder => void readFirstSnoozes(mailbox, folder))
  syncManager.on('newEmails', event => takeNewEmails(mailbox, event))
  syncManager.on('complete', ({ phase, accountId }) => {
    log.debug('sync_complete', { phase })
    void repairSnoozesPeriodically(mailbox, accountId)
    void refreshCountsQuietly(mailbox)
  })
  try {
    mailbox.onSyncManagerReady?.()
  } catch (error) {
    log.warn('sync manager ready hook threw', { reason: error })
  }
}

const announceCompletedPass = (mailbox: MailboxContext, pass: SyncEvents['folderSyncCompleted']): void => {
  const { sendToRenderers, log } = mailbox
  const { accountId, folderId, changeCount } = pass
  sendToRenderers('mail', 'onFolderSyncCompleted', pass)
  void _releaseFolderReadIfSettled(mailbox, accountId, folderId)
  void repairOverdueSnoozes(mailbox, accountId)
  if (pass.ok) void fetchAbsentSnoozes(mailbox, accountId)
  if (changeCount !== 0) {
    // At Gmail and Outlook such a pass reads the changes of all folders, whichever it was asked for.
    const isAccountWide = changeCount !== undefined && !isImapAccountId(accountId)
    _emitAccountEmails(mailbox, accountId, isAccountWide ? null : folderId)
    return
  }
  // An idle pass must not make every window read its list again.
  log.debug('Skip emails-updated pulse reason:zero_changes', { accountId, folderId })
  _maybeCalibrateFolderCounters(mailbox, accountId, folderId)
}

const takeNewEmails = async (mailbox: MailboxContext, event: NewEmailsEvent): Promise<void> => {
  const { cache, sendToRenderers, log } = mailbox
  const { accountId, emails, byFolder, askedAt = Infinity } = event
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  const hasLaterNews = (emailId: string): boolean =>
    (mailbox.syncManager?.context.feedNews.get(emailId) ?? -Infinity) > askedAt
  // The run has stored them all already. A draft may have been saved again or sent since, and must not be put back.
  // Neither must mail that a later run has found elsewhere, while this one waited for a slow answer.
  const settled = emails.filter(({ id, isDraft }) => !isDraft && !hasLaterNews(id))
  if (cache && settled.length > 0) {
    // No `await`: the database takes all three before any read that the pushes below cause.
    cache
      .distributeNewEmails(accountId, settled)
      .catch(error => log.warn('distributeNewEmails failed', { accountId, reason: error }))
    void reassertSnoozeHides(mailbox, accountId)
    void _reassertResurfaceFloors(mailbox, accountId, 'distribute_new_emails')
  }
  for (const folderId of Object.keys(byFolder)) _emitAccountEmails(mailbox, accountId, folderId)
  _inspectPossibleNdrs(mailbox, event).catch(error => log.warn('NDR inspection failed', { reason: error }))

  void mailbox.opsService?.returnCaughtAnswers(accountId, listNewlyAdded(event))

  const folderReads = await listActiveFolderReadOps(mailbox, accountId)
  if (!isCurrent()) return
  const inboxId = _resolveInboxFolderId(mailbox, accountId)
  const arrivals = selectNewInboxArrivals(event, {
    getInboxFolderId: () => inboxId,
    getAccountSelfEmails: () => getAccountSelfEmails(mailbox, accountId),
  }).filter(email => !isFolderReadMasked(folderReads, { email, folderId: inboxId }))
  void wakeAnsweredThreads(mailbox, accountId, arrivals)
  if (arrivals.length === 0) return
  const enhancedNotificationsEnabled = isEnhancedNotificationsEnabled(mailbox)
  if (enhancedNotificationsEnabled) {
    // In a category mode, the server's deliveries announce new mail.
    const mode = getNotificationMode(mailbox, accountId)
    if (isCategoryNotificationMode(mode)) return
    if (!arrivals.some(email => passesProviderNotificationMode(mode, email))) return
  }
  sendToRenderers('mail', 'onNewMailArrived', { accountId, enhancedNotificationsEnabled })
}
