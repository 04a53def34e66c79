// Fills the card with the values of its action. They also become the baseline with which the user's changes are
// compared.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { QorcalAction } from '#shared/agent/calendar-action-file.ts'
import { isPrimaryCalendarAlias } from '#shared/calendar/event-identity.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { seedGuestPermissions } from '#shared/calendar/guest-permissions.ts'
import { normalizeRule } from '#shared/calendar/recurrence.ts'
import { normalizeTimeZoneId } from '#shared/calendar/time-zone-ids.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import { wordOf } from '#shared/read-fields.ts'
import type { CalendarEvent, InvitationAnswer } from '#shared/types/calendar-event.ts'
import { addDays, daysBetween } from '../../days.ts'
import type { CardState, EditedEvent } from '../card-state.ts'
import { areTimesChanged, hasText, isEditForm } from '../confirm-request.ts'
import { calendarDescriptionEditorHtml } from '../description-html.ts'
import { normalizeAttendeeEmail } from '../guests.ts'
import { toShownDays } from '../recurrence/series-days.ts'
import { emptyQorcalEventForCreate } from '../seeds.ts'
import { qorcalWallClockInput } from '../time-input.ts'
import { addMinutes, endAfterStart, laterOf, minutesBetween } from '../time-range.ts'
import { type Card, isCreate } from './card-mode.ts'
import { joinLines, splitLocation } from './location-field.ts'

const ANSWERS = ['accepted', 'tentative', 'declined'] as const satisfies readonly InvitationAnswer[]

export const seedCard = (card: Card): void => {
  const { state } = card
  const { action } = state
  if (!action) return
  const zone = normalizeTimeZoneId(action.timeZone)
  state.isTimeZoneAssumed = !zone
  Object.assign(state.edited, seededFields(card, action, zone || systemTimeZone()))

  const { edited } = state
  const guestPermissions = seedGuestPermissions(isEditForm(state) ? action.guestPermissions : undefined)
  const optionalAttendees = optionalGuestsOf(action)
  state.baseline = {
    ...edited,
    recurrence: edited.recurrence && normalizeRule(edited.recurrence),
    wholeLocation: action.location ?? '',
    optionalAttendees,
    guestPermissions,
  }
  Object.assign(state, { optionalAttendees, guestPermissions })
  state.response = wordOf(ANSWERS, action.response) ?? null
  const { calendarId } = action
  if (isCreate(card) && calendarId && !isPrimaryCalendarAlias(calendarId)) state.targetCalendarId = calendarId
}

/** Fills in the recurrence if the backend reports only later that it supports it. */
export const seedRecurrence = (card: Card): void => {
  const { state } = card
  if (!state.action || state.edited.recurrence !== undefined) return
  const recurrence = recurrenceOf(card, state.action)
  state.baseline = { ...state.baseline, recurrence: recurrence && normalizeRule(recurrence) }
  state.edited.recurrence = recurrence
}

/**
 * Completes the times of a proposal that names only a new start or a new end. Whatever it omits stays as in the event.
 */
export const completeTimes = (card: Card, event: CalendarEvent): void => {
  const { state } = card
  const { action, edited } = state
  if (action?.action !== 'modify' || areTimesChanged(state)) return
  if (event.allDay) completeDays(card, action, event)
  const { startTime, endTime } = action
  if (action.allDay || event.allDay || Boolean(startTime) === Boolean(endTime)) return
  const [from, to] = [event.startTime, event.endTime].map(time => toClockTime(time, edited.timeZone))
  if (!from || !to) return
  const startLocal = edited.startLocal || from
  const endLocal = endTime
    ? endAfterStart(startLocal, toClockTime(endTime, edited.timeZone))
    : addMinutes(startLocal, minutesBetween(from, to))
  Object.assign(edited, { startLocal, endLocal })
  state.baseline = { ...state.baseline, startLocal, endLocal }
}

