// Follows the two signs of new mail: the badge count of enhanced notifications, and the plain dot while those are
// off.

import { callMain, callMainPlain } from '#renderer/core/bridge.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { EmailContext } from '../context.ts'
import type { badges } from '../counts/badges.ts'

type Store = EmailContext<typeof badges>

type Stop = () => void

/** The returned function starts to follow the pushes. It ends when it is stopped or `isCurrent` fails. */
export const createNotificationPushes =
  (store: Store) =>
  (isCurrent: () => boolean): Stop => {
    let isStopped = false
    // Asked again whenever an answer or a push comes in, since the follower may have been stopped
    // in the meantime.
    const isFollowing = () => !isStopped && isCurrent()
    const stops = [followSetting, followBadge, followDot].map(follow => follow(store, isFollowing))
    return () => {
      isStopped = true
      for (const stop of stops) stop()
      // When the follower is no longer current, these values may already belong to its successor,
      // so they are left alone.
      if (!isCurrent()) return
      store.internal.enhancedNotificationsEnabled = false
      store.internal.notificationUnreadCount = 0
    }
  }

/** Reads the setting again at every update of the accounts, which also announces changes of the setting. */
const followSetting = ({ internal, user }: Store, isFollowing: () => boolean): Stop => {
  const readSetting = async (): Promise<void> => {
    // Several account updates can start overlapping reads. Only the answer to the latest one
    // counts, in whatever order they come back.
    const isLatest = user.fenceLatest('notificationSettings')
    const answer = await callMain(main => main.mail?.getNotificationSettings())
    // A failed read keeps the last known setting. A successful one without the field counts as
    // off.
    if (answer.success && isFollowing() && isLatest())
      internal.enhancedNotificationsEnabled = answer.data?.enhanced_notifications_enabled === true
  }
  void readSetting()
  return user.listen(main => main.mail?.onAccountsUpdated(() => isFollowing() && void readSetting()))
}

const followBadge = ({ internal, user }: Store, isFollowing: () => boolean): Stop => {
  // Tells the first read that a push has overtaken it. If 7 is pushed while the read is under way
  // and the read then answers 2, the count stays 7.
  let hasPushedCount = false
  const stop = user.listen(main =>
    main.mail?.onNotificationBadgeUpdated(count => {
      hasPushedCount = true
      if (isFollowing()) internal.notificationUnreadCount = count
    }),
  )
  // Asked only after the listener is in place, so that a change between the two is not missed.
  void callMain(main => main.mail?.getNotificationBadgeCount()).then(answer => {
    if (answer.success && typeof answer.data === 'number' && isFollowing() && !hasPushedCount)
      internal.notificationUnreadCount = answer.data
  })
  return stop
}

const followDot = ({ internal, generations, user, actions }: Store, isFollowing: () => boolean): Stop => {
  // Remembered before the read. If the counter has moved by the time the stored dot arrives, the
  // dot has changed since and the stored value is out of date.
  const generation = generations.legacyBadge
  void callMainPlain(main => main.config?.getHasNewMail()).then(stored => {
    const isLatest = isFollowing() && generations.legacyBadge === generation
    if (stored.success && stored.data && isLatest && !internal.mailViewActive)
      internal.legacyHasNewMail = true
  })
  // The push may carry the setting itself. If it does not, the one read by followSetting applies.
  return user.listen(main =>
    main.mail?.onNewMailArrived(
      ({ enhancedNotificationsEnabled = internal.enhancedNotificationsEnabled }) => {
        if (!isFollowing() || enhancedNotificationsEnabled) return
        // A dot that is already shown is not stored or tracked a second time.
        if (internal.mailViewActive || internal.legacyHasNewMail) return
        generations.legacyBadge++
        internal.legacyHasNewMail = true
        actions.persistHasNewMail(true)
        track('mail_new_badge_shown')
      },
    ),
  )
}
