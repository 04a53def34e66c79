// Takes what the server says about notifications together with the changes of the mail.

import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { shouldNotifyCategory } from '#shared/mail/notification-modes.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { MailDelivery, NotificationSnapshot } from '#shared/types/notifications.ts'
import { _resolveInboxFolderId } from '../folder-lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import {
  _notifyNotificationSettingsChanged,
  getNotificationMode,
  isEnhancedNotificationsEnabled,
} from './settings.ts'

export const _applyNotificationSnapshot = (mailbox: MailboxContext, snapshot: NotificationSnapshot): void => {
  // The stream ends a little later than the session.
  if (mailbox.userId === null) return
  // The first snapshot tells how things stand, which is no news.
  const isNews = mailbox.notificationStreamInitialized
  mailbox.notificationStreamInitialized = true
  mailbox.notificationState.apply(snapshot)
  if (snapshot.settings) _notifyNotificationSettingsChanged(mailbox)
  if (isNews && snapshot.deliveries?.length)
    mailbox.notificationEvents.emit('notificationDeliveries', snapshot.deliveries)
}

/** Returns the message to announce. Null when the settings do not ask for it, or no account here has it. */
export const resolveNotificationDelivery = (
  mailbox: MailboxContext,
  delivery: MailDelivery,
): EmailRow | null => {
  if (!isEnhancedNotificationsEnabled(mailbox)) return null
  const provider = canonicalPlatform(delivery.platform)
  const account = [...mailbox.accounts.values()].find(
    ({ email, platform }) =>
      email.toLowerCase() === delivery.account.toLowerCase() && canonicalPlatform(platform) === provider,
  )
  if (!account || !shouldNotifyCategory(getNotificationMode(mailbox, account.id), delivery.category))
    return null
  return {
    id: delivery.message_id,
    threadId: delivery.thread_id,
    accountId: account.id,
    from: delivery.sender,
    subject: delivery.subject,
    date: delivery.date,
    snippet: '',
    unread: true,
    isStarred: false,
    isDraft: false,
    hasAttachments: false,
    folderId: _resolveInboxFolderId(mailbox, account.id),
  }
}

/** Tells the windows of classified mail that was announced outside them. */
export const notifyClassifiedMailArrived = (mailbox: MailboxContext, accountId: string): void =>
  mailbox.sendToRenderers('mail', 'onNewMailArrived', {
    accountId,
    enhancedNotificationsEnabled: isEnhancedNotificationsEnabled(mailbox),
  })
