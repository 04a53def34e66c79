// Notification settings and snapshots. One bad value fails the whole: half a snapshot would show wrong counts, half the
// settings would be written back.

import { isMailNotificationMode } from '#shared/mail/notification-modes.ts'
import { isRecord } from '#shared/outside-values.ts'
import { recordOf, type WireRecord, wireBoolean, wordOf } from '#shared/read-fields.ts'
import type {
  CloudNotificationSettings,
  NotificationAnchor,
  NotificationDelivery,
  NotificationSnapshot,
} from '#shared/types/notifications.ts'
import { MailApiError } from '../mail-api-error.ts'

const ANCHOR_TEXTS = [
  'platform',
  'account',
  'message_id',
  'thread_id',
  'date',
  'category',
  'todo_id',
] as const
const ANCHOR_STATES = ['classified', 'filtered', 'unavailable'] as const

const MAIL_TEXTS = [
  'event_id',
  'platform',
  'account',
  'message_id',
  'thread_id',
  'date',
  'category',
  'sender',
  'subject',
] as const

const REMINDER_TEXTS = [
  'delivery_id',
  'event_id',
  'calendar_provider',
  'notification_type',
  'title',
  'body',
  'deep_link',
  'occurred_at',
] as const

const invalid = (message: string): MailApiError => new MailApiError({ message })

/** Nothing unless all of them are there. */
const textsOf = <Key extends string>(
  record: WireRecord,
  keys: readonly Key[],
): Readonly<Record<Key, string>> | undefined =>
  keys.every(key => typeof record[key] === 'string')
    ? (Object.fromEntries(keys.map(key => [key, record[key]])) as Record<Key, string>)
    : undefined

const isTextList = (value: unknown): value is readonly string[] =>
  Array.isArray(value) && value.every(entry => typeof entry === 'string')

export const parseCloudNotificationSettings = (value: unknown): CloudNotificationSettings => {
  if (!isRecord(value)) throw invalid('Missing notification settings')
  const { default_mode: defaultMode, accounts } = value
  if (!isMailNotificationMode(defaultMode)) throw invalid('Invalid default notification mode')
  if (!isRecord(accounts)) throw invalid('Invalid notification accounts')
  const modes = Object.entries(accounts).map(([address, account]) => {
    const { mode } = recordOf(account)
    if (!isMailNotificationMode(mode)) throw invalid('Invalid account notification mode')
    return [address.toLowerCase(), { mode }]
  })
  return {
    ...(value.device_settings_supported === true && {
      device_settings_supported: true,
      device_override: value.device_override === true,
      device_limit_reached: value.device_limit_reached === true,
    }),
    default_mode: defaultMode,
    accounts: Object.fromEntries(modes),
    enhanced_notifications_enabled: value.enhanced_notifications_enabled === true,
  }
}

const parseAnchor = (value: unknown): NotificationAnchor => {
  const record = recordOf(value)
  const { deleted, todo_id: todoId, notify } = record
  if (deleted === true && typeof todoId === 'string') {
    const noTexts = { platform: '', account: '', message_id: '', thread_id: '', date: '', category: '' }
    return { ...noTexts, todo_id: todoId, status: 'filtered', notify: false, deleted }
  }
  const texts = textsOf(record, ANCHOR_TEXTS)
  const status = wordOf(ANCHOR_STATES, record.status)
  if (!texts || !status || typeof notify !== 'boolean') throw invalid('Invalid notification anchor')
  return { ...texts, status, notify }
}

const parseDelivery = (value: unknown): NotificationDelivery => {
  const record = recordOf(value)
  if (record.delivery_type === 'calendar_reminder') {
    const reminder = textsOf(record, REMINDER_TEXTS)
    if (!reminder?.event_id) throw invalid('Invalid calendar reminder delivery')
    return { delivery_type: record.delivery_type, ...reminder }
  }
  const mail = textsOf(record, MAIL_TEXTS)
  if (!mail?.event_id || !mail.message_id) throw invalid('Invalid notification delivery')
  return mail
}

const parseDeliveries = (value: unknown): readonly NotificationDelivery[] => {
  if (!Array.isArray(value)) throw invalid('Invalid notification deliveries')
  return value.map(parseDelivery)
}

/** Absent for an answer that has none. */
export const parseNotificationSnapshot = (value: unknown): NotificationSnapshot | undefined => {
  if (value === undefined) return undefined
  const { version, classifications, deliveries, settings, ...rest } = recordOf(value)
  const reset = rest.reset !== false
  const isEnabled = wireBoolean(rest.classification_enabled)
  const unavailable = isTextList(rest.unavailable_accounts) ? rest.unavailable_accounts : undefined
  const isWhole = settings !== undefined && isEnabled !== undefined && unavailable !== undefined
  if (typeof version !== 'string' || !version || !Array.isArray(classifications) || (reset && !isWhole))
    throw invalid('Invalid notification snapshot')
  return {
    version,
    ...(deliveries !== undefined && { deliveries: parseDeliveries(deliveries) }),
    ...(settings !== undefined && { settings: parseCloudNotificationSettings(settings) }),
    reset,
    classifications: classifications.map(parseAnchor),
    ...(isEnabled !== undefined && { classification_enabled: isEnabled }),
    ...(unavailable && { unavailable_accounts: unavailable }),
  }
}
