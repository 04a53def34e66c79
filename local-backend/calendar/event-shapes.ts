// The shapes of requests about events.

import { z } from 'zod'
import { REMINDER_MINUTE_OPTIONS } from '#shared/calendar/constants.ts'
import { isValidTimeZone } from '#shared/calendar/zoned-time.ts'
import { parseJson } from '../http/request.ts'

/**
 * Every scope passes here, whatever the provider. Only eventWrites knows the owner of the event,
 * and its assertScope refuses 'following' for Outlook with a 422.
 */
export const Scope = z.enum(['single', 'following', 'all'])
/**
 * Leaving this out has the same effect as 'all', because the writers only compare it with 'none'.
 */
export const SendUpdates = z.enum(['all', 'none'])

/**
 * This one refuses null, while nullableText below accepts null as well as a missing field.
 */
const optionalText = z.string().optional()
const nullableText = z.string().nullish()

/**
 * The default for optional only reaches the object form. A plain string stays a string after
 * parsing, so code that needs the address has to handle both forms, as updateEvent does with
 * addressOf.
 */
const Attendee = z.union([z.string(), z.object({ email: z.string(), optional: z.boolean().default(false) })])
export type Attendee = z.infer<typeof Attendee>

/**
 * Weekdays need a weekly rule or an index. Monthly with index 'second' and weekdays ['TU'] passes,
 * and the same without the index is refused. An empty weekdays list counts as given. Count and
 * until exclude each other, and a rule with neither has no end.
 */
const Rule = z
  .object({
    frequency: z.enum(['daily', 'weekly', 'monthly', 'yearly']),
    interval: z.int().positive(),
    weekdays: z.array(z.enum(['MO', 'TU', 'WE', 'TH', 'FR', 'SA', 'SU'])).optional(),
    index: z.enum(['first', 'second', 'third', 'fourth', 'last']).optional(),
    count: z.int().positive().optional(),
    until: z.iso.date().optional(),
  })
  .refine(({ frequency, weekdays, index }) => !weekdays || frequency === 'weekly' || index, {
    message: 'Weekdays do not fit this pattern',
  })
  .refine(({ count, until }) => !count || !until, { message: 'Only one end is possible' })

/**
 * A bare word carries no interval and no end; these need the object form. 'weekdays' exists only
 * as a word and is not a frequency of Rule.
 */
export const Recurrence = z.union([
  Rule,
  z.enum(['none', 'daily', 'weekdays', 'weekly', 'monthly', 'yearly']),
])

const Reminder = z.union([
  z.object({ mode: z.enum(['default', 'none']) }),
  z.object({ mode: z.literal('custom'), minutes_before: z.literal(REMINDER_MINUTE_OPTIONS) }),
])

/** Fields that a new event and a change share. */
const Written = z.object({
  title: optionalText,
  description: nullableText,
  description_content_type: z.enum(['text', 'html']).optional(),
  location: nullableText,
  start_time: nullableText,
  end_time: nullableText,
  timezone: optionalText,
  calendar_id: optionalText,
  is_all_day: z.boolean().optional(),
  attendees: z.array(Attendee).optional(),
  account_email: nullableText,
  color_id: optionalText,
  add_online_meeting: z.boolean().optional(),
  online_meeting_provider: optionalText,
  recurrence: Recurrence.nullish(),
  reminder: Reminder.optional(),
  guests_can_modify: z.boolean().optional(),
  guests_can_invite_others: z.boolean().optional(),
  guests_can_see_other_guests: z.boolean().optional(),
  all_day: z.boolean().optional(),
  ooo_auto_decline: z.enum(['none', 'new', 'all']).optional(),
  ooo_decline_message: nullableText,
})
export type Written = z.infer<typeof Written>

/**
 * The fields taken from Written stay optional, so an event without a time passes this shape and is
 * refused later by createEvent. The draft_id connects repeated attempts to save the same draft.
 */
export const NewEvent = Written.extend({
  platform: z.string(),
  draft_id: nullableText,
  send_updates: SendUpdates.optional(),
  event_type: z.literal('out_of_office').optional(),
})
export type NewEvent = z.infer<typeof NewEvent>

/**
 * Additions may use either form of Attendee, but removals are bare addresses. Without an etag,
 * getForWrite skips its check for a newer state.
 */
export const EventUpdate = Written.extend({
  etag: optionalText,
  attendee_changes: z.object({ add: z.array(Attendee), remove: z.array(z.string()) }).optional(),
})
export type EventUpdate = z.infer<typeof EventUpdate>

