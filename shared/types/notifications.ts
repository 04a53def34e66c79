// What the backend says about notifications for new mail. Field names are those of its answers.

import type { MailNotificationMode } from '#shared/mail/notification-modes.ts'
import type { EmailRow } from '#shared/types/email.ts'

type AccountModes = Readonly<Record<string, Readonly<{ mode: MailNotificationMode }>>>

/** The three fields about this device are there only when the server keeps settings by device. */
export type CloudNotificationSettings = Readonly<{
  device_settings_supported?: true
  /** This device has modes of its own. */
  device_override?: boolean
  /** The server keeps no further devices. */
  device_limit_reached?: boolean
  default_mode: MailNotificationMode
  /** By the account's address in lower case. */
  accounts: AccountModes
  /** The user lets the assistant classify new mail. */
  enhanced_notifications_enabled: boolean
}>

/** How the assistant has classified one message. */
export type NotificationAnchor = Readonly<{
  platform: string
  /** The mailbox's address. */
  account: string
  message_id: string
  thread_id: string
  date: string
  category: string
  todo_id: string
  status: 'classified' | 'filtered' | 'unavailable'
  notify: boolean
  /** Every anchor of this to-do is void; all other texts are empty. */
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

/** A notification that the server asks for. */
export type NotificationDelivery = MailDelivery | CalendarReminderDelivery

/** A full one replaces everything known before; with `reset` false only what it mentions. */
export type NotificationSnapshot = Readonly<{
  /** Sent back with the next request, so that the server tells only what is new. */
  version: string
  deliveries?: readonly NotificationDelivery[]
  settings?: CloudNotificationSettings
  reset: boolean
  classifications: readonly NotificationAnchor[]
  classification_enabled?: boolean
  /** Accounts whose mail cannot be classified at the moment. */
  unavailable_accounts?: readonly string[]
}>

/** What the notifications and the badge ask of the mailbox. Each listener stays until the answered function is called. */
export type MailboxNotifications = Readonly<{
  getNotificationMode(accountId: string): MailNotificationMode
  isEnhancedNotificationsEnabled(): boolean
  onNotificationDeliveries(listener: (deliveries: readonly NotificationDelivery[]) => unknown): () => void
  /** The message to announce. Null while the settings do not ask for it. */
  resolveNotificationDelivery(delivery: MailDelivery): EmailRow | null
  getLocalEmailById(emailId: string): Promise<EmailRow | null>
  notifyClassifiedMailArrived(accountId: string): void
}>

/** The number on the application's icon, as the windows ask for it and report theirs. */
export type NotificationBadge = Readonly<{
  readCount(): number
  /** The main window's own unread count. */
  reportWindowCount(count: number): void
  /** Something that it counts may have changed. */
  refresh(): void
}>
