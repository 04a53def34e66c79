// Everything that the card for one calendar action knows. Each rule of the card is a function over this state; sets and
// records in it are replaced, never changed in place.

import type { CalendarDraft } from '#renderer/core/ports/calendar-agent-port.ts'
import type { AttendeeProposal, QorcalAction } from '#shared/agent/calendar-action-file.ts'
import { GUEST_PERMISSION_DEFAULTS, type GuestPermissions } from '#shared/calendar/guest-permissions.ts'
import type { Account } from '#shared/types/account.ts'
import type {
  CalendarEvent,
  InvitationAnswer,
  RecurrenceRule,
  RecurringScope,
  ReminderMinutes,
} from '#shared/types/calendar-event.ts'
import type { ReminderChoice } from '../reminder-choice.ts'
import type { AgentReview } from './review-change.ts'

/** Absent asserts nothing, null says that the event does not repeat. */
type RecurrenceChoice = RecurrenceRule | null | undefined

/** What the user sees and changes. */
export type EditedEvent = {
  summary: string
  /** The address alone. */
  location: string
  /** One that the user has typed. Saving joins it to the address. */
  meetingLink: string
  /** Addresses joined by ", ". */
  attendees: string
  /** HTML of the editor, or plain text for an event that has no other. */
  description: string
  /** Clock times such as "2024-05-06T09:30". Of whole days, the end is the last day itself. */
  startLocal: string
  endLocal: string
  allDay: boolean
  recurrence: RecurrenceChoice
  /** In which the clock times are meant. Empty only before the first values. */
  timeZone: string
  /** Of an event that exists: whether it has a meeting of its provider. */
  addOnlineMeeting: boolean
  /** Empty for the calendar provider's own. */
  onlineMeetingProvider: '' | 'viriroro'
  /** Google's number or Outlook's category; null for the calendar's colour. */
  eventColorId: string | null
  eventType: 'default' | 'out_of_office'
  oooDeclineOn: boolean
  oooMode: 'new' | 'all'
  oooDeclineMessage: string
}

/** What was there before the user changed anything. */
type CardBaseline = EditedEvent & {
  /** As it came, with a link in it. */
  wholeLocation: string
  optionalAttendees: ReadonlySet<string>
  guestPermissions: GuestPermissions
}

type ReminderState = {
  choice: ReminderChoice
  isTouched: boolean
  isLoading: boolean
  hasFailed: boolean
  /** The user's default: null for no reminder, absent before it was read. */
  serverDefault: ReminderMinutes | null | undefined
  /** What the card has saved already, while the rest of the form was refused. */
  saved: Readonly<{ choice: ReminderChoice; level: 'series' | 'event' }> | null
}