export const OfPlatform = z.object({ platform: z.string() })

/**
 * A request that names no scope changes one date and not the whole series.
 */
export const UpdateQuery = OfPlatform.extend({
  edit_scope: Scope.default('single'),
  send_updates: SendUpdates.optional(),
})
export type UpdateQuery = z.infer<typeof UpdateQuery>

export const DeleteQuery = OfPlatform.extend({
  delete_scope: Scope.default('single'),
  calendar_id: optionalText,
  account_email: optionalText,
  etag: optionalText,
})

/**
 * The comment travels in the mail to the guests, so it is dropped when send_updates is 'none'.
 */
export const Cancellation = z.object({
  scope: Scope.default('single'),
  etag: optionalText,
  send_updates: SendUpdates.optional(),
  comment: optionalText,
})
export type Cancellation = z.infer<typeof Cancellation>

export const Removal = z.object({ scope: Scope.default('single'), etag: optionalText })

/**
 * At least one recipient is required. With an empty list forwardEvent would find nobody to add and
 * answer 'already_invited'.
 */
export const Forward = z.object({
  recipients: z.array(z.object({ email: z.string() })).min(1),
  comment: optionalText,
  from_account: optionalText,
  /** The dates to which the recipients are added as guests. Without it they only get the invitation. */
  scope: z.enum(['single', 'all']).optional(),
})
export type Forward = z.infer<typeof Forward>

/**
 * The scope has no default here, because respondEvent chooses one itself: 'all' for an id in
 * invitedSeries, otherwise 'single'. A default would hide that the client left it open.
 */
export const Rsvp = z.object({
  response: z.enum(['accepted', 'tentative', 'declined']),
  from_account: nullableText,
  scope: z.enum(['single', 'all']).optional(),
  comment: optionalText,
})
export type Rsvp = z.infer<typeof Rsvp>

/**
 * The offset is required, as in 2030-03-04T10:00:00+01:00 or with a Z, so each text names one
 * instant whatever the time zone of the machine. That the end comes after the start is checked in
 * proposeNewTime.
 */
export const Proposal = z.object({
  proposed_start: z.iso.datetime({ offset: true }),
  proposed_end: z.iso.datetime({ offset: true }),
  message: nullableText,
  from_account: nullableText,
})
export type Proposal = z.infer<typeof Proposal>

const Span = z.object({ start: z.iso.datetime({ offset: true }), end: z.iso.datetime({ offset: true }) })

export const ColleagueWindow = Span.extend({ email: z.string(), account_email: optionalText })
export type ColleagueWindow = z.infer<typeof ColleagueWindow>

/**
 * The date is a day without a zone, so the time zone is needed to know when that day begins. An
 * unknown zone already fails while parsing.
 */
export const FreeBusyQuestion = z.object({
  platform: z.string(),
  attendees: z.array(z.string()),
  date: z.iso.date(),
  timezone: z.string().refine(isValidTimeZone),
  account_email: nullableText,
  duration_minutes: z.int().positive().optional(),
})
export type FreeBusyQuestion = z.infer<typeof FreeBusyQuestion>

export const SharingAccount = z.object({ account_email: optionalText })

export const SharingRole = SharingAccount.extend({
  role: z.enum(['none', 'freeBusyRead', 'limitedRead', 'read', 'write']),
})
export type SharingRole = z.infer<typeof SharingRole>

/**
 * The address must have the form of an email here, unlike the plain strings in Attendee and
 * Forward.
 */
export const SharingGrant = SharingRole.extend({ email: z.email() })
export type SharingGrant = z.infer<typeof SharingGrant>

const ScopeList = z.array(z.object({ account_id: z.string(), calendar_id: z.string() }))

/**
 * Here calendar_scopes arrives as text and leaves as a list:
 * '[{"account_id":"a","calendar_id":"b"}]' becomes an array with one pair. The optional() stands
 * outside the pipe, so a missing value never reaches parseJson.
 */
export const Window = Span.extend({
  calendar_ids: optionalText,
  /** A `ScopeList` as JSON. An empty list means no calendar. */
  calendar_scopes: z.string().transform(parseJson).pipe(ScopeList).optional(),
})
export type Window = z.infer<typeof Window>

/**
 * Scopes are a real array here, not JSON text as in Window, and they are required.
 */
export const Search = Span.extend({
  query: z.string().min(1),
  timezone: z.string(),
  scopes: ScopeList,
})
export type Search = z.infer<typeof Search>
