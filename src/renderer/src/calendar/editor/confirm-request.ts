// Builds the request that carries out the card's action. Whatever the request does not name stays as it is in an
// existing event.

import type { QorcalAction, QorcalActionName } from '#shared/agent/calendar-action-file.ts'
import { REMINDER_MINUTE_OPTIONS } from '#shared/calendar/constants.ts'
import { calendarTimeInstant } from '#shared/calendar/event-time.ts'
import { type GuestPermissionKey, guestPermissionsPatch } from '#shared/calendar/guest-permissions.ts'
import { sameRule, weekdayCodeForDate } from '#shared/calendar/recurrence.ts'
import { systemTimeZone, zonedWallClockISO } from '#shared/calendar/zoned-time.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type { QorcalConfirmPayload } from '#shared/types/calendar-confirm.ts'
import type {
  AttendeeInput,
  EventReminder,
  RecurrenceRule,
  RecurringScope,
} from '#shared/types/calendar-event.ts'
import { addDays } from '../days.ts'
import type { ReminderChoice } from '../reminder-choice.ts'
import type { CardState, EditedEvent } from './card-state.ts'
import { normalizeAttendeeEmail, splitGuests } from './guests.ts'
import { isOnOtherDay, type SeriesDate, toSeriesDays } from './recurrence/series-days.ts'

/** What the card's rules decide, given its state. Fields that the card does not ask for or offer are absent. */
export type ConfirmRules = Readonly<{
  verb: QorcalActionName
  /** The action, with details of the event that were loaded later. */
  action: QorcalAction
  platform: string
  outOfOffice?: Readonly<{ canDecline: boolean }> | undefined
  scope?: RecurringScope | undefined
  /** Address and meeting link in one text. */
  location: string
  /** The calendar for a new event. Empty for the account's main calendar. */
  targetCalendarId: string
  /** For an action that only adds guests: those that the event does not have yet. */
  newGuests?: readonly string[] | undefined
  offeredPermissions: readonly GuestPermissionKey[]
  isViriroroCallOffered: boolean
  notifyAttendees?: boolean | undefined
  cancelNote?: string | undefined
}>

export const buildConfirmPayload = (state: CardState, rules: ConfirmRules): QorcalConfirmPayload => {
  const { edited, account } = state
  const { verb, action, platform, outOfOffice } = rules
  const isCreate = verb === 'create'
  return omitUndefined<QorcalConfirmPayload>({
    action: verb,
    platform,
    eventId: action.eventId,
    etag: state.etag,
    // The user can confirm before the list of accounts is loaded.
    account: platform === 'caldav' ? null : (account?.email ?? action.accountEmail ?? null),
    calendarId: isCreate ? rules.targetCalendarId || null : action.calendarId,
    title: isTitleLeftOut(state) ? undefined : edited.summary,
    ...descriptionFields(state, rules),
    location: locationField(state, rules),
    ...timeFields(state, rules),
    isAllDay: allDayField(state, rules),
    ...attendeeFields(state, rules),
    ...(isCreate
      ? {
          recurrence: edited.recurrence ?? null,
          // The switch keeps its value, in case the user changes the absence back into an ordinary event.
          addOnlineMeeting: edited.addOnlineMeeting && !outOfOffice,
          colorId: edited.eventColorId,
          draftId: state.draftId,
          // The form of an absence shows no reminder.
          reminder: outOfOffice ? undefined : choiceToReminder(state.reminder.choice),
        }
      : changedFields(state)),
    onlineMeetingProvider:
      rules.isViriroroCallOffered && edited.addOnlineMeeting && edited.onlineMeetingProvider === 'viriroro'
        ? 'viriroro'
        : undefined,
    guestPermissions:
      isCreate || verb === 'modify'
        ? (guestPermissionsPatch(
            state.guestPermissions,
            state.baseline.guestPermissions,
            rules.offeredPermissions,
          ) ?? undefined)
        : undefined,
    ...(outOfOffice && outOfOfficeFields(state, { ...outOfOffice, isCreate })),
    response: state.response ?? undefined,
    scope: rules.scope,
    forwardInPlace: verb === 'forward' && action.forwardInPlace ? true : undefined,
    deleteMode: verb === 'delete' ? (action.deleteMode ?? 'personal') : undefined,
    notifyAttendees: rules.notifyAttendees,
    comment: rules.cancelNote?.trim() || undefined,
  })
}

/** Whether the card edits an event of the calendar, not a proposal of the assistant. */
export const isEditForm = ({ action, isForm }: CardState): boolean => isForm && action?.action === 'modify'

/** Whether the card edits an occurrence of a series. Its title and location must not be given to the whole series. */
const isSeriesForm = (state: CardState): boolean => isEditForm(state) && state.action?.recurring === true

