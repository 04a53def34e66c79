// What kind of card it is, which follows from its action and the calendar that it concerns.

import type { QorcalAction, QorcalActionName } from '#shared/agent/calendar-action-file.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type { Account } from '#shared/types/account.ts'
import type { useCalendar } from '../../store/use-calendar.ts'
import { type WritableCalDavCalendar, writableCalDavCalendars } from '../caldav-calendars.ts'
import type { CardState } from '../card-state.ts'
import { seriesTimeZoneOf } from '../seeds.ts'

/** What all rules and sections of a card share. */
export type Card = Readonly<{
  state: CardState
  calendar: ReturnType<typeof useCalendar>
  /** The backend knows how events repeat. */
  hasNewerFeatures: () => boolean
}>

/** A file does not know whether its event repeats; the calendar does. */
export const actionOf = ({ state }: Pick<Card, 'state'>): QorcalAction | null => {
  const { action, isForm, agentScopeDetail: detail } = state
  if (isForm || !action || !detail || detail.id !== action.eventId) return action
  const scopes = detail.capabilities?.supportedEditScopes
  return {
    ...action,
    recurring: detail.recurring,
    calendarId: action.calendarId ?? detail.calendarId ?? null,
    ...omitUndefined({ seriesTimeZone: seriesTimeZoneOf(detail) }),
    ...(scopes && { supportedEditScopes: scopes, supportedActionScopes: scopes }),
  }
}

export const isCreate = ({ state }: Pick<Card, 'state'>): boolean => state.action?.action === 'create'

/** Guests are added by editing the event, or by inviting them to it. */
export const isModify = ({ state }: Pick<Card, 'state'>): boolean =>
  state.action?.action === 'modify' || state.action?.action === 'forward'

export const verbOf = ({ state: { action } }: Pick<Card, 'state'>): QorcalActionName | null =>
  action?.attendeeForward && action.action !== 'forward' ? null : (action?.action ?? null)

const CALENDAR_PLATFORMS = { gmail: 'google', outlook: 'outlook', imap: 'caldav' } as const

/** Files of the assistant, too, can name the provider as mailboxes do. */
export const calendarPlatformOf = (provider: string | null | undefined): string => {
  const kind = canonicalPlatform(provider)
  return kind ? CALENDAR_PLATFORMS[kind] : (provider?.toLowerCase() ?? '')
}

const platformOfAccount = ({ calendar }: Card, { id, platform }: Account): string =>
  calendar.calendarAccountFor(id)?.platform ?? calendarPlatformOf(platform)

/** The calendar of a subscription in which the event will be created. */
export const targetCalDavCalendar = (card: Card): WritableCalDavCalendar | undefined =>
  isCreate(card) && card.state.targetCalendarId
    ? writableCalDavCalendars(card.calendar.calendarSources).find(
        ({ calendarId }) => calendarId === card.state.targetCalendarId,
      )
    : undefined

export const platformOf = (card: Card): string => {
  const { action, account } = card.state
  const stated = calendarPlatformOf(action?.provider)
  if (!isCreate(card)) return stated || (account ? platformOfAccount(card, account) : '')
  if (targetCalDavCalendar(card)) return 'caldav'
  return account ? platformOfAccount(card, account) : stated
}
