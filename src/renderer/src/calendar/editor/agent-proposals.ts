// Reads a calendar file of the assistant as proposed changes to the event that is being edited.

import { htmlToPlain } from '#renderer/core/html/html-to-plain.ts'
import { listQorcalElements, type QorcalAction } from '#shared/agent/calendar-action-file.ts'
import { normalizeTimeZoneId } from '#shared/calendar/time-zone-ids.ts'
import { plainToHtml } from '#shared/mail/plain-html.ts'
import { addDays } from '../days.ts'
import type { CardState } from './card-state.ts'
import { calendarDescriptionEditorHtml } from './description-html.ts'
import { normalizeAttendeeEmail } from './guests.ts'
import type { ReviewField, ReviewValues } from './review-change.ts'
import { readValue, showsProposedValue } from './review-fields.ts'
import type { Card } from './rules/card-mode.ts'
import { splitLocation } from './rules/location-field.ts'
import { asksScope } from './rules/scopes.ts'
import { toClockTime } from './rules/seeding.ts'
import { addMinutes, endAfterStart, laterOf, minutesBetween, toWholeDays } from './time-range.ts'

export type Proposal<Field extends ReviewField = ReviewField> = Readonly<{
  field: Field
  value: ReviewValues[Field]
}>

/** The user's own value of a field, even while an earlier proposal covers it. */
export const readUserValue = <Field extends ReviewField>(
  state: CardState,
  field: Field,
): ReviewValues[Field] => {
  const change = state.review?.changes.find(candidate => candidate.field === field)
  return change && showsProposedValue(state, change)
    ? (change.before as ReviewValues[Field])
    : readValue(state, field)
}

/** Null when the proposed times are invalid. */
export const readProposals = (
  card: Card,
  file: QorcalAction,
  content: string,
): readonly Proposal[] | null => {
  const { state } = card
  const elements = listQorcalElements(content)
  const proposals: Proposal[] = []
  const propose = <Field extends ReviewField>(field: Field, value: ReviewValues[Field]): void =>
    void proposals.push({ field, value })

  if (elements.has('summary')) propose('summary', file.summary)
  if (file.description !== null) propose('description', descriptionIn(file, state))
  if (file.location !== null) propose('location', splitLocation(file.location))
  if (elements.has('attendees'))
    propose('attendees', {
      attendees: file.attendees.join(', '),
      optional: elements.has('optional-attendees')
        ? (file.optionalAttendees ?? []).map(normalizeAttendeeEmail).sort()
        : readUserValue(state, 'attendees').optional,
    })
  if (file.startTime || file.endTime || file.allDay !== null || file.timeZone) {
    const when = timesIn(file, readUserValue(state, 'when'))
    if (!when) return null
    propose('when', when)
  }
  if (file.onlineMeeting !== null) propose('onlineMeeting', file.onlineMeeting)
  if (file.scope && asksScope(card)) propose('scope', file.scope)
  return proposals
}

const descriptionIn = (
  { description, descriptionHtml, descriptionFormat }: QorcalAction,
  { action }: CardState,
): string => {
  const text = description ?? ''
  if (action?.descriptionFormat === 'text') return descriptionHtml ? htmlToPlain(descriptionHtml) : text
  return descriptionFormat === 'text'
    ? plainToHtml(text)
    : calendarDescriptionEditorHtml(text, descriptionHtml)
}

const timesIn = (file: QorcalAction, own: ReviewValues['when']): ReviewValues['when'] | null => {
  const timeZone = file.timeZone ? normalizeTimeZoneId(file.timeZone) : own.timeZone
  if (!timeZone) return null
  const isTimeOfDay = (stated: string | null): boolean =>
    stated !== null && !toClockTime(stated, timeZone).endsWith('T00:00')
  // A proposed time of day means that the event is no longer all-day.
  const allDay = file.allDay ?? (own.allDay && ![file.startTime, file.endTime].some(isTimeOfDay))
  const read = (stated: string | null, before: string): string => {
    const clockTime = stated ? toClockTime(stated, timeZone) : before
    // All-day events have no zone, so the date counts as it is written.
    return allDay && clockTime ? `${(stated ?? before).slice(0, 10)}T00:00` : clockTime
  }
  const startLocal = read(file.startTime, own.startLocal)
  const statedEnd = read(file.endTime, file.startTime ? endFor(startLocal, allDay, own) : own.endLocal)
  const isPossible = startLocal && (allDay ? statedEnd >= startLocal : statedEnd > startLocal)
  if (!isPossible) return null
  // The end in the file is either the day after the last one, or the same day as the start.
  const endLocal =
    allDay && file.endTime ? laterOf(`${addDays(statedEnd.slice(0, 10), -1)}T00:00`, startLocal) : statedEnd
  return { startLocal, endLocal, allDay, timeZone }
}

/** The end of an event that only gets a new start: it keeps its length. */
const endFor = (startLocal: string, allDay: boolean, own: ReviewValues['when']): string => {
  if (!startLocal || !own.startLocal) return own.endLocal
  if (own.allDay && !allDay) return endAfterStart(startLocal, '')
  const before = allDay ? toWholeDays(own, { multiDay: true }) : own
  return addMinutes(startLocal, minutesBetween(before.startLocal, before.endLocal))
}
