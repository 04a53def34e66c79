// Builds the files that the card for calendar actions opens, and the request that creates an event without the card. Their
// content can come from strangers' mail.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import { writeElement } from '#shared/agent/tagged-text.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type { CalendarEventResolution } from '#shared/types/agent-home.ts'
import type { AgentTodo, TodoScheduleData } from '#shared/types/agent-todo.ts'
import type { QorcalConfirmPayload } from '#shared/types/calendar-confirm.ts'
import { resolveTimedEndTime } from './schedule-prefill.ts'

const NEW_MEETING_MINUTES = 30

/** Leaves out empty values. */
const writeFile = (values: Readonly<Record<string, string | null | false>>): string =>
  Object.entries(values)
    .flatMap(([name, value]) => (value ? writeElement(`qorcal-${name}`, value) : []))
    .join('\n')

/** Proposes a meeting about the to-do at the next full hour. */
export const buildScheduleQorcal = ({ meta }: AgentTodo, account: string, now = new Date()): string => {
  const zone = systemTimeZone()
  const thisHour = now
    .toTemporalInstant()
    .toZonedDateTimeISO(zone)
    .round({ smallestUnit: 'hour', roundingMode: 'floor' })
  const start = thisHour.add({ hours: 1 })
  const subject = meta.subject?.trim()
  return writeFile({
    action: 'create',
    account,
    summary: subject
      ? i18n.global.t('agent.home.qa.meetingTitleWithSubject', { subject })
      : i18n.global.t('agent.home.qa.meetingTitle'),
    'start-time': String(start.toPlainDateTime()),
    'end-time': String(start.add({ minutes: NEW_MEETING_MINUTES }).toPlainDateTime()),
    'time-zone-name': zone,
  })
}

type Proposal = Readonly<{
  schedule: TodoScheduleData
  account: string
  /** The title of an event that has none. */
  fallbackTitle: string
  addOnlineMeeting: boolean
}>

export const buildStructuredScheduleQorcal = ({
  schedule,
  account,
  fallbackTitle,
  addOnlineMeeting,
}: Proposal): string => {
  const { start, end } = timesOf(schedule)
  const timeOf = (time: string | null) => time && (schedule.allDay ? `${time}T00:00` : time)
  return writeFile({
    action: 'create',
    account,
    summary: schedule.title?.trim() || fallbackTitle,
    'start-time': timeOf(start),
    'end-time': timeOf(end),
    'time-zone-name': schedule.timezone || systemTimeZone(),
    'all-day': String(schedule.allDay),
    'online-meeting': addOnlineMeeting && 'true',
    location: schedule.location,
    description: schedule.description,
    attendees: schedule.attendees.join(', '),
  })
}

/** Opens the card, in which the user answers the invitation. */
export const buildRsvpQorcal = (
  event: Extract<CalendarEventResolution, { found: true }>,
  fallbackAccount: string,
): string =>
  writeFile({
    action: 'respond',
    'event-id': event.eventId,
    account: event.account || fallbackAccount,
    provider: event.provider,
    summary: event.summary,
    'start-time': event.startTime,
    'end-time': event.endTime,
  })

/** `draftId` must stay the same when the request is repeated, so that only one event is created. */
export const buildOneClickCreateFromStructured = ({
  schedule,
  account,
  fallbackTitle,
  addOnlineMeeting,
  platform,
  draftId,
}: Proposal & Readonly<{ platform: 'google' | 'outlook'; draftId: string }>): QorcalConfirmPayload => {
  const { start, end } = timesOf(schedule)
  return {
    action: 'create',
    platform,
    account,
    title: schedule.title?.trim() || fallbackTitle,
    description: schedule.description,
    location: schedule.location,
    startTime: start,
    endTime: end,
    timezone: schedule.timezone || systemTimeZone(),
    isAllDay: schedule.allDay,
    attendees: [...schedule.attendees],
    addOnlineMeeting,
    draftId,
  }
}

/** An all-day event lasts one day. */
const timesOf = ({ allDay, date, startTime, endTime }: TodoScheduleData) =>
  allDay ? { start: date, end: date } : { start: startTime, end: resolveTimedEndTime(startTime, endTime) }
