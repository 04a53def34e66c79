// Handles the number on the application's icon.

import type { NotificationBadge } from '#shared/types/notifications.ts'
import { answer } from '../../envelope.ts'
import type { HandlersOf } from '../../registrar.ts'

export type BadgeServices = Readonly<{ notificationBadge: NotificationBadge }>

export const badgeHandlers = ({ notificationBadge }: BadgeServices) =>
  ({
    getNotificationBadgeCount: () => answer(() => notificationBadge.readCount()),
    // The check runs inside answer, so that a refused count becomes a failed result.
    reportBadgeCount: (_window, count) =>
      answer(() => {
        // Zero is valid and means that nothing is to be counted. Values such as 2.5, '3', NaN and
        // -1 are refused.
        if (!Number.isSafeInteger(count) || count < 0) throw new Error('invalid_args')
        notificationBadge.reportWindowCount(count)
        return true as const
      }),
  }) satisfies Partial<HandlersOf<'mail'>>
