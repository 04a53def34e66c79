// Notification settings and snapshots. One invalid value makes all settings fail, since they are written
// back together. An invalid entry of a snapshot is only left out, because the service does not repeat the
// others, and their notifications would be lost.

import { withZone } from '#main/foundation/absolute-time.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { isMailNotificationMode } from '#shared/mail/notification-modes.ts'
import { isRecord } from '#shared/outside-values.ts'
import { isTextList, recordOf, type WireRecord, wireBoolean, wordOf } from '#shared/read-fields.ts'
import type {
  CloudNotificationSettings,
  NotificationAnchor,
  NotificationDelivery,
  NotificationSnapshot,
} from '#shared/types/notifications.ts'
import { MailApiError } from '../mail-api-error.ts'

/**
 * An anchor needs a text in each of these fields, though the text may be empty.
 */
const ANCHOR_FIELDS = [
  'platform',
  'account',
  'message_id',
  'thread_id',
  'date',
  'category',
  'todo_id',
] as const
const ANCHOR_STATES = ['classified', 'filtered', 'unavailable'] as const

/**
 * Fields outside this list do not reach the parsed delivery.
 */
const MAIL_FIELDS = [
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

const REMINDER_FIELDS = [
  'delivery_id',
  'event_id',
  'calendar_provider',
  'notification_type',
  'title',
  'body',
  'deep_link',
  'occurred_at',
] as const

const log = getLogger('main')

const invalidAnswerError = (message: string): MailApiError => new MailApiError({ message })

/** Returns undefined unless all of them are present. */
const readRequiredStrings = <Key extends string>(
  record: WireRecord,
  keys: readonly Key[],
): Readonly<Record<Key, string>> | undefined =>
  keys.every(key => typeof record[key] === 'string')
    ? (Object.fromEntries(keys.map(key => [key, record[key]])) as Record<Key, string>)
    : undefined

/**
 * Throws at the first invalid mode, so settings are never returned in part. The flags count as set
 * only when they are exactly true.
 */
export const parseCloudNotificationSettings = (value: unknown): CloudNotificationSettings => {
  if (!isRecord(value)) throw invalidAnswerError('Missing notification settings')
  const { default_mode: defaultMode, accounts } = value
  if (!isMailNotificationMode(defaultMode)) throw invalidAnswerError('Invalid default notification mode')
  if (!isRecord(accounts)) throw invalidAnswerError('Invalid notification accounts')
  const modes = Object.entries(accounts).map(([address, account]) => {
    const { mode } = recordOf(account)
    if (!isMailNotificationMode(mode)) throw invalidAnswerError('Invalid account notification mode')
    return [address.toLowerCase(), { mode }]
  })
  // The three device fields appear together or not at all, which keeps "not supported" apart from
  // "supported but off".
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

/**
 * Throws for an invalid anchor, and parseNotificationSnapshot then leaves out just that entry.
 */
const parseAnchor = (value: unknown): NotificationAnchor => {
  const record = recordOf(value)
  const { deleted, todo_id: todoId, notify } = record
  if (deleted === true && typeof todoId === 'string') {
    const emptyFields = { platform: '', account: '', message_id: '', thread_id: '', date: '', category: '' }
    return { ...emptyFields, todo_id: todoId, status: 'filtered', notify: false, deleted }
  }
  const fields = readRequiredStrings(record, ANCHOR_FIELDS)
  const status = wordOf(ANCHOR_STATES, record.status)
  if (!fields || !status || typeof notify !== 'boolean')
    throw invalidAnswerError('Invalid notification anchor')
  return { ...fields, date: withZone(fields.date), status, notify }
}

/** Midnight without a zone may mean an all-day event, which then begins in the user's own time zone. */
const withZoneOfMeeting = (time: string): string => (/T00:00/.test(time) ? time : withZone(time))

/**
 * A delivery of any type other than a calendar reminder is read as mail, and the result then has
 * no delivery_type.
 */
const parseDelivery = (value: unknown): NotificationDelivery => {
  const record = recordOf(value)
  if (record.delivery_type === 'calendar_reminder') {
    const reminder = readRequiredStrings(record, REMINDER_FIELDS)
    // Covers both a missing field, for which the reminder is undefined, and an empty event id.
    if (!reminder?.event_id) throw invalidAnswerError('Invalid calendar reminder delivery')
    return {
      delivery_type: record.delivery_type,
      ...reminder,
      occurred_at: withZoneOfMeeting(reminder.occurred_at),
    }
  }
  const mail = readRequiredStrings(record, MAIL_FIELDS)
  // These two ids must also not be empty, while other fields, such as the subject, may be.
  if (!mail?.event_id || !mail.message_id) throw invalidAnswerError('Invalid notification delivery')
  return { ...mail, date: withZone(mail.date) }
}

/**
 * Turns a thrown error into a warning and undefined. Callers with a list replace that by an empty
 * array, so flatMap drops the entry.
 */
const readUnlessInvalid = <Entry>(value: unknown, parse: (value: unknown) => Entry): Entry | undefined => {
  try {
    return parse(value)
  } catch (error) {
    log.warn('[MailApi] Part of a notification snapshot ignored', error)
    return undefined
  }
}

/**
 * Invalid entries are skipped, but a value that is no list throws and makes the whole snapshot
 * fail.
 */
const parseDeliveries = (value: unknown): readonly NotificationDelivery[] => {
  if (!Array.isArray(value)) throw invalidAnswerError('Invalid notification deliveries')
  return value.flatMap(entry => readUnlessInvalid(entry, parseDelivery) ?? [])
}

/** Returns undefined for an answer without a snapshot. */
export const parseNotificationSnapshot = (value: unknown): NotificationSnapshot | undefined => {
  if (value === undefined) return undefined
  const { version, classifications, deliveries, settings, ...rest } = recordOf(value)
  // A snapshot counts as a reset unless the service sends exactly false, so a missing flag demands
  // the complete set of fields.
  const reset = rest.reset !== false
  const isEnabled = wireBoolean(rest.classification_enabled)
  const unavailable = isTextList(rest.unavailable_accounts) ? rest.unavailable_accounts : undefined
  // Settings need only be present here. If they turn out to be invalid, they are left out below
  // and the snapshot still succeeds.
  const isWhole = settings !== undefined && isEnabled !== undefined && unavailable !== undefined
  // With reset false, { version: "7", classifications: [] } is enough. With a reset, the same
  // answer throws, because settings, classification_enabled and unavailable_accounts are missing.
  if (typeof version !== 'string' || !version || !Array.isArray(classifications) || (reset && !isWhole))
    throw invalidAnswerError('Invalid notification snapshot')
  const readableSettings =
    settings === undefined ? undefined : readUnlessInvalid(settings, parseCloudNotificationSettings)
  // Optional fields that were not sent stay absent, so a partial snapshot does not report them as
  // empty or false.
  return {
    version,
    ...(deliveries !== undefined && { deliveries: parseDeliveries(deliveries) }),
    ...(readableSettings && { settings: readableSettings }),
    reset,
    classifications: classifications.flatMap(entry => readUnlessInvalid(entry, parseAnchor) ?? []),
    ...(isEnabled !== undefined && { classification_enabled: isEnabled }),
    ...(unavailable && { unavailable_accounts: unavailable }),
  }
}
