// Actions that one file of the store calls in another. Their signatures stand here, so that the files need not import
// each other.

import type { ComputedRef } from 'vue'
import type {
  CalendarAccount,
  CalendarConnectionStatus,
  CalendarEntry,
} from '#shared/types/calendar-accounts.ts'
import type {
  CalendarEvent,
  CalendarMutationResult,
  CalendarReadIssue,
  CalendarWindow,
  UpdateEventParams,
} from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { GridDay } from '../grid/segments.ts'
import type { PendingChanges } from './state.ts'

export type EventLoad = Readonly<{
  /** Shows no sign of it while the window is on screen. */
  quiet?: boolean
  /** Does nothing while the same question is on its way. */
  poll?: boolean
}>

/** How far the pending changes had come when the server was asked for events. */
export type AskedAt = Readonly<{ pending: Readonly<PendingChanges>; time: number }>

export type EventWrite = Omit<UpdateEventParams, 'eventId' | 'platform'>

export type SharedActions = Readonly<{
  /** The columns of the range. */
  weekDays: ComputedRef<readonly GridDay[]>
  /** Those that show. */
  visibleWeekDays: ComputedRef<readonly GridDay[]>
  /** -1 for a day outside the range. */
  columnOfDay(day: string): number
  /** Shows the days among which this one is. */
  moveRangeTo(day: string): void
  movePlannerTo(day: string): void
  showInAgenda(day: string): void

  /** What the current view shows. */
  visibleWindow(): CalendarWindow
  /** Of the visible window. Never rejects, and does nothing before the first `init` of a user. */
  fetchEvents(load?: EventLoad): Promise<void>
  /** What the user has just made stands on the device, and a slow server lists it only seconds later. */
  showNewOnDevice(): Promise<void>
  /** The same, with the overlays: for every change of what is visible that no watcher sees. */
  refresh(): Promise<void>
  /** What the views draw. */
  visibleEvents: ComputedRef<readonly CalendarEvent[]>

  /** Takes over what the device keeps of the user's choices among accounts and calendars. */
  readRosterChoices(): void
  enabledAccountIds: ComputedRef<ReadonlySet<string>>
  refreshCalendarAccounts(): Promise<void>
  /** False when it has failed or a newer call has overtaken it. */
  refreshProviderCalendars(): Promise<boolean>
  /**
   * Of all accounts, also while one of the providers cannot list its own: whoever names calendars to the server gets
   * nothing of the others. Empty before there is a list.
   */
  knownCalendars: ComputedRef<readonly CalendarEntry[]>
  isRosterComplete(): boolean
  repeatRunningReads(): void
  calendarAccountFor(accountId: string): CalendarAccount | undefined
  calendarEntryFor(accountId: string, calendarId: string): CalendarEntry | undefined
  primaryCalendarEntryFor(accountId: string): CalendarEntry | undefined

  refreshCalendarSources(): Promise<void>
  /** Whether a calendar of a subscription shows. Throws when the server refuses. */
  setCalendarSourceEnabled(sourceId: string, calendarId: string, isEnabled: boolean): Promise<void>
  /** Lets the server read those anew that are due. */
  pollCalendarSources(): Promise<void>

  /** Adds those that the device keeps, and who do not show yet. */
  readSavedColleagues(): void
  /** A quiet read that fails leaves what shows. */
  fetchColleagueEvents(email: string, load?: EventLoad): Promise<void>
  fetchHolidayEvents(countryCode: string): Promise<void>
  /** Of colleagues and holidays that show, for the visible window. */
  refreshOverlays(): void
  /** What could not be read without a network. */
  loadMissingOverlays(): void
  /** No push tells of a change in a colleague's calendar. */
  refreshOldColleagues(): void
  overlayEvents: ComputedRef<readonly CalendarEvent[]>

  /** Of an answer of the server: which calendars it could not read, of those that were asked for. */
  recordCalendarReadCoverage(
    issues: readonly CalendarReadIssue[],
    calendarIds: readonly string[] | undefined,
    roster: readonly CalendarEntry[],
  ): void

  fetchConnection(options?: Readonly<{ force?: boolean }>): Promise<void>
  applyConnectionStatus(status: CalendarConnectionStatus): void

  /** The rows with everything on top that the user has changed. Rows without a change stay the same objects. */
  applyPendingEventPatches(rows: readonly CalendarEvent[]): readonly CalendarEvent[]
  /** Forgets the changes that a fresh answer of the server has settled. */
  retirePendingChanges(rows: readonly CalendarEvent[], asked: AskedAt): void
  /** After each change of what lies on top of the rows. */
  showPendingChanges(): void
  mergeMutationEvent(event: CalendarEvent | undefined): void
  /** For events that have changed again since a provider confirmed them, and nobody has told how they are now. */
  forgetConfirmedEvents(hasChanged: (event: CalendarEvent) => boolean): void
  forgetMeetingChanges(icalUid: string): void
  /** With an `etag`, the change is refused when the event is no longer the one that the user has seen. */
  writeEvent(event: CalendarEvent, change: EventWrite): Promise<IpcResult<CalendarMutationResult>>
}>
