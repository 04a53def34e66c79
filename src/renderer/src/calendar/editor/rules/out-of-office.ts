// Rules for a card that creates or edits an out-of-office block.

import { getDateTimeFormat, i18n } from '#renderer/core/i18n/i18n.ts'
import type { CalendarAccount } from '#shared/types/calendar-accounts.ts'
import { writableCalDavCalendars } from '../caldav-calendars.ts'
import type { EditedEvent } from '../card-state.ts'
import { isEditForm } from '../confirm-request.ts'
import { endWithinStartDay, minutesBetween } from '../time-range.ts'
import { type Card, isCreate, targetCalDavCalendar } from './card-mode.ts'

const DATE = { weekday: 'short', month: 'short', day: 'numeric' } as const
const TIME = { hour: 'numeric', minute: '2-digit', hour12: true } as const
const DATE_AND_TIME = { ...DATE, ...TIME }

const defaultTitle = (): string => i18n.global.t('agent.qorcal.ooo.defaultTitle')

const capabilityOfTarget = (card: Card): CalendarAccount['outOfOffice'] => {
  const { action, account } = card.state
  const source = targetCalDavCalendar(card)?.sourceId
  return card.calendar.outOfOfficeCapability(source ?? account?.id ?? action?.account ?? '')
}

/** The accounts and calendars in which out-of-office blocks can be created. */
const listOutOfOfficeTargets = ({ state, calendar }: Card) => {
  const isCapable = (id: string) => calendar.outOfOfficeCapability(id) !== null
  return {
    accounts: state.accounts.filter(({ id }) => isCapable(id)),
    calendars: writableCalDavCalendars(calendar.calendarSources).filter(({ sourceId }) =>
      isCapable(sourceId),
    ),
  }
}

/** Whether the user can choose between an event and an out-of-office block. */
export const offersEventTypes = (card: Card): boolean => {
  const { action } = card.state
  if (!isCreate(card) || !action?.typeMenu || action.attendeeForward) return false
  const { accounts, calendars } = listOutOfOfficeTargets(card)
  return accounts.length + calendars.length > 0
}

export const isOutOfOffice = (card: Card): boolean => {
  const { state } = card
  if (capabilityOfTarget(card) === null) return false
  return isEditForm(state)
    ? state.action?.eventType === 'out_of_office'
    : state.edited.eventType === 'out_of_office' && offersEventTypes(card)
}

export const canDecline = (card: Card): boolean => capabilityOfTarget(card) === 'full'

/** Whether the title is the default one for an absence, not typed by the user. */
export const hasDefaultTitle = ({ eventType, summary }: EditedEvent): boolean =>
  eventType === 'out_of_office' && summary === defaultTitle()

export const selectEventType = (card: Card, eventType: 'default' | 'out_of_office'): void => {
  const { state } = card
  const { edited } = state
  if (eventType === edited.eventType) return
  edited.eventType = eventType
  if (eventType === 'out_of_office') {
    moveToAwayTarget(card)
    edited.summary ||= defaultTitle()
    return
  }
  Object.assign(state, state.targetBeforeAway, { targetBeforeAway: null })
  if (edited.summary === defaultTitle()) edited.summary = ''
  const { startLocal, endLocal, allDay } = edited
  // Absences often last for days, events seldom do. An event that only runs past midnight keeps its end.
  if (!allDay && minutesBetween(startLocal, endLocal) >= 24 * 60)
    edited.endLocal = endWithinStartDay(startLocal, endLocal)
}

/** A time such as "Mon, Jun 3, 9:00 AM – 5:00 PM". */
export const describeAwayTime = ({ startLocal, endLocal, allDay }: EditedEvent, locale: string): string => {
  const format = (clockTime: string, options: Intl.DateTimeFormatOptions): string =>
    getDateTimeFormat(locale, { ...options, timeZone: 'UTC' }).format(new Date(`${clockTime}Z`))
  const isOneDay = endLocal.startsWith(startLocal.slice(0, 10))
  if (allDay)
    return isOneDay ? format(startLocal, DATE) : `${format(startLocal, DATE)} – ${format(endLocal, DATE)}`
  return `${format(startLocal, DATE_AND_TIME)} – ${format(endLocal, isOneDay ? TIME : DATE_AND_TIME)}`
}

const moveToAwayTarget = (card: Card): void => {
  const { state } = card
  const { accounts, calendars } = listOutOfOfficeTargets(card)
  const chosen = targetCalDavCalendar(card)
  if (chosen && calendars.some(({ calendarId }) => calendarId === chosen.calendarId)) return
  const account = accounts.find(({ id }) => id === state.account?.id) ?? accounts[0]
  // The same colour number means another colour in another account.
  if (chosen || account?.id !== state.account?.id) state.edited.eventColorId = null
  const { account: accountBefore, targetCalendarId } = state
  state.targetBeforeAway = { targetCalendarId, ...(accountBefore && { account: accountBefore }) }
  if (account) state.account = account
  state.targetCalendarId = account ? '' : (calendars[0]?.calendarId ?? '')
}
