// The request that carries out what stands in the card. An event that exists keeps what the request does not name.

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

/** What the card's rules make of its state. Absent for what the card does not ask or offer. */
export type ConfirmRules = Readonly<{
  verb: QorcalActionName
  /** With the details of the event that were read since. */
  action: QorcalAction
  platform: string
  outOfOffice?: Readonly<{ canDecline: boolean }> | undefined
  scope?: RecurringScope | undefined
  /** Address and link in one. */
  location: string
  /** For a new event. Empty for the main calendar of the account. */
  targetCalendarId: string
  /** Of an action that only adds guests: those that the event does not have yet. */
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
    // The user can be faster than the list of accounts.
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
          // The switch keeps what it says of the event, should that be no time away after all.
          addOnlineMeeting: edited.addOnlineMeeting && !outOfOffice,
          colorId: edited.eventColorId,
          draftId: state.draftId,
          // The form of such a block shows none.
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

/** An event of the calendar that is being edited, and not a proposal of the assistant. */
export const isEditForm = ({ action, isForm }: CardState): boolean => isForm && action?.action === 'modify'

/** One date must not give its own title and place to the whole series. */
const isSeriesForm = (state: CardState): boolean => isEditForm(state) && state.action?.recurring === true

/** A proposal without a title leaves the one that the event has. */
const isTitleLeftOut = (state: CardState): boolean => {
  const { action, edited, isForm } = state
  if (isSeriesForm(state)) return edited.summary === action?.summary
  return !isForm && action?.action === 'modify' && edited.summary === ''
}

export const areTimesChanged = ({ edited, baseline }: CardState): boolean =>
  (['startLocal', 'endLocal', 'allDay', 'timeZone'] as const).some(field => edited[field] !== baseline[field])

/**
 * A series goes on by the clock of its own zone: by that of the form, its later dates would move by an hour where the two
 * zones change their clocks on other days. The user gives it the clock of the form with another zone, with whole days, and
 * with days that mean something else in its own zone.
 */
const getsClockOfForm = (state: CardState): boolean => {
  const { action, edited, baseline } = state
  if (edited.timeZone !== baseline.timeZone || edited.allDay !== baseline.allDay) return true
  if (!action || !edited.recurrence || !isRecurrenceChanged(state)) return false
  return !action.recurring || hasDaysOfForm(edited.recurrence, state)
}

const hasDaysOfForm = ({ frequency, index, weekdays }: RecurrenceRule, state: CardState): boolean => {
  const { action, edited, baseline } = state
  const before = baseline.recurrence
  const isOfMonth = frequency === 'monthly' || frequency === 'yearly'
  if (action?.seriesTimeZone) {
    const isDayNew =
      frequency !== before?.frequency || index !== before.index || weekdays?.[0] !== before.weekdays?.[0]
    // The first of a month is the last of another one there.
    return isOfMonth && isDayNew && isOnOtherDay(shownDate(state))
  }
  // Outlook does not tell the zone. Only its day does: it was another one than the form shows, until the user chose this.
  const shownDay = weekdayCodeForDate(edited.startLocal)
  const { weekdays: daysBefore = [shownDay] } = before ?? {}
  const isShownDay = weekdays ? weekdays.includes(shownDay) : isOfMonth
  return areTimesChanged(state) || (isShownDay && !daysBefore.includes(shownDay))
}

const shownDate = ({ action, edited }: CardState): SeriesDate => ({
  startTime: edited.startLocal,
  timeZone: edited.timeZone,
  allDay: edited.allDay,
  seriesTimeZone: action?.seriesTimeZone,
})

/** A start without its end and its zone would be read as another time. */
export const doTimesTravel = (state: CardState, { verb, action }: ConfirmRules): boolean => {
  if (verb === 'create') return true
  if (isEditForm(state)) return areTimesChanged(state) || getsClockOfForm(state)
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
  if (!doesDescriptionTravel(state, rules)) return { description: null }
  const { description } = state.edited
  const { action, descriptionFormat } = rules.action
  const contentType = descriptionFormat === 'text' ? 'text' : 'html'
  return {
    description: description || (action === 'modify' ? '' : null),
    descriptionContentType: state.isForm || description ? contentType : undefined,
  }
}

const doesDescriptionTravel = (state: CardState, { verb, action }: ConfirmRules): boolean => {
  const { edited, baseline } = state
  if (verb === 'create') return edited.description !== ''
  if (isEditForm(state)) return edited.description !== baseline.description
  if (verb !== 'modify') return false
  // What a proposal leaves out stays as it is, unless the user writes something there.
  if (action.description?.trim()) return true
  return edited.description !== baseline.description && hasText(edited.description + baseline.description)
}

/** An editor that was emptied can keep the elements of a line. */
export const hasText = (html: string): boolean => html.replace(/<[^>]*>|&nbsp;/g, '').trim() !== ''

const locationField = (state: CardState, { action, location }: ConfirmRules): string | null => {
  const isLeftOut = !state.isForm && action.location === null
  if ((isSeriesForm(state) || isLeftOut) && location === state.baseline.wholeLocation) return null
  return location || (action.action === 'modify' && (isLeftOut || action.location !== null) ? '' : null)
}

const timeFields = (state: CardState, rules: ConfirmRules) => {
  if (!doTimesTravel(state, rules)) return { startTime: null, endTime: null, timezone: null }
  const { startLocal, endLocal, allDay, timeZone } = state.edited
  const timezone = timeZone || systemTimeZone()
  if (!allDay) return inSeriesZone(state, rules, [`${startLocal}:00`, `${endLocal}:00`], timezone)
  const [firstDay, lastDay] = [startLocal.slice(0, 10), endLocal.slice(0, 10)]
  if (!rules.outOfOffice) return { startTime: firstDay, endTime: lastDay, timezone }
  // Such a block ends with an instant, also when it lasts whole days.
  const isBackwards = lastDay < firstDay
  const dayAfter = addDays(isBackwards ? firstDay : lastDay, 1)
  return { startTime: `${firstDay}T00:00:00`, endTime: `${dayAfter}T00:00:00`, timezone }
}

const inSeriesZone = (
  state: CardState,
  { platform, action: { seriesTimeZone }, scope = 'single' }: ConfirmRules,
  times: readonly [string, string],
  timezone: string,
) => {
  // Outlook keeps the zone of a series when the new times are instants.
  const zone = platform === 'outlook' ? 'UTC' : seriesTimeZone
  if (scope === 'single' || !zone || getsClockOfForm(state))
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
  // A proposal that names nobody does not know who is invited, so it can only add people.
  const isPartialRoster =
    !state.isForm && verb === 'modify' && !action.attendeesSpecified && action.attendees.length === 0
  if (!isPartialRoster) return { attendees }
  return attendees.length > 0 ? { attendeeChanges: { add: attendees, remove: [] } } : {}
}

/** With a word about whether they must come, for those who need not and those of whom the user has said it. */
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

/** Null and empty take away what the event has. */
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
  return recurrence && !getsClockOfForm(state) ? toSeriesDays(recurrence, shownDate(state)) : recurrence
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

/** The calendars take only some lead times. */
export const choiceToReminder = (choice: ReminderChoice): EventReminder => {
  if (choice === null) return { mode: 'none' }
  const minutesBefore = REMINDER_MINUTE_OPTIONS.find(minutes => minutes === choice)
  return minutesBefore === undefined ? { mode: 'default' } : { mode: 'custom', minutesBefore }
}
