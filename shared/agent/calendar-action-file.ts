// What can be done to a calendar event, as the assistant proposes it in a file and as the calendar's own editor opens on
// it. Once the user has confirmed an action, its file says what has really become of it.

import { RECURRING_SCOPES } from '#shared/calendar/constants.ts'
import type { GuestPermissionKey, GuestPermissions } from '#shared/calendar/guest-permissions.ts'
import { bareAddressOf } from '#shared/mail/addresses.ts'
import { omitUndefined, wordOf } from '#shared/read-fields.ts'
import type {
  AttendeeResponse,
  CalendarEvent,
  OutOfOfficeInfo,
  RecurringScope,
} from '#shared/types/calendar-event.ts'
import { readElements, writeElement, writeHtmlElement } from './tagged-text.ts'

const QORCAL_ACTION_NAMES = ['create', 'modify', 'respond', 'forward', 'delete'] as const

export type QorcalActionName = (typeof QORCAL_ACTION_NAMES)[number]

/** "invited" means that no answer is known. */
export type AttendeeStanding = AttendeeResponse | 'organizer' | 'invited'

/** Somebody who asks for another time. */
export type AttendeeProposal = Readonly<{
  email: string
  name: string
  proposedStart: string
  proposedEnd: string
}>

/** How "Forward" is carried out: as a new event, by editing the event, or by inviting others to it. */
export type ForwardRoute = 'copy' | 'edit-add-guests' | 'forward-invite'

/** What an action file can hold. Fields that it leaves out are null. */
type FileFields = Readonly<{
  action: QorcalActionName
  provider: string | null
  /** Null only when the action creates an event. */
  eventId: string | null
  etag?: string
  descriptionFormat?: 'text' | 'html'
  descriptionHtml?: string
  summary: string
  /** Clock times in `timeZone`, or bare dates. */
  startTime: string | null
  endTime: string | null
  location: string | null
  description: string | null
  attendees: readonly string[]
  /** Whether the file has a list of attendees, even an empty one. */
  attendeesSpecified?: boolean
  /** The attendees who need not come, spelled as in `attendees`. */
  optionalAttendees?: readonly string[]
  calendarId: string | null
  account: string | null
  response: string | null
  timeZone: string | null
  allDay: boolean | null
  onlineMeeting: boolean | null
  /** Null after parsing: a file cannot tell whether the event repeats. */
  recurring: boolean | null
  /** Null when the file names a scope that does not exist. */
  scope?: RecurringScope | null
  /** When the action was carried out. */
  confirmedAt: string | null
}>

/** What the calendar's own editor takes over from an event as it stands there. */
export const COPIED_EVENT_FIELDS = [
  'etag',
  'accountEmail',
  'descriptionFormat',
  'descriptionHtml',
  'recurrenceRule',
  'reminder',
  'reminderSource',
] as const satisfies readonly (keyof CalendarEvent)[]

type CopiedFields = Partial<Pick<CalendarEvent, (typeof COPIED_EVENT_FIELDS)[number]>>

/** What the calendar knows about the event and no file can say. */
type EventFields = Readonly<{
  deleteMode?: 'cancel-for-all' | 'remove-from-mine' | 'personal'
  canNotifyAttendees?: boolean
  supportedEditScopes?: readonly RecurringScope[]
  /** Scopes accepted for this action. Empty when none is, absent when unknown. */
  supportedActionScopes?: readonly RecurringScope[]
  /** Keyed by address, in the form in which guests are compared. */
  attendeeResponses?: ReadonlyMap<string, AttendeeStanding>
  attendeeProposals?: readonly AttendeeProposal[]
  /** The series that the event belongs to. */
  recurringEventId?: string | null
  /** The time zone in which the series repeats, if known. */
  seriesTimeZone?: string
  /** Null when the event has the calendar's colour. */
  providerEventColorId?: string | null
  providerEventColor?: string | null
  guestPermissions?: Partial<GuestPermissions>
  supportedGuestPermissions?: readonly GuestPermissionKey[]
  eventType?: 'out_of_office'
  outOfOffice?: OutOfOfficeInfo | null
  /** Whether the user may make an out-of-office block instead. */
  typeMenu?: boolean
  /** Whether the action only adds guests. */
  attendeeForward?: boolean
  /** Whether the added guests join this event instead of a copy. */
  forwardInPlace?: boolean
  forwardRoute?: ForwardRoute
  forwardCopy?: boolean
  /** Whether to skip reading the event's details again. */
  skipDetailEnrichment?: boolean
}>

export type QorcalAction = FileFields & CopiedFields & EventFields

const PREFIX = 'qorcal-'

/** Some older files name the calendar product instead of the provider. */
const PROVIDER_NAMES: ReadonlyMap<string, string> = new Map([
  ['outlook_calendar', 'outlook'],
  ['google_calendar', 'google'],
])

const BOOLEAN_WORDS: ReadonlyMap<string, boolean> = new Map([
  ['true', true],
  ['1', true],
  ['false', false],
  ['0', false],
])

