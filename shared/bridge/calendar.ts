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
   * "mail": an invitation has arrived. "rsvp": one was answered. "import": one was copied into `calendarId`. A change of
   * a single event is not told: the window that made it shows it already.
   */
  action: 'create' | 'update' | 'delete' | 'mail' | 'rsvp' | 'import'
  platform?: string
  calendarId?: string
  /** Whose calendar it is, where that is known. */
  accountEmail: string | null
  /** Of what was created, changed, deleted or forwarded: an event, or any date of a series. */
  eventId?: string
  /** Of the meeting whose invitation was answered, or that was added from its mail. */
  icalUid?: string
}>

type CalendarPlatform = 'google' | 'outlook'

export type CalendarConnectRequest = Readonly<{
  platform: CalendarPlatform
  /** Joined with commas; without them mail and calendar. */
  scopes?: string
  /** Which of them the account lacks. */
  missingScopes?: readonly string[]
}>

/** The user's calendars and their events. */
export const calendarTable = {
  ...bookingOperations,
  ...peopleOperations,
  ...placeOperations,
  ...sourceOperations,
  /** From the device, at once. Empty also when nothing of the window was ever read. */
  listEventsCached: operation<[window: CalendarWindow], CalendarEventList>(),
  /** From the server, and into the cache. `joinInFlight`: the same question, asked already, answers this one too. */
  listEvents: operation<
    [request: CalendarEventListParams & Readonly<{ joinInFlight?: boolean }>],
    CalendarEventList
  >(),
  /** Both without descriptions and attendees. This one fails when the device could not look: that is not "none found". */
  searchEventsLocal: operation<[search: CalendarSearchParams], CalendarDeviceSearchResult>(),
  searchEvents: operation<[search: CalendarSearchParams], CalendarSearchResult>(),
  /** Null when the server knows no such event. Only this read has the formatted description. */
  getEvent: operation<[event: GetEventParams], CalendarEvent | null>(),

  updateEvent: operation<[change: UpdateEventParams], CalendarMutationResult>(),
  respondEvent: operation<[answer: RespondEventParams], RsvpResult>(),
  proposeNewTime: operation<[proposal: ProposeNewTimeParams], ProposeNewTimeResult>(),
  /** The user's own. */
  listProposals: operation<
    [event: Readonly<{ eventId: string; platform: string }>],
    readonly CalendarProposal[]
  >(),
  listDeclinedMeetings: operation<[block: DeclinedMeetingsParams], DeclinedMeetingsResult>(),

  /** Answers what the device remembers, or null, and pushes the fresh status. `force` waits for that. */
  connectionStatus: operation<[options?: Readonly<{ force?: boolean }>], CalendarConnectionStatus | null>(),
  listAccounts: operation<[], CalendarAccountList>(),
  listCalendars: operation<[], readonly CalendarEntry[]>(),
  listOutlookCategories: operation<[accountEmail: string], readonly OutlookCategory[]>(),
  /** A refusal by the provider is an answer, no failure. */
  updateCalendarColor: operation<[change: CalendarColorChange], ColorWriteResult>(),
  getNotificationSettings: operation<[], CalendarNotificationSettings>(),
  updateNotificationSettings: operation<
    [change: Partial<CalendarNotificationSettings>],
    CalendarNotificationSettings
  >(),
  uploadAttachment: operation<[file: EventAttachmentUpload], EventAttachmentResult>(),
  deleteAttachment: operation<[attachment: EventAttachmentRef], EventAttachmentResult>(),

  /** Asks the user in the browser to grant more. The account comes back with its new permissions later. */
  startConnect: operation<[request: CalendarPlatform | CalendarConnectRequest], true>(),
  onEventsChanged: event<CalendarEventsChange>(),
  /** Every status that was read afresh. */
  onConnectionUpdated: event<CalendarConnectionStatus>(),
} as const
