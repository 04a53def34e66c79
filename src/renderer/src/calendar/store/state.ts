// All that the calendar store holds of a user, with its first values; `settings.ts` has what the device keeps. Each
// field is a shallow ref: a list, map or set is replaced, never changed in place. A day is a text such as "2024-09-08",
// so that the same day again wakes no watcher.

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
  /** Secondary and shared calendars included. */
  providerCalendars: readonly CalendarEntry[]
  sourcesConnected: boolean
  /** The server has said once whether there are subscriptions. */
  hasFetchedSubscriptions: boolean
  /** Accounts that the user has switched off in the calendar. The device keeps them for the next sign-in. */
  disabledAccountIds: ReadonlySet<string>
  /** What the user has shown or hidden, by `calendarPrefKey`. Every other calendar follows its provider. */
  calendarVisibility: ReadonlyMap<string, boolean>
  /** What the others did when their list was last read. Events come before that list, and hidden ones must not flash up. */
  defaultVisibility: ReadonlyMap<string, boolean>
  /** By the address of the mailbox, as it was asked for. */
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

/** Of one window of time: what the current view shows. */
type Events = {
  /** With the user's pending changes. */
  events: readonly CalendarEvent[]
  /** Rises with each change of an event, on screen or not, that the window hears of. */
  eventChanges: number
  /** Nothing of the window is on screen yet. */
  isLoading: boolean
  /** The window is on screen, and the user waits for a fresh answer. */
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

/** In half hours of one day column, from 0 to 48. The end is exclusive. */
export type PlannerSelection = Readonly<{ start: number; end: number; day: number; sourceEventId?: string }>

/** A new nonce is a new attempt, also for the same event. */
export type EventFocusRequest = EventFocus & Readonly<{ title: string; nonce: number }>

export const AGENDA_PAGE_DAYS = 30

/** Where the three views begin. */
export type Anchors = {
  rangeFirstDay: string
  /** The column of the range on which the time-zone planner sits. */
  plannerDateOffset: number
  /** The first of the month in view. */
  monthFirstDay: string
  agendaFirstDay: string
}

type Navigation = {
  agendaDaysLoaded: number
  /** Rises whenever the agenda is to show its first day, also when it begins with that day already. */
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

/** Another person's calendar, laid over the user's own. */
export type ColleagueOverlay = Readonly<{
  /** Trimmed and in lower case. No two have the same. */
  email: string
  visible: boolean
  /** What the last answer held; null before the first and after a failure. */
  viewType: 'free_busy' | 'full' | null
  events: readonly CalendarEvent[]
  isLoading: boolean
  errorCode: string | null
  color: string
  /** On trial: never stored. */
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

/** What the last reads of an account could not read. */
export type AccountReadFailure = Readonly<{
  /** The user has to sign in to the account again. */
  reauth: boolean
  /** Nothing of it was read, or not its primary calendar. */
  accountWide: boolean
  calendarIds: readonly string[]
}>

type Health = {
  /** By account id. */
  calendarAccountReadFailures: ReadonlyMap<string, AccountReadFailure>
  /** Warnings that the user has dismissed, by the key that the banner gives them. */
  dismissedCalendarHealthRows: ReadonlySet<string>
}

const createHealth = (): Health => ({
  calendarAccountReadFailures: new Map(),
  dismissedCalendarHealthRows: new Set(),
})

/** What screens read. */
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

/** Without a colour, the event goes back to that of its calendar. */
export type PendingColour = Readonly<{ hex?: string; colorId?: string }>

/** Recolours only the occurrences that have one of the `priors`, where "" stands for no colour of their own. */
export type PendingSeriesColour = PendingColour & Readonly<{ priors: ReadonlySet<string> }>

export type PendingTimes = Readonly<{ startTime: string; endTime: string; isAccepted: boolean }>
export type PendingReminder = Readonly<{ reminder: EventReminder; reminderSource?: 'event' | 'series' }>

export type PendingAnswer = Readonly<{
  status: AttendeeResponse
  expiresAt: number
  /** Of two answers the later one has the higher number. */
  seq: number
}>

export type PendingSeriesAnswer = PendingAnswer &
  Readonly<{
    /** Occurrences with one of these answers take the new one too. */
    follows: ReadonlySet<AttendeeResponse>
    /** Ids of occurrences that have the answer, that keep their own, and that are to show it once the server does. */
    forced: ReadonlySet<string>
    excluded: ReadonlySet<string>
    moved: ReadonlySet<string>
  }>

export type ConfirmedEvent = Readonly<{ event: CalendarEvent; storedAt: number }>

/**
 * What the user has changed and the lists of the server do not show yet. Since maps are replaced, a kept reference is
 * the state of its moment. "Event" keys are those of `calendarEventKey`, "series" keys name source, account and series.
 */
export type PendingChanges = {
  /** By event; the oldest first. */
  confirmedEvents: ReadonlyMap<string, ConfirmedEvent>
  /** By the bare id of the event. */
  eventColours: ReadonlyMap<string, PendingColour>
  /** By series. */
  seriesColours: ReadonlyMap<string, PendingSeriesColour>
  /** These three by event. */
  times: ReadonlyMap<string, PendingTimes>
  reminders: ReadonlyMap<string, PendingReminder>
  answers: ReadonlyMap<string, PendingAnswer>
  /** By series. */
  seriesAnswers: ReadonlyMap<string, PendingSeriesAnswer>
  /** By event. `at` is in epoch milliseconds. */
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

/** What several files of the store share and no screen sees. What one file alone needs stays in that file. */
export type InternalState = {
  /** A screen has asked for events since the sign-in. Until then nothing is loaded. */
  isStarted: boolean
  /** Names the window that `events` holds, with the calendars that were asked for. */
  eventsWindowKey: string | null
  /** What was just made, until the lists of the server have it. */
  newEvents: readonly CalendarEvent[]
  /** By the bare id of what any window has made, in epoch milliseconds. */
  createdAt: ReadonlyMap<string, number>
  /** Of the last answer of the server, in epoch milliseconds. */
  lastFetchEndedAt: number
  lastFetchDurationMs: number
  colleaguesReadAt: number
  /** Subscribed sources, by id, and their list: when they were last polled. */
  sourcePolledAt: ReadonlyMap<string, number>
  sourceRosterPolledAt: number
  sourcePollBusy: boolean
  /** Health warnings that were reported as seen. */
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
  /** Two capital letters. No two have the same. */
  countryCode: string
  visible: boolean
  events: readonly CalendarEvent[]
  isLoading: boolean
  color: string
}>

/** What belongs to no user and lives as long as the window. */
export type WindowState = {
  /** The computer's new zone that the banner offers. */
  systemTzBannerZone: string | null
  /** Epoch milliseconds, renewed at every full minute. */
  now: number
  /** At a sign-out they keep their countries and lose their events. */
  holidayOverlays: readonly HolidayOverlay[]
  holidayCountries: readonly Readonly<{ countryCode: string; name: string }>[]
  /** By source id. */
  calendarSourceBusy: ReadonlyMap<string, 'refreshing' | 'deleting'>
  /** These only rise, and no sign-out starts them over. */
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
  /** Shows no sign of it while the window is on screen. */
  quiet?: boolean
  /** Does nothing while the same question is on its way. */
  poll?: boolean
}>

/** How far the pending changes had come when the server was asked for events. */
export type AskedAt = Readonly<{ pending: Readonly<PendingChanges>; time: number }>
