/*
 * Listens to the mailbox's sync manager for new mail and, when an event brings a new invitation,
 * tells the calendars in all windows which account's address it concerns. The manager that carries
 * the listener is kept, because the mailbox may hold another one by the time the listener has to
 * be removed.
 */
import { getLogger } from '#main/foundation/logger.ts'
import { hasNewCalendarInviteArrival } from '#main/mail/sync/new-mail.ts'
import type { SyncManager } from '#main/mail/sync/sync-manager.ts'
import type { NewEmailsEvent } from '#main/mail/sync/sync-types.ts'
import type { SendToAllWindows } from '#shared/bridge/tables.ts'
import type { NoticeMailbox } from './announce-mail.ts'

const log = getLogger('main')

/** Makes the calendars of all windows read their events again when an invitation has arrived by mail. */
export class CalendarInviteSyncWatcher {
  readonly #mailbox: Pick<NoticeMailbox, 'syncManager' | 'getAccountEmail'>
  readonly #sendToAllWindows: SendToAllWindows
  #syncManager: SyncManager | null = null

  constructor(
    mailbox: Pick<NoticeMailbox, 'syncManager' | 'getAccountEmail'>,
    sendToAllWindows: SendToAllWindows,
  ) {
    this.#mailbox = mailbox
    this.#sendToAllWindows = sendToAllWindows
  }

  /** Follows the mailbox's current sync manager. Called for each new one. */
  attach(): void {
    const { syncManager } = this.#mailbox
    if (!syncManager) {
      log.warn('[InviteWatcher] attach skipped sync_manager:unavailable')
      return
    }
    // Without this, a repeated attach would lose track of the earlier manager and leave the
    // listener on it.
    this.detach()
    syncManager.on('newEmails', this.#takeNewEmails)
    this.#syncManager = syncManager
    log.info('[InviteWatcher] attached')
  }

  detach(): void {
    this.#syncManager?.off('newEmails', this.#takeNewEmails)
    this.#syncManager = null
  }

  /**
   * As an arrow function in a field it keeps its `this`, and `on` and `off` receive the same
   * function.
   */
  readonly #takeNewEmails = (event: NewEmailsEvent): void => {
    if (!hasNewCalendarInviteArrival(event)) return
    const { accountId } = event
    const accountEmail = this.#mailbox.getAccountEmail(accountId)
    this.#sendToAllWindows('calendar', 'onEventsChanged', { action: 'mail', accountEmail })
    log.info('[InviteWatcher] invite_arrival_broadcast', { accountId })
  }
}
