// Which new mail raises a notification.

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
import type { HandlersOf } from '../registrar.ts'
import { answerMail, type MailServices, requireText } from './mail-calls.ts'

/**
 * Each handler passes its work to `answerMail` under its own name, so that the log tells which
 * operation failed. The settings functions run inside that work and therefore not before the
 * mailbox is open. What they return or throw becomes the answer to the window.
 */
export const notificationHandlers = ({ mailService }: MailServices) => {
  const mailbox = mailService.context
  return {
    getNotificationSettings: () =>
      answerMail(mailService, 'getNotificationSettings', () => getCloudNotificationSettings(mailbox)),
    getLegacyNotificationMode: () =>
      answerMail(mailService, 'getLegacyNotificationMode', () => getLegacyNotificationMode(mailbox)),
    listNotificationAccounts: () =>
      answerMail(mailService, 'listNotificationAccounts', () => listNotificationAccounts(mailbox)),
    setLegacyNotificationMode: (_window, mode) =>
      answerMail(mailService, 'setLegacyNotificationMode', () => setLegacyNotificationMode(mailbox, mode)),
    setEnhancedNotificationsEnabled: (_window, isEnabled) =>
      answerMail(mailService, 'setEnhancedNotificationsEnabled', () =>
        setEnhancedNotificationsEnabled(mailbox, isEnabled),
      ),
    setNotificationMode: (_window, mode) =>
      answerMail(mailService, 'setNotificationMode', () => setNotificationMode(mailbox, mode)),
    // The id is checked inside the work and not before it. An empty id, or one that is not a text,
    // is therefore logged and answered as `invalid_args`, instead of throwing out of the handler.
    setAccountNotificationMode: (_window, accountId, mode) =>
      answerMail(mailService, 'setAccountNotificationMode', () =>
        setAccountNotificationMode(mailbox, requireText(accountId), mode),
      ),
    resetDeviceNotificationSettings: () =>
      answerMail(mailService, 'resetDeviceNotificationSettings', () =>
        resetDeviceNotificationSettings(mailbox),
      ),
  } satisfies Partial<HandlersOf<'mail'>>
}