/**
 * Completes the dates of an all-day event. A proposal need not repeat that the event is all-day; a time of day means
 * that it no longer is.
 */
const completeDays = (card: Card, action: QorcalAction, event: CalendarEvent): void => {
  const { state } = card
  const { startTime, endTime } = action
  const { timeZone } = state.edited
  if (action.allDay === false || !(startTime || endTime)) return
  const isMidnight = (time: string | null) => !time || toClockTime(time, timeZone).endsWith('T00:00')
  const allDay = action.allDay ?? (isMidnight(startTime) && isMidnight(endTime))
  if (!allDay) {
    if (startTime) state.action = { ...action, allDay }
    return
  }
  // Midnight in this zone can be the previous evening in the zone of the proposal.
  const dayOf = (time: string) => (action.allDay ? time : toClockTime(time, timeZone)).slice(0, 10)
  const firstDay = startTime ? dayOf(startTime) : event.startTime.slice(0, 10)
  const dayCount = daysBetween(event.startTime.slice(0, 10), event.endTime.slice(0, 10))
  // If the proposal does not say "all-day", an end at midnight belongs to the day before.
  const endsAtMidnight = !action.allDay && endTime?.length !== 10
  const statedDay = endTime && endsAtMidnight ? addDays(dayOf(endTime), -1) : endTime
  const lastDay = statedDay ?? addDays(firstDay, dayCount - 1)
  const completed = { ...action, allDay, startTime: firstDay, endTime: lastDay }
  const days = timesOf(card, completed, timeZone)
  state.action = completed
  Object.assign(state.edited, days)
  state.baseline = { ...state.baseline, ...days }
}

/**
 * Fills in the texts that a proposal omits. If the field stayed empty, a note typed there would replace the event's
 * whole text.
 */
export const completeTexts = ({ state }: Card, event: CalendarEvent): void => {
  const { action, edited, baseline } = state
  if (action?.action !== 'modify') return
  const { location: wholeLocation = '' } = event
  const isPlaceUntouched =
    edited.location === baseline.location && edited.meetingLink === baseline.meetingLink
  if (action.location === null && isPlaceUntouched) {
    const place = splitLocation(wholeLocation)
    Object.assign(edited, place)
    state.baseline = { ...state.baseline, ...place, wholeLocation }
  }
  if (!action.description?.trim() && !hasText(edited.description)) {
    const text = editorTextOf(event, action)
    edited.description = text
    state.baseline = { ...state.baseline, description: text }
  }
}

/** The event's description in the form that the card edits: some calendars store no formatting. */
export const editorTextOf = (
  { description = '', descriptionHtml, descriptionContentType }: CalendarEvent,
  { descriptionFormat }: QorcalAction,
): string =>
  descriptionFormat === 'text'
    ? description
    : calendarDescriptionEditorHtml(description, descriptionHtml, descriptionContentType)

/** The card's state without the user's changes, but with everything that was loaded since. */
export const untouchedState = (state: CardState): CardState => {
  const { wholeLocation: _, optionalAttendees, guestPermissions, ...edited } = state.baseline
  const scope = state.action?.scope ?? 'single'
  return { ...state, edited, scope, optionalAttendees, explicitRoles: new Set(), guestPermissions }
}

const optionalGuestsOf = ({ attendees, optionalAttendees = [] }: QorcalAction): ReadonlySet<string> => {
  const invited = new Set(attendees.map(normalizeAttendeeEmail))
  return new Set(optionalAttendees.map(normalizeAttendeeEmail).filter(address => invited.has(address)))
}

