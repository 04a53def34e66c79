// The sections of the calendar sidebar whose order the user can change. Each account has a section of its
// own besides.

import { calendarPrefKey } from './event-identity.ts'

export const CALENDAR_ORDER_ACCOUNTS = 'accounts'
export const CALENDAR_ORDER_SHARED = 'shared'
export const CALENDAR_ORDER_COLLEAGUES = 'colleagues'
export const CALENDAR_ORDER_HOLIDAYS = 'holidays'
export const CALENDAR_ORDER_SUBSCRIPTIONS = 'subscriptions'

const COMMON_SECTIONS = [
  CALENDAR_ORDER_ACCOUNTS,
  CALENDAR_ORDER_SHARED,
  CALENDAR_ORDER_COLLEAGUES,
  CALENDAR_ORDER_HOLIDAYS,
  CALENDAR_ORDER_SUBSCRIPTIONS,
] as const

/** Includes the account, since two accounts can open the same calendar of somebody else. */
export const sharedCalendarOrderKey = calendarPrefKey

export const calendarAccountOrderKey = (accountId: string): string => `calendar:${accountId}`

/** Names a section in a log line: the key of an account's own section holds an address. */
export const calendarSectionKind = (section: string): (typeof COMMON_SECTIONS)[number] | 'calendars' =>
  COMMON_SECTIONS.find(common => common === section) ?? 'calendars'
