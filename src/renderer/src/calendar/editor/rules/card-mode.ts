// Determines the kind of card from its action and its calendar.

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
  /** The backend supports recurrence rules. */
  hasNewerFeatures: () => boolean
}>

/** The card's action, completed with what the calendar knows: a file does not say whether its event repeats. */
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

/** Includes forwarding, which adds guests by editing the event or by inviting them to it. */
export const isModify = ({ state }: Pick<Card, 'state'>): boolean =>
  state.action?.action === 'modify' || state.action?.action === 'forward'

export const verbOf = ({ state: { action } }: Pick<Card, 'state'>): QorcalActionName | null =>
  action?.attendeeForward && action.action !== 'forward' ? null : (action?.action ?? null)

const CALENDAR_PLATFORMS = { gmail: 'google', outlook: 'outlook', imap: 'caldav' } as const

/**
 * The provider of a calendar by its usual name. Files of the assistant can also use the names of mailbox providers.
 */
export const calendarPlatformOf = (provider: string | null | undefined): string => {
  const kind = canonicalPlatform(provider)
  return kind ? CALENDAR_PLATFORMS[kind] : (provider?.toLowerCase() ?? '')
}

const platformOfAccount = ({ calendar }: Card, { id, platform }: Account): string =>
  calendar.calendarAccountFor(id)?.platform ?? calendarPlatformOf(platform)

/** The subscribed calendar in which the event will be created, if one was chosen. */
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
