// The backend's settings and messages about notifications for new mail. Field names are those of its
// answers.

import type { MailNotificationMode } from '#shared/mail/notification-modes.ts'
import type { EmailRow } from '#shared/types/email.ts'

type AccountModes = Readonly<Record<string, Readonly<{ mode: MailNotificationMode }>>>

/**
 * Notification settings of the user. The three fields that begin with "device" are there only when the
 * server has settings by device.
 */
export type CloudNotificationSettings = Readonly<{
  device_settings_supported?: true
  /** Whether this device has modes of its own. */
  device_override?: boolean
  /** Whether the server accepts no further devices. */
  device_limit_reached?: boolean
  default_mode: MailNotificationMode
  /** Keyed by the account's address in lower case. */
  accounts: AccountModes
  /** Whether the user lets the assistant classify new mail. */
  enhanced_notifications_enabled: boolean
}>

/** The assistant's classification of one message. */
export type NotificationAnchor = Readonly<{
  platform: string
  /** Address of the account. */
  account: string
  message_id: string
  thread_id: string
  date: string
  category: string
  todo_id: string
  status: 'classified' | 'filtered' | 'unavailable'
  notify: boolean
  /** Set when all anchors of this to-do are void. All other texts are then empty. */
  deleted?: true
}>

export type MailDelivery = Readonly<{
  delivery_type?: undefined
  event_id: string
  platform: string
  account: string
  message_id: string
  thread_id: string
  date: string
  category: string
  sender: string
  subject: string
}>

export type CalendarReminderDelivery = Readonly<{
  delivery_type: 'calendar_reminder'
  delivery_id: string
  event_id: string
  calendar_provider: string
  notification_type: string
  title: string
  body: string
  deep_link: string
  occurred_at: string
}>

/** A notification that the server asks this device to show. */
export type NotificationDelivery = MailDelivery | CalendarReminderDelivery

/**
 * News from the server. With `reset` it replaces everything known before, otherwise only what it mentions.
 */
export type NotificationSnapshot = Readonly<{
  /** Sent back with the next request, so that the server sends only what is new. */
  version: string
  deliveries?: readonly NotificationDelivery[]
  settings?: CloudNotificationSettings
  reset: boolean
  classifications: readonly NotificationAnchor[]
  classification_enabled?: boolean
  /** Accounts whose mail cannot be classified at the moment. */
  unavailable_accounts?: readonly string[]
}>

/**
 * What notifications and the badge need of the mail service. Each listener stays until the returned function
 * is called.
 */
export type MailboxNotifications = Readonly<{
  getNotificationMode(accountId: string): MailNotificationMode
  isEnhancedNotificationsEnabled(): boolean
  onNotificationDeliveries(listener: (deliveries: readonly NotificationDelivery[]) => unknown): () => void
  /** Returns the message to announce, or null when the settings do not ask for it. */
  resolveNotificationDelivery(delivery: MailDelivery): EmailRow | null
  getLocalEmailById(emailId: string): Promise<EmailRow | null>
  notifyClassifiedMailArrived(accountId: string): void
}>

/** The number on the application's icon. */
export type NotificationBadge = Readonly<{
  readCount(): number
  /** Takes the main window's own unread count. */
  reportWindowCount(count: number): void
  /** Counts again after something may have changed. */
  refresh(): void
}>