/** Whether to omit the title, so that the event keeps its own. */
const isTitleLeftOut = (state: CardState): boolean => {
  const { action, edited, isForm } = state
  if (isSeriesForm(state)) return edited.summary === action?.summary
  return !isForm && action?.action === 'modify' && edited.summary === ''
}

export const areTimesChanged = ({ edited, baseline }: CardState): boolean =>
  (['startLocal', 'endLocal', 'allDay', 'timeZone'] as const).some(field => edited[field] !== baseline[field])

/**
 * Whether a series takes over the time zone of the form. Otherwise it keeps its own: with another zone, its later
 * occurrences would shift by an hour where the two change their clocks on different days. The form's zone applies when
 * the user has changed the zone, changed all-day, or chosen days that would be other days in the series' own zone.
 */
const usesTimeZoneOfForm = (state: CardState): boolean => {
  const { action, edited, baseline } = state
  if (edited.timeZone !== baseline.timeZone || edited.allDay !== baseline.allDay) return true
  if (!action || !edited.recurrence || !isRecurrenceChanged(state)) return false
  return !action.recurring || usesDaysOfForm(edited.recurrence, state)
}

const usesDaysOfForm = ({ frequency, index, weekdays }: RecurrenceRule, state: CardState): boolean => {
  const { action, edited, baseline } = state
  const before = baseline.recurrence
  const isMonthBased = frequency === 'monthly' || frequency === 'yearly'
  if (action?.seriesTimeZone) {
    const isDayNew =
      frequency !== before?.frequency || index !== before.index || weekdays?.[0] !== before.weekdays?.[0]
    // The first day of a month can be the last day of another month in the series' zone.
    return isMonthBased && isDayNew && isOnOtherDay(shownDate(state))
  }
  // Outlook does not tell the series' zone. Only its weekday shows a difference: it was another day than the form
  // shows, until the user chose this one.
  const shownDay = weekdayCodeForDate(edited.startLocal)
  const { weekdays: daysBefore = [shownDay] } = before ?? {}
  const isShownDay = weekdays ? weekdays.includes(shownDay) : isMonthBased
  return areTimesChanged(state) || (isShownDay && !daysBefore.includes(shownDay))
}

const shownDate = ({ action, edited }: CardState): SeriesDate => ({
  startTime: edited.startLocal,
  timeZone: edited.timeZone,
  allDay: edited.allDay,
  seriesTimeZone: action?.seriesTimeZone,
})

/** Whether to send the times. A start without its end and zone would be read as another time. */
export const sendsTimes = (state: CardState, { verb, action }: ConfirmRules): boolean => {
  if (verb === 'create') return true
  if (isEditForm(state)) return areTimesChanged(state) || usesTimeZoneOfForm(state)
  const isStated = action.startTime !== null || action.endTime !== null
  return verb === 'modify' && isStated && state.edited.startLocal !== ''
}

export const isRecurrenceChanged = ({ edited, baseline }: CardState): boolean =>
  edited.recurrence !== undefined &&
  (baseline.recurrence === undefined || !sameRule(edited.recurrence, baseline.recurrence))

const descriptionFields = (
  state: CardState,
  rules: ConfirmRules,
): Pick<QorcalConfirmPayload, 'description' | 'descriptionContentType'> => {
  if (!sendsDescription(state, rules)) return { description: null }
  const { description } = state.edited
  const { action, descriptionFormat } = rules.action
  const contentType = descriptionFormat === 'text' ? 'text' : 'html'
  return {
    description: description || (action === 'modify' ? '' : null),
    descriptionContentType: state.isForm || description ? contentType : undefined,
  }
}

const sendsDescription = (state: CardState, { verb, action }: ConfirmRules): boolean => {
  const { edited, baseline } = state
  if (verb === 'create') return edited.description !== ''
  if (isEditForm(state)) return edited.description !== baseline.description
  if (verb !== 'modify') return false
  // What a proposal leaves out stays as it is, unless the user has written something there.
  if (action.description?.trim()) return true
  return edited.description !== baseline.description && hasText(edited.description + baseline.description)
}

/** Whether HTML contains any text. An editor that was emptied can keep the elements of a line. */
export const hasText = (html: string): boolean => html.replace(/<[^>]*>|&nbsp;/g, '').trim() !== ''

const locationField = (state: CardState, { action, location }: ConfirmRules): string | null => {
  const isLeftOut = !state.isForm && action.location === null
  if ((isSeriesForm(state) || isLeftOut) && location === state.baseline.wholeLocation) return null
  return location || (action.action === 'modify' && (isLeftOut || action.location !== null) ? '' : null)
}

