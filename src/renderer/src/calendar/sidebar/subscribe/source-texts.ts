// What a row of a subscribed calendar says below its name, and when its source was read last.

import { getDateTimeFormat, i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import type { CalendarSubscription, SubscriptionCalendar } from '#shared/types/calendar-accounts.ts'

const KEYS = 'calendar.subscriptions'

/**
 * Covers each status except 'active', which sourceSubtitle rules out before it looks here. A
 * status added to the type needs an entry too.
 */
const STATUS_KEYS = {
  auth_failed: `${KEYS}.statusAuthFailed`,
  unreachable: `${KEYS}.statusUnreachable`,
  disabled: `${KEYS}.statusDisabled`,
} as const

export const sourceSubtitle = (
  { status, kind, displayUrl, host }: CalendarSubscription,
  { canEdit }: SubscriptionCalendar,
): string => {
  const { t } = i18n.global
  // A status other than active wins over the read-only texts, so a broken feed shows its problem
  // and not that it is a feed.
  if (status !== 'active') return t(STATUS_KEYS[status])
  if (!canEdit) return t(`${KEYS}.${kind === 'ics' ? 'statusFeed' : 'statusReadOnly'}`)
  return displayUrl || host
}

export const sourceLastSynced = ({ lastSuccessAt }: CalendarSubscription): string => {
  const { t } = i18n.global
  if (lastSuccessAt === null) return t(`${KEYS}.neverSynced`)
  const format = getDateTimeFormat(uiLocale(), { dateStyle: 'medium', timeStyle: 'short' })
  // lastSuccessAt counts seconds while the formatter takes milliseconds: 1,700,000,000 becomes
  // 1,700,000,000,000.
  return t(`${KEYS}.lastSynced`, { time: format.format(lastSuccessAt * 1000) })
}
