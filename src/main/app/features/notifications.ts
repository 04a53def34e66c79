import { getLogger } from '#main/foundation/logger.ts'
import { t } from '#main/foundation/translations.ts'
import { CalendarInviteSyncWatcher } from '#main/notifications/invite-watcher.ts'
import { MailNotificationDispatcher } from '#main/notifications/mail-notices.ts'
import { createNotificationBadge } from '#main/notifications/notification-badge.ts'
import {
  type NotificationClickPayload,
  NotificationService,
} from '#main/notifications/notification-service.ts'
import { showBadge } from '#platform/badge.ts'
import { openNotifications } from '#platform/notifications.ts'
import type { MailServices } from '../bridge/mail/mail-calls.ts'
import type { Core } from './core.ts'

const log = getLogger('main')

/**
 * Creates the service that shows notices on the desktop. It is separate because the mailbox reports bounced messages to
 * it.
 */
export const createNotices = ({ environment, sessionBus }: Core) => {
  const notifications = openNotifications({
    sessionBus,
    applicationName: environment.appName,
    desktopEntry: desktopEntryOf(environment),
    readClickLabel: () => t('notif.open'),
    log,
  })
  const notificationService = new NotificationService({ notifications, environment })
  const withdrawAll = async (): Promise<void> => {
    notificationService.closeAll()
    await notifications.settle()
    notifications.close()
  }
  return { notificationService, withdrawAll }
}

export type Notices = ReturnType<typeof createNotices>

/** Reports new mail outside the windows: with notices, and with the number on the application's icon. */
export const createNotifications = (
  { appWindows, auth, environment, sendToAllWindows, sessionBus }: Core,
  { notificationService, withdrawAll }: Notices,
  { mailService }: MailServices,
  openNotification: (click: NotificationClickPayload) => void,
  isScreenLocked: () => boolean,
) => {
  let isQuitting = false
  const dispatcher = new MailNotificationDispatcher({
    mailbox: mailService,
    notificationService,
    // On X11 a window keeps its focus while the screen is locked.
    isMainWindowFocused: () => !isScreenLocked() && (appWindows.main()?.isFocused() ?? false),
  })
  const inviteWatcher = new CalendarInviteSyncWatcher(mailService, sendToAllWindows)
  const notificationBadge = createNotificationBadge({
    mailService,
    sendToAllWindows,
    showSystemBadge: count => void showBadge(sessionBus, desktopEntryOf(environment), count),
    log,
  })

  notificationService.setClickHandler(openNotification)
  mailService.setOnSyncManagerReady(() => {
    // A mailbox may still be opening when its user signs out.
    if (isQuitting || !auth.getSession()) return
    dispatcher.attach()
    inviteWatcher.attach()
  })
  appWindows.events.on('unreadChanged', () => notificationBadge.refresh())

  const detach = (): void => {
    dispatcher.detach()
    inviteWatcher.detach()
  }
  const stopBadge = { name: 'badge', run: () => notificationBadge.stop() }
  return {
    services: { notificationBadge },
    open: [{ name: 'badge', run: () => notificationBadge.start() }],
    signOut: [
      stopBadge,
      { name: 'mail notices', run: detach },
      // The notices name mail that the next user must not see.
      { name: 'notices', run: () => notificationService.closeAll() },
    ],
    quit: [
      stopBadge,
      {
        name: 'notices',
        run() {
          isQuitting = true
          detach()
          return withdrawAll()
        },
      },
    ],
  }
}

/**
 * Returns the name of the file that was written when the application's links were registered. The desktop recognises
 * the application by it.
 */
const desktopEntryOf = ({ appName }: Core['environment']): string => appName.toLowerCase()
