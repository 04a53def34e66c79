// Handles the settings for notifications about new mail.

import {
  getCloudNotificationSettings,
  getLegacyNotificationMode,
  listNotificationAccounts,
  resetDeviceNotificationSettings,
  setAccountNotificationMode,
  setEnhancedNotificationsEnabled,
  setLegacyNotificationMode,
  setNotificationMode,
} from '#main/mail/mailbox/notifications/settings.ts'
import { answerMailCalls, type MailServices, requireText } from '../mail-calls.ts'

/**
 * Modes and the enabled flag go on to the mailbox functions as the window sent them; only the
 * account id is checked here. A new setter that needs a checked value has to see to that itself.
 */
export const notificationHandlers = ({ mailService }: MailServices) => {
  // Kept for as long as the handlers live, so they notice a change of user only through this
  // object.
  const mailbox = mailService.context
  return answerMailCalls(mailService, {
    getNotificationSettings: () => getCloudNotificationSettings(mailbox),
    getLegacyNotificationMode: () => getLegacyNotificationMode(mailbox),
    listNotificationAccounts: () => listNotificationAccounts(mailbox),
    setLegacyNotificationMode: (_window, mode) => setLegacyNotificationMode(mailbox, mode),
    setEnhancedNotificationsEnabled: (_window, isEnabled) =>
      setEnhancedNotificationsEnabled(mailbox, isEnabled),
    setNotificationMode: (_window, mode) => setNotificationMode(mailbox, mode),
    // The id is checked first, so a call that names no account fails before any mode is set.
    setAccountNotificationMode: (_window, accountId, mode) =>
      setAccountNotificationMode(mailbox, requireText(accountId), mode),
    resetDeviceNotificationSettings: () => resetDeviceNotificationSettings(mailbox),
  })
}
