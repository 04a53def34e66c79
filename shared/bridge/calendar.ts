import type {
  CalendarAccountList,
  CalendarColorChange,
  CalendarConnectionStatus,
  CalendarEntry,
  CalendarNotificationSettings,
  ColorWriteResult,
  EventAttachmentRef,
  EventAttachmentResult,
  EventAttachmentUpload,
} from '#shared/types/calendar-accounts.ts'
import type {
  CalendarDeviceSearchResult,
  CalendarEvent,
  CalendarEventList,
  CalendarEventListParams,
  CalendarMutationResult,
  CalendarProposal,
  CalendarSearchParams,
  CalendarSearchResult,
  CalendarWindow,
  DeclinedMeetingsParams,
  DeclinedMeetingsResult,
  GetEventParams,
  OutlookCategory,
  ProposeNewTimeParams,
  ProposeNewTimeResult,
  RespondEventParams,
  RsvpResult,
  UpdateEventParams,
} from '#shared/types/calendar-event.ts'
import { bookingOperations } from './calendar/booking.ts'
import { peopleOperations } from './calendar/people.ts'
import { placeOperations } from './calendar/places.ts'
import { sourceOperations } from './calendar/sources.ts'
import { event, operation } from './table.ts'

export type CalendarEventsChange = Readonly<{
  /**
   * "mail": an invitation has arrived. "rsvp": one was answered. "import": one was copied into `calendarId`.
   * A change of a single event is not announced: the window that made it shows it already.
   */
  action: 'create' | 'update' | 'delete' | 'mail' | 'rsvp' | 'import'
  platform?: string
  calendarId?: string
  /** Owner of the calendar, where known. */
  accountEmail: string | null
  /** The event that was created, changed, deleted or forwarded, or any date of a series. */
  eventId?: string
  /** The meeting whose invitation was answered, or that was added from its mail. */
  icalUid?: string
}>

type CalendarPlatform = 'google' | 'outlook'

export type CalendarConnectRequest = Readonly<{
  platform: CalendarPlatform
  /** Permissions to ask for, joined with commas. Mail and calendar when absent. */
  scopes?: string
  /** Those of the permissions that the account lacks. */
  missingScopes?: readonly string[]
}>

/** The user's calendars and their events. */
export const calendarTable = {
  ...bookingOperations,
  ...peopleOperations,
  ...placeOperations,
  ...sourceOperations,
  /** Reads from the device, at once. Also returns nothing when this period was never read. */
  listEventsCached: operation<[window: CalendarWindow], CalendarEventList>(),
  /**
   * Reads from the server and updates the cache. With `joinInFlight` it shares the answer of an equal
   * request that is already running.
   */
  listEvents: operation<
    [request: CalendarEventListParams & Readonly<{ joinInFlight?: boolean }>],
    CalendarEventList
  >(),
  /**
   * Returns events without descriptions and attendees, as `searchEvents` does. Fails when the device could
   * not search, which is not the same as finding nothing.
   */
  searchEventsLocal: operation<[search: CalendarSearchParams], CalendarDeviceSearchResult>(),
  searchEvents: operation<[search: CalendarSearchParams], CalendarSearchResult>(),
  /** Null when the server knows no such event. Only this operation returns the formatted description. */
  getEvent: operation<[event: GetEventParams], CalendarEvent | null>(),

  updateEvent: operation<[change: UpdateEventParams], CalendarMutationResult>(),
  respondEvent: operation<[answer: RespondEventParams], RsvpResult>(),
  proposeNewTime: operation<[proposal: ProposeNewTimeParams], ProposeNewTimeResult>(),
  /** Lists the other times that the user has proposed. */
  listProposals: operation<
    [event: Readonly<{ eventId: string; platform: string }>],
    readonly CalendarProposal[]
  >(),
  listDeclinedMeetings: operation<[block: DeclinedMeetingsParams], DeclinedMeetingsResult>(),

  /**
   * Returns the last known status, or null, and pushes a fresh one. With `force` it waits for the fresh one.
   */
  connectionStatus: operation<[options?: Readonly<{ force?: boolean }>], CalendarConnectionStatus | null>(),
  listAccounts: operation<[], CalendarAccountList>(),
  listCalendars: operation<[], readonly CalendarEntry[]>(),
  listOutlookCategories: operation<[accountEmail: string], readonly OutlookCategory[]>(),
  /** A refusal by the provider is a result, not a failure. */
  updateCalendarColor: operation<[change: CalendarColorChange], ColorWriteResult>(),
  getNotificationSettings: operation<[], CalendarNotificationSettings>(),
  updateNotificationSettings: operation<
    [change: Partial<CalendarNotificationSettings>],
    CalendarNotificationSettings
  >(),
  uploadAttachment: operation<[file: EventAttachmentUpload], EventAttachmentResult>(),
  deleteAttachment: operation<[attachment: EventAttachmentRef], EventAttachmentResult>(),

  /** Asks the user in the browser to grant more permissions. The account comes back with them later. */
  startConnect: operation<[request: CalendarPlatform | CalendarConnectRequest], true>(),
  onEventsChanged: event<CalendarEventsChange>(),
  /** Sent whenever the status was read afresh. */
  onConnectionUpdated: event<CalendarConnectionStatus>(),
} as const
