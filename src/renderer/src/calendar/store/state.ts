// Everything the calendar store holds about a user, with its initial values; `settings.ts` has what the device keeps.
// Each field is a shallow ref: a list, map or set is replaced, never changed in place. A day is a text such as
// "2024-09-08", so that setting the same day again triggers no watcher.

import type { EventFocus } from '#renderer/core/ports/calendar-entry-port.ts'
import type {
  CalendarAccount,
  CalendarConnectionStatus,
  CalendarEntry,
  CalendarSubscription,
  SharingPermission,
  SharingPlatform,
} from '#shared/types/calendar-accounts.ts'
import type {
  AttendeeResponse,
  CalendarEvent,
  EventReminder,
  OutlookCategory,
} from '#shared/types/calendar-event.ts'

type Roster = {
  calendarAccounts: readonly CalendarAccount[]
  /** Includes secondary and shared calendars. */
  providerCalendars: readonly CalendarEntry[]
  sourcesConnected: boolean
  /** The server has answered whether there are subscriptions. */
  hasFetchedSubscriptions: boolean
  /** Accounts that the user has switched off in the calendar. The device keeps them for the next sign-in. */
  disabledAccountIds: ReadonlySet<string>
  /** Calendars that the user has shown or hidden, by `calendarPrefKey`. All others follow their provider. */
  calendarVisibility: ReadonlyMap<string, boolean>
  /**
   * Whether each calendar showed when the list was last read. Events load before the list, and those of hidden
   * calendars must not flash up.
   */
  defaultVisibility: ReadonlyMap<string, boolean>
  /** Keyed by the mailbox address with which they were requested. */
  outlookCategories: Readonly<Record<string, readonly OutlookCategory[]>>
  connection: CalendarConnectionStatus
  hasFetchedConnection: boolean
}

const NOT_CONNECTED = { connected: false, oauthUrl: null } as const

const createRoster = (): Roster => ({
  calendarAccounts: [],
  providerCalendars: [],
  sourcesConnected: false,
  hasFetchedSubscriptions: false,
  disabledAccountIds: new Set(),
  calendarVisibility: new Map(),
  defaultVisibility: new Map(),
  outlookCategories: {},
  connection: { google: NOT_CONNECTED, outlook: NOT_CONNECTED, anyConnected: false },
  hasFetchedConnection: false,
})

/** The events of the dates that the current view shows. */
type Events = {
  /** The server's events with the user's pending changes applied. */
  events: readonly CalendarEvent[]
  /** Rises with each change of an event that the window is told of, on screen or not. */
  eventChanges: number
  /** Events are loading, and none of these dates are on screen yet. */
  isLoading: boolean
  /** Events are on screen, and the user waits for fresh ones. */
  isRefreshing: boolean
  errorMessage: string | null
}

const createEvents = (): Events => ({
  events: [],
  eventChanges: 0,
  isLoading: false,
  isRefreshing: false,
  errorMessage: null,
})

/** Half hours of one day column, from 0 to 48. The end is exclusive. */
export type PlannerSelection = Readonly<{ start: number; end: number; day: number; sourceEventId?: string }>

/** The nonce rises with each request, so that the same event can be requested again. */
export type EventFocusRequest = EventFocus & Readonly<{ title: string; nonce: number }>

export const AGENDA_PAGE_DAYS = 30

/** The first days of the three views, and the planner's day. */
export type Anchors = {
  rangeFirstDay: string
  /** The column of the day that the time-zone planner shows. */
  plannerDateOffset: number
  /** The first of the month in view. */
  monthFirstDay: string
  agendaFirstDay: string
}

type Navigation = {
  agendaDaysLoaded: number
  /** Rises whenever the agenda should scroll to its first day, even if that day stays the same. */
  agendaStarts: number
  plannerSelection: PlannerSelection | null
  focusRequest: EventFocusRequest | null
  /** The `calendarEventKey` of the event that a pane has found and highlights. */
  focusedEventId: string | null
}

const createNavigation = (): Navigation => ({
  agendaDaysLoaded: AGENDA_PAGE_DAYS,
  agendaStarts: 0,
  plannerSelection: null,
  focusRequest: null,
  focusedEventId: null,
})

