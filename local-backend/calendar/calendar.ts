// Joins all operations on the sample user's calendars. Loaded at the first request, because most runs never
// make one.

import { joinOperations } from '#shared/join-operations.ts'
import type { UserStore } from '../store/user-store.ts'
import { calendarLists } from './calendar-lists.ts'
import { Calendars } from './calendars.ts'
import { colleagues } from './colleagues.ts'
import { eventFiles } from './event-files.ts'
import { eventReads } from './event-reads.ts'
import { eventWrites } from './event-writes.ts'
import { invitationWrites } from './invitation-writes.ts'
import { mailboxCalendar } from './mailbox-calendar.ts'
import { meetingNotes } from './meeting-notes.ts'
import { followMail } from './received-mail.ts'
import { enterSampleEvents } from './sample-events.ts'
import { openScheduling } from './scheduling/scheduling.ts'
import { sharing } from './sharing.ts'
import { enterServerEvents, sources } from './sources.ts'

/**
 * Builds one context for a store and hands that same object to the set-up steps, the scheduling
 * and the joined operations, so that they all work on one `Calendars`. The set-up steps finish
 * before any operation is created.
 */
const createOperations = joinOperations({
  calendarLists,
  colleagues,
  eventFiles,
  eventReads,
  eventWrites,
  invitationWrites,
  mailboxCalendar,
  meetingNotes,
  sharing,
  sources,
})

export const calendar = (store: UserStore) => {
  // Each call makes a new `Calendars`, so a second call for the same store would not see events
  // put into the first.
  const context = { store, calendars: new Calendars(store) }
  // A store without a sample, or with one that is not lifelike, skips this step only.
  if (store.sample?.isLifelike) enterSampleEvents(context)
  enterServerEvents(context)
  followMail(context)
  return {
    calendars: context.calendars,
    scheduling: openScheduling(context),
    ...createOperations(context),
  }
}

export type Calendar = ReturnType<typeof calendar>