const timeFields = (state: CardState, rules: ConfirmRules) => {
  if (!sendsTimes(state, rules)) return { startTime: null, endTime: null, timezone: null }
  const { startLocal, endLocal, allDay, timeZone } = state.edited
  const timezone = timeZone || systemTimeZone()
  if (!allDay) return convertToSeriesZone(state, rules, [`${startLocal}:00`, `${endLocal}:00`], timezone)
  const [firstDay, lastDay] = [startLocal.slice(0, 10), endLocal.slice(0, 10)]
  if (!rules.outOfOffice) return { startTime: firstDay, endTime: lastDay, timezone }
  // An absence ends at an instant, even if it lasts whole days.
  const isBackwards = lastDay < firstDay
  const dayAfter = addDays(isBackwards ? firstDay : lastDay, 1)
  return { startTime: `${firstDay}T00:00:00`, endTime: `${dayAfter}T00:00:00`, timezone }
}

const convertToSeriesZone = (
  state: CardState,
  { platform, action: { seriesTimeZone }, scope = 'single' }: ConfirmRules,
  times: readonly [string, string],
  timezone: string,
) => {
  // When the new times are instants, Outlook keeps the zone of the series.
  const zone = platform === 'outlook' ? 'UTC' : seriesTimeZone
  if (scope === 'single' || !zone || usesTimeZoneOfForm(state))
    return { startTime: times[0], endTime: times[1], timezone }
  const [startTime, endTime] = times.map(time => {
    const instant = calendarTimeInstant(time, timezone)
    return platform === 'outlook' ? instant : zonedWallClockISO(new Date(instant), zone)
  })
  return { startTime, endTime, timezone: zone }
}

const allDayField = (state: CardState, { verb, action, outOfOffice }: ConfirmRules): boolean | undefined => {
  const { edited, baseline } = state
  if (outOfOffice) return false
  const isUserChoice = verb === 'create' || isEditForm(state) || edited.allDay !== baseline.allDay
  return isUserChoice ? edited.allDay : (action.allDay ?? undefined)
}

const attendeeFields = (
  state: CardState,
  { verb, action, outOfOffice, newGuests }: ConfirmRules,
): Pick<QorcalConfirmPayload, 'attendees' | 'attendeeChanges'> => {
  if (outOfOffice) return verb === 'create' ? { attendees: [] } : {}
  if (newGuests) return { attendees: newGuests }
  const attendees = listAttendees(state)
  // A proposal that names no guests does not know who is invited, so it can only add people.
  const isPartialRoster =
    !state.isForm && verb === 'modify' && !action.attendeesSpecified && action.attendees.length === 0
  if (!isPartialRoster) return { attendees }
  return attendees.length > 0 ? { attendeeChanges: { add: attendees, remove: [] } } : {}
}

/** Lists the guests. "optional" is named only for optional guests and for those whose role the user has chosen. */
const listAttendees = ({
  edited,
  optionalAttendees,
  explicitRoles,
}: Pick<CardState, 'edited' | 'optionalAttendees' | 'explicitRoles'>): readonly AttendeeInput[] =>
  splitGuests(edited.attendees).map(entry => {
    const address = normalizeAttendeeEmail(entry)
    const optional = optionalAttendees.has(address)
    const email = address || entry
    return optional || explicitRoles.has(address) ? { email, optional } : email
  })

/** The changed fields of an existing event. Null or an empty text removes what the event has. */
const changedFields = (state: CardState): Partial<QorcalConfirmPayload> => {
  const { edited, baseline } = state
  return {
    recurrence: isRecurrenceChanged(state) ? changedRecurrence(state) : undefined,
    addOnlineMeeting:
      edited.addOnlineMeeting === baseline.addOnlineMeeting ? undefined : edited.addOnlineMeeting,
    colorId: edited.eventColorId === baseline.eventColorId ? undefined : (edited.eventColorId ?? ''),
  }
}

const changedRecurrence = (state: CardState): EditedEvent['recurrence'] => {
  const { recurrence } = state.edited
  return recurrence && !usesTimeZoneOfForm(state) ? toSeriesDays(recurrence, shownDate(state)) : recurrence
}

const outOfOfficeFields = (
  { edited, action }: CardState,
  { canDecline, isCreate }: Readonly<{ canDecline: boolean; isCreate: boolean }>,
): Partial<QorcalConfirmPayload> => ({
  eventType: isCreate ? 'out_of_office' : undefined,
  oooAutoDecline: edited.oooDeclineOn && canDecline ? edited.oooMode : 'none',
  oooDeclineMessage: edited.oooDeclineOn
    ? edited.oooDeclineMessage.trim() || null
    : (action?.outOfOffice?.declineMessage ?? null),
  oooAllDay: edited.allDay,
})

/** Only certain times before the event are supported. */
export const choiceToReminder = (choice: ReminderChoice): EventReminder => {
  if (choice === null) return { mode: 'none' }
  const minutesBefore = REMINDER_MINUTE_OPTIONS.find(minutes => minutes === choice)
  return minutesBefore === undefined ? { mode: 'default' } : { mode: 'custom', minutesBefore }
}