export type CardState = {
  /** Null for a file that holds no action. */
  action: QorcalAction | null
  /** Opened on an event or a free time of the calendar, and not on a file. */
  readonly isForm: boolean
  /** The same for every attempt, so that the server creates the event once. */
  draftId: string

  edited: EditedEvent
  baseline: CardBaseline
  /** The source named no zone, so the computer's was assumed. */
  isTimeZoneAssumed: boolean

  /** Addresses as `normalizeAttendeeEmail` gives them. */
  optionalAttendees: ReadonlySet<string>
  /** The user has said of these whether they must come. */
  explicitRoles: ReadonlySet<string>
  acceptedProposals: ReadonlySet<string>
  acceptingProposal: AttendeeProposal | null

  scope: RecurringScope
  isScopeEdited: boolean
  response: InvitationAnswer | null
  notifyAttendees: boolean
  cancelNote: string
  reminder: ReminderState
  guestPermissions: GuestPermissions
  areGuestPermissionsTouched: boolean
  /** The user, or a proposal that they have taken over, has set the switch. */
  isMeetingTouched: boolean

  /** The mailboxes that may hold calendars. */
  accounts: readonly Account[]
  account: Account | null
  isAccountLookupDone: boolean
  /** Where the event will be created. Empty for the account's main calendar. */
  targetCalendarId: string
  isTargetPicked: boolean
  /** Where it was to be before it became a time away, unless the user has chosen a calendar since. */
  targetBeforeAway: Readonly<{ account?: Account; targetCalendarId: string }> | null
  calendarRoster: 'loading' | 'ready' | 'failed'
  isViriroroCallEnabled: boolean

  /** Of the event's newest version that the card knows. It goes back with the next change. */
  etag: string | null
  isDescriptionLoading: boolean
  /** Its formatting is not known. */
  hasDescriptionFailed: boolean
  /** What the calendar has under the id that a file names. The file can call it something else. */
  namedEvent: CalendarEvent | null
  isNamedEventLoading: boolean
  agentScopeDetail: CalendarEvent | null
  isAgentScopeDetailLoading: boolean
  /** Whether the series has a meeting; null while that is not known. */
  seriesMeeting: boolean | null
  isSeriesMeetingLoading: boolean

  /** What the assistant has proposed for the open event. */
  review: AgentReview | null
  reviewErrorText: string
  /** A proposal that waits until the event has been read. */
  pendingDraft: CalendarDraft | null

  phase: 'editing' | 'confirming' | 'done' | 'error'
  /** What went wrong, as the user reads it. */
  errorText: string
  isAttachmentBusy: boolean
  confirmedEventId: string
  confirmedLink: string
  /** Each counts for one confirm. */
  isMeetingRemovalApproved: boolean
  isOutOfOfficeApproved: boolean
}

const createEditedEvent = (): EditedEvent => ({
  summary: '',
  location: '',
  meetingLink: '',
  attendees: '',
  description: '',
  startLocal: '',
  endLocal: '',
  allDay: false,
  recurrence: undefined,
  timeZone: '',
  addOnlineMeeting: false,
  onlineMeetingProvider: '',
  eventColorId: null,
  eventType: 'default',
  oooDeclineOn: false,
  oooMode: 'new',
  oooDeclineMessage: '',
})

/** The state before the action's values are filled in. */
export const createCardState = (
  action: QorcalAction | null,
  {
    isForm,
    draftId = `qorcal-${crypto.randomUUID()}`,
  }: Readonly<{ isForm: boolean; draftId?: string | undefined }>,
): CardState => ({
  action,
  isForm,
  draftId,
  edited: createEditedEvent(),
  baseline: {
    ...createEditedEvent(),
    wholeLocation: '',
    optionalAttendees: new Set(),
    guestPermissions: GUEST_PERMISSION_DEFAULTS,
  },
  isTimeZoneAssumed: false,
  optionalAttendees: new Set(),
  explicitRoles: new Set(),
  acceptedProposals: new Set(),
  acceptingProposal: null,
  scope: action?.scope ?? 'single',
  isScopeEdited: false,
  response: null,
  notifyAttendees: true,
  cancelNote: '',
  reminder: {
    choice: 'default',
    isTouched: false,
    isLoading: false,
    hasFailed: false,
    serverDefault: undefined,
    saved: null,
  },
  guestPermissions: GUEST_PERMISSION_DEFAULTS,
  areGuestPermissionsTouched: false,
  isMeetingTouched: false,
  accounts: [],
  account: null,
  isAccountLookupDone: false,
  targetCalendarId: '',
  isTargetPicked: false,
  targetBeforeAway: null,
  calendarRoster: 'loading',
  isViriroroCallEnabled: false,
  etag: action?.etag ?? null,
  isDescriptionLoading: false,
  hasDescriptionFailed: false,
  namedEvent: null,
  isNamedEventLoading: false,
  agentScopeDetail: null,
  isAgentScopeDetailLoading: false,
  seriesMeeting: null,
  isSeriesMeetingLoading: false,
  review: null,
  reviewErrorText: '',
  pendingDraft: null,
  phase: 'editing',
  errorText: '',
  isAttachmentBusy: false,
  confirmedEventId: '',
  confirmedLink: '',
  isMeetingRemovalApproved: false,
  isOutOfOfficeApproved: false,
})
