// Shows the number of unread mail on the application's icon and in its windows.

import { type Clock, systemClock } from '#main/foundation/clock.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import type { SendToAllWindows } from '#shared/bridge/tables.ts'
import type { Log } from '#shared/types/log.ts'
import type { NotificationBadge } from '#shared/types/notifications.ts'
import { createNotificationBadgeController } from './badge-controller.ts'

export type NotificationBadgeOptions = Readonly<{
  mailService: Pick<
    MailService,
    'getNotificationBadgeMode' | 'countNotificationBadge' | 'onNotificationStateChanged'
  >
  sendToAllWindows: SendToAllWindows
  showSystemBadge(count: number): void
  log: Log
  clock?: Clock
}>

/** Creates the badge. It counts for one user, from `start`, when a mailbox opens, until `stop`. */
export const createNotificationBadge = (
  options: NotificationBadgeOptions,
): NotificationBadge & Readonly<{ start(): void; stop(): void }> => {
  const { mailService, sendToAllWindows, showSystemBadge, log, clock = systemClock } = options
  let reported = 0
  const controller = createNotificationBadgeController({
    getMode: () => mailService.getNotificationBadgeMode(),
    compute: () => mailService.countNotificationBadge(),
    report(count) {
      if (count === reported) return
      reported = count
      sendToAllWindows('mail', 'onNotificationBadgeUpdated', count)
      showSystemBadge(count)
    },
    onError: error => log.warn('[Badge] Counting failed', error),
    clock,
  })
  mailService.onNotificationStateChanged(() => controller.refresh())
  return {
    readCount: () => reported,
    reportWindowCount(count) {
      controller.setLegacyCount(count)
      // In a category mode another number is shown, but the change that the window has reported may count there too.
      controller.refresh()
    },
    refresh: () => controller.refresh(),
    start: () => controller.start(),
    stop: () => controller.stop(),
  }
}