/** Reads an action file. Null for any other text, and for an action on an event that it does not name. */
export const parseQorcalFile = (text: string): QorcalAction | null => {
  // The first of two elements with one name counts.
  const values = new Map(readElements(text, PREFIX).toReversed())
  const read = (name: string): string | undefined => values.get(`${PREFIX}${name}`)?.trim()
  const filled = (name: string): string | null => read(name) || null
  const word = (name: string): string | undefined => read(name)?.toLowerCase()

  const action = wordOf(QORCAL_ACTION_NAMES, word('action'))
  const eventId = filled('event-id')
  if (!action || (action !== 'create' && !eventId)) return null

  const provider = filled('provider')
  const description = read('description')
  const descriptionFormat = wordOf(['text', 'html'] as const, read('description-format'))
  const attendees = splitAddresses(read('attendees'))
  const optionalAttendees = pickAttendees(attendees, splitAddresses(read('optional-attendees')))
  return omitUndefined<QorcalAction>({
    action,
    provider: PROVIDER_NAMES.get(provider?.toLowerCase() ?? '') ?? provider,
    eventId,
    etag: read('etag') || undefined,
    descriptionFormat,
    descriptionHtml: description && isHtml(description, descriptionFormat) ? description : undefined,
    summary: read('summary') ?? '',
    startTime: filled('start-time'),
    endTime: filled('end-time'),
    location: read('location') ?? null,
    description: description ?? null,
    attendees,
    attendeesSpecified: read('attendees') !== undefined,
    optionalAttendees: optionalAttendees.length > 0 ? optionalAttendees : undefined,
    calendarId: filled('calendar-id'),
    account: filled('account'),
    response: filled('response'),
    timeZone: filled('time-zone-name'),
    allDay: BOOLEAN_WORDS.get(word('all-day') ?? '') ?? null,
    onlineMeeting: BOOLEAN_WORDS.get(word('online-meeting') ?? '') ?? null,
    recurring: null,
    scope: read('scope') === undefined ? undefined : (wordOf(RECURRING_SCOPES, word('scope')) ?? null),
    confirmedAt: filled('confirmed-at'),
  })
}

/** Lists the file's elements without their prefix, to tell an empty value from an absent one. */
export const listQorcalElements = (text: string): ReadonlySet<string> =>
  new Set(readElements(text, PREFIX).map(([name]) => name.slice(PREFIX.length)))

const splitAddresses = (text = ''): readonly string[] =>
  text
    .split(/[,;\n]/)
    .map(address => address.trim())
    .filter(Boolean)

/** Returns the chosen attendees, each once and spelled as in `attendees`. */
const pickAttendees = (attendees: readonly string[], chosen: readonly string[]): readonly string[] => {
  const spelling = new Map(attendees.map(address => [addressKey(address), address] as const).reverse())
  return [...new Set(chosen.flatMap(address => spelling.get(addressKey(address)) ?? []))]
}

const addressKey = (address: string): string => bareAddressOf(address) || address.toLowerCase()

/** Short names count only with an attribute: people write "<b>" and "<a>" in plain text too. */
const HTML_TAG_START =
  /<(?:(?:html-blob|html|body|head|meta|style|script|div|span|p|br|table|tr|td|font|h[1-6]|ul|ol|li|strong|em|img|hr|blockquote|pre|code)\b|[abiu]\s)/i

export const isHtml = (description: string, format?: QorcalAction['descriptionFormat']): boolean => {
  if (format) return format === 'html'
  const tag = HTML_TAG_START.exec(description)
  return tag !== null && description.includes('>', tag.index)
}

/** The fields of the action's card as the user left them. Lists of addresses are joined by commas. */
export type QorcalEdits = Readonly<{
  summary: string
  location: string
  description: string
  attendees: string
  optionalAttendees: string
  startLocal: string
  endLocal: string
  /** Empty when no time was sent: a zone that was only assumed stays out of the file. */
  timeZone: string
  allDay: boolean
  onlineMeeting: boolean
}>

export type QorcalOutcome = Readonly<{
  eventId?: string
  confirmedAt?: string
  response?: string
  scope?: RecurringScope
}>

export const serializeQorcal = (
  actionName: QorcalActionName,
  edited: QorcalEdits,
  parsed: QorcalAction,
  outcome: QorcalOutcome = {},
): string => {
  const isCreate = actionName === 'create'
  const elements: readonly (readonly [name: string, value: string | null | undefined | false])[] = [
    ['action', actionName],
    ['scope', !isCreate && (outcome.scope ?? parsed.scope)],
    ['provider', parsed.provider],
    ['event-id', outcome.eventId || parsed.eventId],
    ['etag', parsed.etag],
    ['description-format', parsed.descriptionFormat],
    ['account', parsed.account],
    ['summary', edited.summary || parsed.summary],
    ['start-time', edited.startLocal || parsed.startTime],
    ['end-time', edited.endLocal || parsed.endTime],
    ['time-zone-name', edited.timeZone || parsed.timeZone],
    ['location', edited.location],
    ['description', edited.description],
    ['attendees', edited.attendees],
    ['optional-attendees', edited.optionalAttendees],
    ['calendar-id', parsed.calendarId],
    ['all-day', edited.allDay && 'true'],
    ['online-meeting', isCreate && edited.onlineMeeting && 'true'],
    ['response', outcome.response ?? parsed.response],
    ['confirmed-at', outcome.confirmedAt],
  ]
  const lines = elements.flatMap(([name, value]) => {
    if (!value) return []
    const isMarkup = name === 'description' && isHtml(value, parsed.descriptionFormat)
    return (isMarkup ? writeHtmlElement : writeElement)(`${PREFIX}${name}`, value)
  })
  return `${lines.join('\n')}\n`
}
