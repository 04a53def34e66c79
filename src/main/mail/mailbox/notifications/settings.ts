// Reads and changes which new mail the user is notified of. Without enhanced notifications this device keeps one choice
// for all accounts; with them the server keeps a mode for each.

import { parseCloudNotificationSettings } from '#main/mail-api/wire/notifications.ts'
import {
  isCategoryNotificationMode,
  isMailNotificationMode,
  type MailNotificationMode,
} from '#shared/mail/notification-modes.ts'
import type { Account } from '#shared/types/account.ts'
import type { CloudNotificationSettings } from '#shared/types/notifications.ts'
import { listKnownAccounts } from '../accounts/lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'

export type LegacyNotificationMode = 'all' | 'none'

export const isEnhancedNotificationsEnabled = ({ notificationState }: MailboxContext): boolean =>
  (notificationState.settings ?? notificationState.formerSettings)?.enhanced_notifications_enabled === true

/**
 * Uses the settings of the last run until the backend answers after a start, so that an account that was silenced stays
 * silent.
 */
export const rememberNotificationSettings = (
  { config, log, notificationState }: MailboxContext,
  userId: string,
): void => {
  const stored = config.getNotificationSettings(userId)
  try {
    notificationState.formerSettings = stored ? parseCloudNotificationSettings(stored) : null
  } catch (error) {
    log.warn('stored notification settings unreadable', { reason: error })
  }
  notificationState.subscribe(() => {
    const { settings } = notificationState
    if (settings) config.keepNotificationSettings(userId, settings)
  })
}

/**
 * Returns the mode of an account, or without one the mode for accounts that have none of their own. Where nobody
 * classifies the mail, "all" replaces a category mode, which would never let any mail through.
 */
export const getNotificationMode = (mailbox: MailboxContext, accountId?: string): MailNotificationMode => {
  const { notificationState, accounts } = mailbox
  if (!isEnhancedNotificationsEnabled(mailbox)) return getLegacyNotificationMode(mailbox)
  if (accountId === undefined) return notificationState.mode()
  const mode = notificationState.mode(accounts.get(accountId))
  return isCategoryNotificationMode(mode) && !notificationState.isClassified(accountId) ? 'all' : mode
}

/** Chooses what the badge counts: by category as soon as any account is not to announce all its mail. */
export const getNotificationBadgeMode = (mailbox: MailboxContext): 'all' | 'vedovud_important' => {
  const { settings } = mailbox.notificationState
  if (!settings || !isEnhancedNotificationsEnabled(mailbox)) return 'all'
  const modes = [settings.default_mode, ...Object.values(settings.accounts).map(({ mode }) => mode)]
  return modes.every(mode => mode === 'all') ? 'all' : 'vedovud_important'
}

export const getLegacyNotificationMode = ({ config }: MailboxContext): LegacyNotificationMode =>
  config.getMailNotificationMode() === 'none' ? 'none' : 'all'

export const setLegacyNotificationMode = async (
  mailbox: MailboxContext,
  mode: unknown,
): Promise<LegacyNotificationMode> => {
  if (mode !== 'all' && mode !== 'none') throw new Error('Invalid legacy notification mode')
  const outcome = await mailbox.config.setMailNotificationMode(mode)
  if (!outcome.ok)
    throw new Error(`Could not save the notification mode (${outcome.errorClass || 'unknown'})`)
  _notifyNotificationSettingsChanged(mailbox)
  return mode
}

export const setEnhancedNotificationsEnabled = async (
  mailbox: MailboxContext,
  isEnabled: unknown,
): Promise<CloudNotificationSettings> => {
  if (typeof isEnabled !== 'boolean') throw new Error('Invalid notification opt-in')
  return writeSettings(mailbox, () => mailbox.api.setEnhancedNotificationsEnabled(isEnabled))
}

