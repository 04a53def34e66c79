// Decides what the desktop announces: new mail, snoozed conversations that are back, and calendar reminders.

import { setTimeout as pause } from 'node:timers/promises'
import { getLogger } from '#main/foundation/logger.ts'
import { getCloudNotificationSettings } from '#main/mail/mailbox/notifications/settings.ts'
import { isFolderReadMasked, selectNewInboxArrivals } from '#main/mail/sync/new-mail.ts'
import type { SyncManager } from '#main/mail/sync/sync-manager.ts'
import type { NewEmailsEvent, SyncEvents } from '#main/mail/sync/sync-types.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import {
  isCategoryNotificationMode,
  passesProviderNotificationMode,
} from '#shared/mail/notification-modes.ts'
import { textOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type {
  CalendarReminderDelivery,
  MailDelivery,
  NotificationDelivery,
} from '#shared/types/notifications.ts'
import type { ActiveFolderRead } from '#shared/types/op-queue.ts'
import { announceMail, type NoticeMailbox, nameSender, readDateMs } from './announce-mail.ts'
import type { NotificationService } from './notification-service.ts'
import { announceDueSnoozes } from './snooze-notices.ts'

type Collaborators = Readonly<{
  mailbox: NoticeMailbox
  notificationService: NotificationService
  isMainWindowFocused(): boolean
}>

/** Belongs to one sync manager, from `attach` until `detach`. Work that ends after that drops its result. */
type Attachment = Readonly<{
  syncManager: SyncManager
  /** Ids that were handled already: the server may send them again. */
  claimedArrivals: Claims
  claimedReminders: Claims
  end(): void
}>

type DeliveredMail = Readonly<{ delivery: MailDelivery; email: EmailRow }>

type Announced = Pick<EmailRow, 'id' | 'from' | 'subject' | 'date'>

const MAX_CLAIMS = 5000
/** How long new mail waits for the notification settings. A backend that hangs must not hold back IMAP mail. */
const SETTINGS_PATIENCE_MS = 5000

const log = getLogger('main')

export class MailNotificationDispatcher {
  readonly #collaborators: Collaborators
  #attachment: Attachment | null = null

  constructor(collaborators: Collaborators) {
    this.#collaborators = collaborators
  }

  /** Follows the mailbox's current sync manager. Called for each new one. */
  attach(): void {
    const { mailbox } = this.#collaborators
    const { syncManager } = mailbox
    if (!syncManager) {
      log.warn('[MailNotices] attach skipped sync_manager:unavailable')
      return
    }
    this.detach()
    const takeNewEmails = (event: NewEmailsEvent) => this.#takeNewEmails(attachment, event)
    const takeDueSnoozes = (event: SyncEvents['snoozeResurfaced']) => this.#takeDueSnoozes(attachment, event)
    const stopDeliveries = mailbox.onNotificationDeliveries(deliveries =>
      this.#takeDeliveries(attachment, deliveries).catch((error: unknown) =>
        log.warn('[MailNotices] deliveries failed', { reason: error }),
      ),
    )
    const attachment: Attachment = {
      syncManager,
      claimedArrivals: new Claims(),
      claimedReminders: new Claims(),
      end() {
        stopDeliveries()
        syncManager.off('newEmails', takeNewEmails)
        syncManager.off('snoozeResurfaced', takeDueSnoozes)
      },
    }
    syncManager.on('newEmails', takeNewEmails)
    syncManager.on('snoozeResurfaced', takeDueSnoozes)
    this.#attachment = attachment
    log.info('[MailNotices] attached')
  }

  detach(): void {
    this.#attachment?.end()
    this.#attachment = null
  }

  /** Announces new mail of the accounts whose notification mode this device can apply alone. */
  async #takeNewEmails(attachment: Attachment, event: NewEmailsEvent): Promise<void> {
    const { mailbox } = this.#collaborators
    const { accountId } = event
    const arrivals = selectNewInboxArrivals(event, {
      getInboxFolderId: id => mailbox.getInboxFolderId(id),
      getAccountSelfEmails: id => mailbox.getAccountSelfEmails(id),
    })
    if (arrivals.length === 0) return
    await ensureSettings(mailbox)
    if (this.#attachment !== attachment || this.#isNewMailSuppressed()) return
    const folderReads = await mailbox.listActiveFolderReadOps(accountId).catch((error: unknown) => {
      log.warn('[MailNotices] folder-read mask probe failed', { reason: error })
      return []
    })
    if (this.#attachment !== attachment) return
    const mode = mailbox.getNotificationMode(accountId)
    if (isCategoryNotificationMode(mode)) return
    const platform = providerKindFromAccountId(accountId)
    const wanted = arrivals
      .filter(email => !this.#isMarkedRead(accountId, folderReads, email))
      .filter(email => passesProviderNotificationMode(mode, { ...email, platform }))
    this.#announceNewMail(accountId, wanted)
  }

  /** Announces what the server has chosen: mail of the accounts that leave the choice to it, and calendar reminders. */
  async #takeDeliveries(attachment: Attachment, deliveries: readonly NotificationDelivery[]): Promise<void> {
    const { mailbox } = this.#collaborators
    const byAccount = new Map<string, DeliveredMail[]>()
    for (const delivery of deliveries) {
      if (delivery.delivery_type === 'calendar_reminder') {
        this.#announceReminder(attachment, delivery)
        continue
      }
      const accountId = mailbox.resolveNotificationDelivery(delivery)?.accountId
      if (!accountId || !attachment.claimedArrivals.claim(delivery.event_id)) continue
      const isUnwanted = await this.#isReadOrMovedHere(accountId, delivery.message_id)
      if (this.#attachment !== attachment) return
      // The settings may have changed during the read.
      const email = mailbox.resolveNotificationDelivery(delivery)
      if (email && !isUnwanted)
        byAccount.getOrInsertComputed(email.accountId, () => []).push({ delivery, email })
    }

    for (const [accountId, delivered] of byAccount) {
      const folderReads = await mailbox.listActiveFolderReadOps(accountId).catch(() => [])
      if (this.#attachment !== attachment) return
      if (!isCategoryNotificationMode(mailbox.getNotificationMode(accountId))) continue
      const emails = delivered
        .filter(({ delivery }) => mailbox.resolveNotificationDelivery(delivery))
        .map(({ email }) => email)
        .filter(email => !this.#isMarkedRead(accountId, folderReads, email))
      if (emails.length === 0) continue
      this.#announceNewMail(accountId, emails)
      mailbox.notifyClassifiedMailArrived(accountId)
      log.info('[MailNotices] classified mail arrived', { count: emails.length, accountId })
    }
  }

  #takeDueSnoozes(attachment: Attachment, event: SyncEvents['snoozeResurfaced']): Promise<void> {
    return announceDueSnoozes(
      { ...this.#collaborators, isCurrent: () => this.#attachment === attachment },
      event,
    )
  }

  /** Without enhanced notifications, new mail is not announced to a user who is looking at the main window. */
  #isNewMailSuppressed(): boolean {
    const { mailbox, isMainWindowFocused } = this.#collaborators
    return isMainWindowFocused() && !mailbox.isEnhancedNotificationsEnabled()
  }

  #isMarkedRead(
    accountId: string,
    folderReads: readonly ActiveFolderRead[],
    email: Pick<EmailRow, 'date'>,
  ): boolean {
    const folderId = this.#collaborators.mailbox.getInboxFolderId(accountId)
    return isFolderReadMasked(folderReads, { email, folderId })
  }

  /** Returns false for a message that this device does not have yet. */
  async #isReadOrMovedHere(accountId: string, emailId: string): Promise<boolean> {
    const { mailbox } = this.#collaborators
    try {
      const email = await mailbox.getLocalEmailById(emailId)
      if (!email) return false
      const folders = email.folders ?? [mailbox.getInboxFolderId(accountId)]
      return !email.unread || email.isDraft || !folders.includes(mailbox.getInboxFolderId(accountId))
    } catch (error) {
      log.warn('[MailNotices] local read failed', { accountId, reason: error })
      return false
    }
  }

  #announceNewMail(accountId: string, emails: readonly Announced[]): void {
    const { mailbox, notificationService } = this.#collaborators
    if (emails.length === 0 || this.#isNewMailSuppressed()) return
    const folderId = mailbox.getInboxFolderId(accountId)
    const mail = emails.map(({ id: emailId, from, subject, date }) => ({
      payload: { from: nameSender(from), subject: textOf(subject), emailId, accountId, folderId },
      dateMs: readDateMs(date),
    }))
    const manner = announceMail(mail, {
      each: payload => notificationService.notifyNewMail(payload),
      together: payload => notificationService.notifyNewMailCoalesced(payload),
    })
    log.info(`[MailNotices] delivered ${manner}`, { count: mail.length, accountId })
  }

  /** Reminders are announced in every mode, also to a user who is looking at the window: they have asked for them. */
  #announceReminder({ claimedReminders }: Attachment, delivery: CalendarReminderDelivery): void {
    if (!claimedReminders.claim(delivery.delivery_id)) return
    const { title, body, event_id: eventId, calendar_provider: calendarProvider } = delivery
    const { notification_type: notificationType, occurred_at: occurredAt, deep_link: deepLink } = delivery
    this.#collaborators.notificationService.notifyCalendarReminder({
      title,
      body,
      eventId,
      calendarProvider,
      notificationType,
      occurredAt,
      deepLink,
    })
    log.info('[MailNotices] calendar_reminder delivered', { eventId, provider: calendarProvider })
  }
}

/** Reads the notification settings unless they are known: after a start, nobody may have asked for them yet. */
const ensureSettings = async ({ context }: NoticeMailbox): Promise<void> => {
  if (context.notificationState.settings) return
  const read = getCloudNotificationSettings(context).catch((error: unknown) =>
    log.warn('[MailNotices] settings not read', { reason: error }),
  )
  await Promise.race([read, pause(SETTINGS_PATIENCE_MS, undefined, { ref: false })])
}

/** Remembers the newest ids, so that nothing is announced twice. */
class Claims {
  readonly #ids = new Set<string>()

  /** Returns false when the id was claimed before. */
  claim(id: string): boolean {
    if (this.#ids.has(id)) return false
    this.#ids.add(id)
    const [oldest] = this.#ids
    if (this.#ids.size > MAX_CLAIMS && oldest !== undefined) this.#ids.delete(oldest)
    return true
  }
}
