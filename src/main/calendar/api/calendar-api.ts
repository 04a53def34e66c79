/*
 * Builds the calendar service by joining groups of operations into one factory and calling it with
 * what they need. `createCalendarApiService` separates `imapCalendars` from the backend access,
 * makes the transport from the rest, and hands both to the factory. The transport is made once per
 * call, so two services do not share one. When `imapCalendars` is missing, its key is left out
 * altogether instead of being set to undefined.
 */
import type { BackendAccess } from '#main/session/backend-request.ts'
import { joinOperations } from '#shared/join-operations.ts'
import { schedulingCohosts } from '../scheduling/cohosts.ts'
import { schedulingLinks } from '../scheduling/links.ts'
import { calendars } from './calendars.ts'
import { colleagues } from './colleagues.ts'
import { eventAttachments } from './event-attachments.ts'
import { eventReads } from './event-reads.ts'
import { eventWrites } from './event-writes.ts'
import { freeBusy } from './free-busy.ts'
import type { ImapCalendars } from './imap-calendars.ts'
import { invitations } from './invitations.ts'
import { mailboxCalendars } from './mailbox-calendars.ts'
import { notificationSettings } from './notification-settings.ts'
import { sharing } from './sharing.ts'
import { calendarSources } from './sources.ts'
import { createCalendarTransport } from './transport.ts'

/** Sends every request for calendars. The operations lie in files by subject, and share one transport. */
const createOperations = joinOperations({
  calendarSources,
  calendars,
  colleagues,
  eventAttachments,
  eventReads,
  eventWrites,
  freeBusy,
  invitations,
  mailboxCalendars,
  notificationSettings,
  schedulingCohosts,
  schedulingLinks,
  sharing,
})

/**
 * Taken from what the factory returns, so no separate interface has to be kept in step with the
 * operation groups.
 */
export type CalendarApiService = ReturnType<typeof createOperations>

/** Without `imapCalendars`, only the calendars that the server lists are served. */
export const createCalendarApiService = ({
  imapCalendars,
  ...backend
}: BackendAccess & Readonly<{ imapCalendars?: ImapCalendars }>): CalendarApiService =>
  createOperations({ transport: createCalendarTransport(backend), ...(imapCalendars && { imapCalendars }) })
