// The complete state of the card for one calendar action. Each rule of the card is a function over this state. Sets
// and records in it are replaced, never changed in place.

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

/** Undefined leaves the recurrence as it is; null means that the event does not repeat. */
type RecurrenceChoice = RecurrenceRule | null | undefined

/** The values in the form. */
export type EditedEvent = {
  summary: string
  /** The address, without a meeting link. */
  location: string
  /** A meeting link that the user has typed. It is joined with the address when saving. */
  meetingLink: string
  /** Addresses joined by ", ". */
  attendees: string
  /** HTML, or plain text for an event that supports nothing else. */
  description: string
  /** Local times such as "2024-05-06T09:30". For all-day events, the end is the last day itself. */
  startLocal: string
  endLocal: string
  allDay: boolean
  recurrence: RecurrenceChoice
  /** The time zone of the local times. Empty only before the form has been filled in. */
  timeZone: string
  /** For an existing event: whether it has the provider's online meeting. */
  addOnlineMeeting: boolean
  /** Empty for the meeting service of the calendar's provider. */
  onlineMeetingProvider: '' | 'viriroro'
  /** Google's colour number or Outlook's category. Null for the calendar's colour. */
  eventColorId: string | null
  eventType: 'default' | 'out_of_office'
  oooDeclineOn: boolean
  oooMode: 'new' | 'all'
  oooDeclineMessage: string
}

/** The values before the user changed anything. */
type CardBaseline = EditedEvent & {
  /** The original location, including a link. */
  wholeLocation: string
  optionalAttendees: ReadonlySet<string>
  guestPermissions: GuestPermissions
}

type ReminderState = {
  choice: ReminderChoice
  isTouched: boolean
  isLoading: boolean
  hasFailed: boolean
  /** The user's default reminder: null for none, undefined until it has been read. */
  serverDefault: ReminderMinutes | null | undefined
  /** The reminder that has already been saved, in case the rest of the form was refused. */
  saved: Readonly<{ choice: ReminderChoice; level: 'series' | 'event' }> | null
}

export type CardState = {
  /** Null for a file that contains no action. */
  action: QorcalAction | null
  /** Opened from an event or a free time in the calendar, not from a file. */
  readonly isForm: boolean
  /** The same for every attempt, so that the server creates the event only once. */
  draftId: string

  edited: EditedEvent
  baseline: CardBaseline
  /** The source named no time zone, so the computer's was assumed. */
  isTimeZoneAssumed: boolean

  /** Addresses in the form of `normalizeAttendeeEmail`. */
  optionalAttendees: ReadonlySet<string>
  /** Guests for whom the user has chosen "required" or "optional". */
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
  /** The user has set the switch for the online meeting, or accepted a proposal that sets it. */
  isMeetingTouched: boolean

  /** The mailboxes that may have calendars. */
  accounts: readonly Account[]
  account: Account | null
  isAccountLookupDone: boolean
  /** The calendar in which the event will be created. Empty for the account's main calendar. */
  targetCalendarId: string
  isTargetPicked: boolean
  /** The calendar chosen before the event became an absence, unless the user has chosen another since. */
  targetBeforeAway: Readonly<{ account?: Account; targetCalendarId: string }> | null
  calendarRoster: 'loading' | 'ready' | 'failed'
  isViriroroCallEnabled: boolean

  /** The newest version of the event that the card knows. It is sent with the next change. */
  etag: string | null
  isDescriptionLoading: boolean
  /** The formatting of the description could not be loaded. */
  hasDescriptionFailed: boolean
  /** The calendar's event with the id that the file names. Its title can differ from the one in the file. */
  namedEvent: CalendarEvent | null
  isNamedEventLoading: boolean
  agentScopeDetail: CalendarEvent | null
  isAgentScopeDetailLoading: boolean
  /** Whether the series has an online meeting. Null while that is not known. */
  seriesMeeting: boolean | null
  isSeriesMeetingLoading: boolean

  /** The assistant's proposal for the open event. */
  review: AgentReview | null
  reviewErrorText: string
  /** A proposal that waits until the event has been read. */
  pendingDraft: CalendarDraft | null

  phase: 'editing' | 'confirming' | 'done' | 'error'
  errorText: string
  isAttachmentBusy: boolean
  confirmedEventId: string
  confirmedLink: string
  /** Each approval is valid for one confirmation only. */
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

/** The initial state, before the action's values are filled in. */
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