type Sources = {
  calendarSources: readonly CalendarSubscription[]
  calendarSourcesLoaded: boolean
  calendarSourcesLoading: boolean
}

const createSources = (): Sources => ({
  calendarSources: [],
  calendarSourcesLoaded: false,
  calendarSourcesLoading: false,
})

/** Another person's calendar, shown over the user's own events. */
export type ColleagueOverlay = Readonly<{
  /** Unique; trimmed and in lower case. */
  email: string
  visible: boolean
  /** How much the person shares, as in the last answer. Null before the first answer and after a failure. */
  viewType: 'free_busy' | 'full' | null
  events: readonly CalendarEvent[]
  isLoading: boolean
  errorCode: string | null
  color: string
  /** Shown as a preview only, and never stored. */
  preview: boolean
  name: string | null
}>

type Sharing = {
  sharingPermissions: readonly SharingPermission[]
  sharingAccountEmail: string | null
  sharingPlatform: SharingPlatform
  sharingEditable: boolean
  sharingLoading: boolean
  sharingError: string | null
}

const createSharing = (): Sharing => ({
  sharingPermissions: [],
  sharingAccountEmail: null,
  sharingPlatform: 'outlook',
  sharingEditable: true,
  sharingLoading: false,
  sharingError: null,
})

/** What could not be read of an account. */
export type AccountReadFailure = Readonly<{
  /** The user has to sign in to the account again. */
  reauth: boolean
  /** Nothing could be read, or not the primary calendar. */
  accountWide: boolean
  calendarIds: readonly string[]
}>

type Health = {
  /** Keyed by account id. */
  calendarAccountReadFailures: ReadonlyMap<string, AccountReadFailure>
  /** Row keys of the warnings that the user has dismissed; `calendar-health` builds them. */
  dismissedCalendarHealthRows: ReadonlySet<string>
}

const createHealth = (): Health => ({
  calendarAccountReadFailures: new Map(),
  dismissedCalendarHealthRows: new Set(),
})

/** The part of the state that screens read. */
export const createSessionState = (anchors: Anchors) => ({
  ...createRoster(),
  ...createEvents(),
  ...anchors,
  ...createNavigation(),
  ...createSources(),
  colleagueOverlays: [] as readonly ColleagueOverlay[],
  ...createSharing(),
  ...createHealth(),
})

export type SessionState = ReturnType<typeof createSessionState>

/** Without a colour, the event returns to the colour of its calendar. */
export type PendingColour = Readonly<{ hex?: string; colorId?: string }>

/**
 * A new colour for a series. It applies to the occurrences whose colour is among the `priors`, where "" means no
 * colour of their own.
 */
export type PendingSeriesColour = PendingColour & Readonly<{ priors: ReadonlySet<string> }>

export type PendingTimes = Readonly<{ startTime: string; endTime: string; isAccepted: boolean }>
export type PendingReminder = Readonly<{ reminder: EventReminder; reminderSource?: 'event' | 'series' }>

export type PendingAnswer = Readonly<{
  status: AttendeeResponse
  expiresAt: number
  /** The later of two answers has the higher number. */
  seq: number
}>

export type PendingSeriesAnswer = PendingAnswer &
  Readonly<{
    /** Occurrences with one of these answers take the new answer too. */
    follows: ReadonlySet<AttendeeResponse>
    /**
     * Ids of occurrences: `forced` have the new answer, `excluded` keep their own, and `moved` should show it once the
     * server's list does.
     */
    forced: ReadonlySet<string>
    excluded: ReadonlySet<string>
    moved: ReadonlySet<string>
  }>

export type ConfirmedEvent = Readonly<{ event: CalendarEvent; storedAt: number }>

/**
 * Changes of the user that the server's lists do not show yet. Maps are replaced and never changed, so a kept
 * reference is a snapshot. "By event" means by `calendarEventKey`, "by series" by `seriesKeyOf`.
 */