const seededFields = (card: Card, action: QorcalAction, timeZone: string): Partial<EditedEvent> => {
  const { isForm } = card.state
  const wholeLocation = action.location ?? ''
  const hasMeeting = (isCreate(card) || isForm) && action.onlineMeeting === true
  const { description, descriptionHtml, descriptionFormat } = action
  return {
    summary: action.summary,
    attendees: action.attendees.join(', '),
    ...timesOf(card, action, timeZone),
    ...(hasMeeting ? { location: joinLines(wholeLocation), meetingLink: '' } : splitLocation(wholeLocation)),
    description:
      descriptionFormat === 'text'
        ? (description ?? '')
        : calendarDescriptionEditorHtml(description ?? '', descriptionHtml),
    recurrence: recurrenceOf(card, action),
    timeZone,
    addOnlineMeeting: hasMeeting,
    eventColorId: isCreate(card) ? null : (action.providerEventColorId ?? null),
    eventType: isEditForm(card.state) && action.eventType === 'out_of_office' ? 'out_of_office' : 'default',
    ...outOfOfficeFields(action),
  }
}

/** Undefined for an unknown rule: null would mean "does not repeat", and saving that would end the series. */
const recurrenceOf = (card: Card, action: QorcalAction): EditedEvent['recurrence'] => {
  if (isCreate(card)) return null
  const { recurrenceRule } = action
  return card.hasNewerFeatures() && recurrenceRule ? toShownDays(recurrenceRule, action) : undefined
}

/** Automatic declining is off by default, since it answers all organisers in the user's name. */
const outOfOfficeFields = ({
  outOfOffice,
}: QorcalAction): Pick<EditedEvent, 'oooDeclineOn' | 'oooMode' | 'oooDeclineMessage'> => {
  const oooDeclineOn = outOfOffice?.autoDecline === 'new' || outOfOffice?.autoDecline === 'all'
  // An absence that declines without a message keeps none: showing the default would suggest that organisers receive
  // it.
  const usualMessage = oooDeclineOn ? '' : i18n.global.t('agent.qorcal.ooo.defaultMessage')
  return {
    oooDeclineOn,
    oooMode: outOfOffice?.autoDecline === 'all' ? 'all' : 'new',
    oooDeclineMessage: outOfOffice?.declineMessage ?? usualMessage,
  }
}

const timesOf = (
  card: Card,
  action: QorcalAction,
  zone: string,
): Pick<EditedEvent, 'startLocal' | 'endLocal' | 'allDay'> => {
  // A proposal without a start leaves the event where it is.
  if (!isCreate(card) && !action.startTime)
    return { startLocal: '', endLocal: '', allDay: action.allDay === true }
  const { isForm } = card.state
  const isAwayAllDay = isForm && action.eventType === 'out_of_office' && action.outOfOffice?.allDay === true
  const fresh = emptyQorcalEventForCreate(zone, null)
  const start = toClockTime(action.startTime ?? fresh.startTime, zone)
  const end = toClockTime(action.endTime ?? (action.startTime ? null : fresh.endTime), zone)
  if (!action.allDay && !isAwayAllDay)
    return {
      startLocal: start,
      endLocal: end ? endAfterStart(start, end) : addMinutes(start, 30),
      allDay: false,
    }

  const firstDay = (action.allDay && action.startTime ? action.startTime : start).slice(0, 10)
  const endDay = (action.allDay && action.endTime ? action.endTime : end).slice(0, 10) || firstDay
  // The calendar gives the day after the last one as the end, a file the last day itself.
  const endsAtMidnight = action.allDay || end.endsWith('T00:00')
  const lastDay = isForm && endsAtMidnight && endDay > firstDay ? addDays(endDay, -1) : endDay
  return {
    startLocal: `${firstDay}T00:00`,
    endLocal: `${laterOf(lastDay, firstDay)}T00:00`,
    allDay: true,
  }
}

/** Empty when the text is no time. */
export const toClockTime = (time: string | null, zone: string): string => {
  const clockTime = time?.length === 10 ? `${time}T00:00` : qorcalWallClockInput(time ?? '', zone)
  return calendarTimeMs(clockTime, 'UTC') === null ? '' : clockTime
}