export const setNotificationMode = async (
  mailbox: MailboxContext,
  mode: unknown,
): Promise<MailNotificationMode> => {
  if (!isMailNotificationMode(mode)) throw new Error('Invalid mail notification mode')
  return (await writeSettings(mailbox, () => mailbox.api.setCloudNotificationMode(mode))).default_mode
}

/** Stores the mode of an account. With null it follows the default mode again. */
export const setAccountNotificationMode = async (
  mailbox: MailboxContext,
  accountId: string,
  mode: unknown,
): Promise<CloudNotificationSettings> => {
  if (mode !== null && !isMailNotificationMode(mode)) throw new Error('Invalid mail notification mode')
  return writeSettings(mailbox, async assertSameSession => {
    const accounts = await listNotificationAccounts(mailbox)
    assertSameSession()
    const address = accounts.find(({ id }) => id === accountId)?.email
    if (!address) throw new Error('Mailbox unavailable')
    return mailbox.api.setCloudAccountNotificationMode(address, mode)
  })
}

/** Lets this device follow the modes of the user again. */
export const resetDeviceNotificationSettings = (
  mailbox: MailboxContext,
): Promise<CloudNotificationSettings> =>
  writeSettings(mailbox, () => mailbox.api.resetDeviceNotificationSettings())

export const getCloudNotificationSettings = async (
  mailbox: MailboxContext,
): Promise<CloudNotificationSettings> => {
  const { api, notificationState } = mailbox
  const isOpen = () => mailbox.userId !== null
  if (isOpen() && notificationState.settings) return notificationState.settings
  const revision = mailbox.notificationSettingsWriteRevision
  const assertSameSession = api.captureNotificationSession()
  let settings: CloudNotificationSettings
  try {
    settings = await api.getCloudNotificationSettings()
  } catch (error) {
    assertSameSession()
    // The settings that are in force. The next call asks the server again.
    if (notificationState.formerSettings) return notificationState.formerSettings
    throw error
  }
  assertSameSession()
  // The answer may be older than what a write has brought meanwhile.
  if (mailbox.notificationSettingsWriteRevision !== revision) return getCloudNotificationSettings(mailbox)
  if (!isOpen()) return settings
  if (notificationState.settings) return notificationState.settings
  _adoptNotificationSettings(mailbox, settings)
  return settings
}

/** Lists the accounts, without their folders when no mailbox is open. */
export const listNotificationAccounts = async (mailbox: MailboxContext): Promise<readonly Account[]> => {
  if (mailbox.userId !== null && mailbox.accounts.size > 0) return listKnownAccounts(mailbox)
  const assertSameSession = mailbox.api.captureNotificationSession()
  const accounts = await mailbox.api.listAccounts()
  assertSameSession()
  return accounts
}

export const _adoptNotificationSettings = (
  mailbox: MailboxContext,
  settings: CloudNotificationSettings,
): void => {
  if (mailbox.userId !== null) mailbox.notificationState.applySettings(settings)
  _notifyNotificationSettingsChanged(mailbox)
}

export const _notifyNotificationSettingsChanged = ({ sendToRenderers }: MailboxContext): void =>
  sendToRenderers('mail', 'onAccountsUpdated', { reason: 'notification_scope' })

/** Writes one change after another: the mode of one account goes to the server together with those of all others. */
const writeSettings = async (
  mailbox: MailboxContext,
  write: (assertSameSession: () => void) => Promise<CloudNotificationSettings>,
): Promise<CloudNotificationSettings> => {
  const assertSameSession = mailbox.api.captureNotificationSession()
  const turn = mailbox.lastNotificationWrite.then(() => {
    assertSameSession()
    return write(assertSameSession)
  })
  mailbox.lastNotificationWrite = Promise.allSettled([turn])
  const settings = await turn
  assertSameSession()
  mailbox.notificationSettingsWriteRevision += 1
  // What the stream is just bringing may still hold the settings from before.
  mailbox.longPollService?.resetNotifications()
  _adoptNotificationSettings(mailbox, settings)
  return settings
}