export type PendingChanges = {
  /** Keyed by event, the oldest first. */
  confirmedEvents: ReadonlyMap<string, ConfirmedEvent>
  /** Keyed by the event's id alone. */
  eventColours: ReadonlyMap<string, PendingColour>
  /** Keyed by series. */
  seriesColours: ReadonlyMap<string, PendingSeriesColour>
  /** Times, reminders and answers are kept by event. */
  times: ReadonlyMap<string, PendingTimes>
  reminders: ReadonlyMap<string, PendingReminder>
  answers: ReadonlyMap<string, PendingAnswer>
  /** Keyed by series. */
  seriesAnswers: ReadonlyMap<string, PendingSeriesAnswer>
  /** Keyed by event. `at` is in epoch milliseconds. */
  deletions: ReadonlyMap<string, Readonly<{ at: number; icalUid: string | undefined }>>
}

export const createPendingChanges = (): PendingChanges => ({
  confirmedEvents: new Map(),
  eventColours: new Map(),
  seriesColours: new Map(),
  times: new Map(),
  reminders: new Map(),
  answers: new Map(),
  seriesAnswers: new Map(),
  deletions: new Map(),
})

/** State that several files of the store share and no screen reads. What only one file needs stays in that file. */
export type InternalState = {
  /** A screen has asked for events since the sign-in. Nothing loads before. */
  isStarted: boolean
  /** Names the dates and calendars that `events` belongs to. */
  eventsWindowKey: string | null
  /** Events that were just created, until the server's lists have them. */
  newEvents: readonly CalendarEvent[]
  /** When an event was created in any window, in epoch milliseconds, by the event's id alone. */
  createdAt: ReadonlyMap<string, number>
  /** When the server last answered, in epoch milliseconds. */
  lastFetchEndedAt: number
  lastFetchDurationMs: number
  colleaguesReadAt: number
  /** When subscriptions were last polled, by their id, and when their list was. */
  sourcePolledAt: ReadonlyMap<string, number>
  sourceRosterPolledAt: number
  sourcePollBusy: boolean
  /** Warnings already reported to telemetry as seen. */
  shownCalendarHealthRows: ReadonlySet<string>
}

export const createInternalState = (): InternalState => ({
  isStarted: false,
  eventsWindowKey: null,
  newEvents: [],
  createdAt: new Map(),
  lastFetchEndedAt: 0,
  lastFetchDurationMs: 0,
  colleaguesReadAt: 0,
  sourcePolledAt: new Map(),
  sourceRosterPolledAt: 0,
  sourcePollBusy: false,
  shownCalendarHealthRows: new Set(),
})

/** The public holidays of one country. */
export type HolidayOverlay = Readonly<{
  /** Two capital letters; unique. */
  countryCode: string
  visible: boolean
  events: readonly CalendarEvent[]
  isLoading: boolean
  color: string
}>

/** State that belongs to no user and lives as long as the window. */
export type WindowState = {
  /** The computer's new time zone, which the banner offers. */
  systemTzBannerZone: string | null
  /** The current time in epoch milliseconds, updated every full minute. */
  now: number
  /** A sign-out keeps the countries and removes their events. */
  holidayOverlays: readonly HolidayOverlay[]
  holidayCountries: readonly Readonly<{ countryCode: string; name: string }>[]
  /** Subscriptions that are being refreshed or deleted, by their id. */
  calendarSourceBusy: ReadonlyMap<string, 'refreshing' | 'deleting'>
  /** The three counters only ever rise; a sign-out does not reset them. */
  providerCalendarsLastAppliedFetchId: number
  focusNonce: number
  answerSeq: number
}

export const createWindowState = (): WindowState => ({
  systemTzBannerZone: null,
  now: Date.now(),
  holidayOverlays: [],
  holidayCountries: [],
  calendarSourceBusy: new Map(),
  providerCalendarsLastAppliedFetchId: 0,
  focusNonce: 0,
  answerSeq: 0,
})

export type EventLoad = Readonly<{
  /** Shows no loading indicator while events are on screen. */
  quiet?: boolean
  /** Does nothing while the same request is running. */
  poll?: boolean
}>

/** The pending changes at the moment when the server was asked for events. */
export type AskedAt = Readonly<{ pending: Readonly<PendingChanges>; time: number }>
