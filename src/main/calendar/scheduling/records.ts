// Reads and writes booking links, the hours in which they offer times, and bookings. A row that cannot be read is left
// out. `hosts.ts` reads who takes part, and is stricter.

import { withZone } from '#main/foundation/absolute-time.ts'
import { SCHEDULING_VIDEO_PROVIDER_IDS } from '#shared/calendar/constants.ts'
import { isRecord, recordOf } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  omitUndefined,
  recordsIn,
  stringsIn,
  textOrNull,
  type WireRecord,
  wireList,
  wireText,
  wordOf,
} from '#shared/read-fields.ts'
import type {
  SchedulingBooking,
  SchedulingDateOverride,
  SchedulingEventType,
  SchedulingEventTypeInput,
  SchedulingLink,
  SchedulingLinkInfo,
  SchedulingQuestion,
  SchedulingSchedule,
  SchedulingVideoProviderOption,
  SchedulingWindow,
} from '#shared/types/scheduling.ts'
import { schedulingHostsFromApi, schedulingProblemsFromApi } from './hosts.ts'

/**
 * An unknown word in either of these two lists loses the whole link. Unknown location and question
 * types are milder: they become null and 'text'.
 */
const ASSIGNMENT_MODES = ['single', 'collective'] as const
const AVAILABILITY_MODES = ['shared', 'per_host'] as const
const LOCATION_TYPES = ['video', 'in_person', 'phone', 'custom'] as const
const QUESTION_TYPES = ['text', 'textarea', 'select'] as const

/**
 * Lower bound for the step between offered start times: a server value of 0 is read as 5, and a
 * missing one as 15.
 */
const MIN_INCREMENT_MINUTES = 5
/**
 * Ten characters, the day part at the front of an ISO date.
 */
const DAY_LENGTH = '2027-01-04'.length
/**
 * Order is priority: a booking takes the first of these fields that holds filled text.
 */
const MEETING_URL_FIELDS = [
  'meeting_url',
  'video_conference_url',
  'conference_url',
  'online_meeting_url',
  'join_url',
]

/**
 * Cuts off a time of day: '2027-01-04T00:00:00Z' becomes '2027-01-04'. The form of the text is not
 * checked here; the date overrides do that themselves.
 */
const dayOf = (value: unknown): string | null => textOrNull(value)?.slice(0, DAY_LENGTH) ?? null

/** Whether a field contains an unknown word or null. Only older servers leave it out. */
const isUnreadable = (words: readonly string[], value: unknown): boolean =>
  value !== undefined && !words.some(word => word === value)

/**
 * Two kinds of fields are told apart. Identity, modes and hosts must be readable or the link is
 * refused; for the rest a missing or unreadable value is replaced by a default, left out or set to
 * null.
 */
export const schedulingEventTypeFromApi = (value: unknown): SchedulingEventType | undefined => {
  if (!isRecord(value)) return undefined
  const { id, name, slug, assignment_mode, availability_mode } = value
  if (typeof id !== 'string' || typeof name !== 'string' || typeof slug !== 'string') return undefined
  // Has to come before wordOf below, which gives undefined both for a missing mode and for an
  // unknown one. Without this check an unknown mode would look like a link of an older server.
  if (isUnreadable(ASSIGNMENT_MODES, assignment_mode) || isUnreadable(AVAILABILITY_MODES, availability_mode))
    return undefined
  const hosts = schedulingHostsFromApi(value.hosts)
  // The host reader returns undefined for missing hosts and for unreadable ones. Only the raw
  // field tells the two apart, and only the second case refuses the link.
  if (value.hosts !== undefined && !hosts) return undefined
  // Zero, negative and missing values all mean no limit and end up as null below.
  const maxBookingsPerDay = finiteNumber(value.max_bookings_per_day) ?? 0
  // Modes, hosts and problems are dropped from the result when undefined. An unreadable list of
  // problems therefore costs only the problems, while unreadable hosts cost the link.
  return omitUndefined({
    id,
    assignmentMode: wordOf(ASSIGNMENT_MODES, assignment_mode),
    availabilityMode: wordOf(AVAILABILITY_MODES, availability_mode),
    hosts,
    problems: schedulingProblemsFromApi(value.problems),
    name,
    slug,
    durationMinutes: finiteNumber(value.duration_minutes) ?? 30,
    color: textOrNull(value.color),
    status: value.status === 'inactive' ? 'inactive' : 'active',
    description: textOrNull(value.description),
    timezone: textOrNull(value.timezone),
    calendarId: textOrNull(value.calendar_id),
    minNoticeHours: finiteNumber(value.min_notice_hours) ?? 4,
    schedulingWindowDays: finiteNumber(value.scheduling_window_days) ?? 60,
    ...locationFromApi(value),
    bufferBeforeMinutes: finiteNumber(value.buffer_before_minutes) ?? 0,
    bufferAfterMinutes: finiteNumber(value.buffer_after_minutes) ?? 0,
    maxBookingsPerDay: maxBookingsPerDay > 0 ? maxBookingsPerDay : null,
    // Kept unchanged: the link is saved with this word, and there are two words for the same.
    schedulingWindowType: filledText(value.scheduling_window_type) ?? 'rolling_days',
    schedulingWindowStart: dayOf(value.scheduling_window_start),
    schedulingWindowEnd: dayOf(value.scheduling_window_end),
    startTimeIncrementMinutes: Math.max(
      MIN_INCREMENT_MINUTES,
      finiteNumber(value.start_time_increment_minutes) ?? 15,
    ),
    customQuestions: schedulingQuestionsFromApi(value.custom_questions),
    confirmationMessage: textOrNull(value.confirmation_message),
    isSecret: value.is_secret === true,
    addVideoConference: value.add_video_conference !== false,
    videoProvider:
      wordOf(SCHEDULING_VIDEO_PROVIDER_IDS, value.video_provider) ??
      (value.add_video_conference === false ? 'none' : 'auto'),
    availabilityScheduleId: textOrNull(value.availability_schedule_id),
  } as const)
}

/** Leaves out a link whose hosts cannot be read, because nobody could change it safely. */
export const schedulingEventTypesFromApi = (value: unknown): readonly SchedulingEventType[] =>
  wireList(recordOf(value).event_types).flatMap(row => schedulingEventTypeFromApi(row) ?? [])

/**
 * If there is a nested location, only that counts: an address beside it is left over from before the link changed to
 * video.
 */
const locationFromApi = ({ location, location_type, location_value }: WireRecord) => {
  // Type and value are always taken from the same place. With { type: 'video', value: null }
  // beside an old 'Quay 2', the value stays null; falling back field by field would bring the old
  // address back.
  const { type, value } = isRecord(location) ? location : { type: location_type, value: location_value }
  return { locationType: wordOf(LOCATION_TYPES, type) ?? null, locationValue: textOrNull(value) }
}

/**
 * Reads the questions for the guest. Entries without any label are left out, since there would be
 * nothing to ask.
 */
const schedulingQuestionsFromApi = (value: unknown): readonly SchedulingQuestion[] =>
  wireList(value).flatMap((entry, index) => {
    const question = recordOf(entry)
    // The first filled one of three field names wins, so an empty label with the name 'Size' gives
    // 'Size'.
    const label = [question.label, question.name, question.question].map(filledText).find(Boolean)
    if (!label) return []
    const type = wordOf(QUESTION_TYPES, question.type) ?? 'text'
    // A missing id is made from the position in the raw list, counting skipped entries: the third
    // entry is q3 even if the first two were left out. Such an id changes when the server's order
    // changes. Options are kept for select questions only, without the empty ones.
    return {
      id: filledText(question.id) ?? `q${index + 1}`,
      label,
      type,
      required: question.required === true,
      ...(type === 'select' && { options: stringsIn(question.options).filter(Boolean) }),
    }
  })

/**
 * A window needs both ends as text; one without either is left out and the others stay.
 */
const windowsFromApi = (value: unknown): readonly SchedulingWindow[] =>
  recordsIn(value).flatMap(({ start_time: startTime, end_time: endTime }) =>
    typeof startTime === 'string' && typeof endTime === 'string' ? { startTime, endTime } : [],
  )

const schedulingDateOverridesFromApi = (value: unknown): readonly SchedulingDateOverride[] =>
  recordsIn(value).flatMap(({ date, available, windows }) => {
    const day = dayOf(date)
    // Needed after the cut to ten characters, which lets other text through: '4 January' is short
    // enough to survive it whole. An override without available counts as available.
    if (!day || !/^\d{4}-\d{2}-\d{2}$/.test(day)) return []
    return { date: day, available: available !== false, windows: windowsFromApi(windows) }
  })

/** Writes both keys for video, whichever is given, because some servers know only the older one. */
const videoForApi = ({ videoProvider, addVideoConference }: SchedulingEventTypeInput) => {
  // The provider decides if both are given, so the two keys cannot contradict each other: 'none'
  // is sent with add_video_conference false, every other provider with true.
  if (videoProvider !== undefined)
    return { video_provider: videoProvider, add_video_conference: videoProvider !== 'none' }
  // Nothing about video was changed, so neither key may be sent.
  if (addVideoConference === undefined) return {}
  return { video_provider: addVideoConference ? 'auto' : 'none', add_video_conference: addVideoConference }
}

/** Fields that the input leaves out stay unchanged on the server; null clears them. */
export const schedulingEventTypeInputToApi = (input: SchedulingEventTypeInput): Record<string, unknown> => {
  const { locationType, locationValue, customQuestions } = input
  // The server gets type and value as one object, so changing either writes both. A value alone is
  // sent with the type 'video', and a type alone clears the value. Callers who change an address
  // of another type must pass that type too.
  const hasLocation = locationType !== undefined || locationValue !== undefined
  // The counterpart of schedulingEventTypeFromApi. A new field of a link has to be added in both,
  // or it is shown but not saved. Only undefined is removed, so null, 0 and false reach the
  // server.
  return omitUndefined({
    assignment_mode: input.assignmentMode,
    availability_mode: input.availabilityMode,
    name: input.name,
    slug: input.slug,
    description: input.description,
    duration_minutes: input.durationMinutes,
    color: input.color,
    timezone: input.timezone,
    calendar_id: input.calendarId,
    status: input.status,
    location: hasLocation ? { type: locationType ?? 'video', value: locationValue ?? null } : undefined,
    buffer_before_minutes: input.bufferBeforeMinutes,
    buffer_after_minutes: input.bufferAfterMinutes,
    min_notice_hours: input.minNoticeHours,
    max_bookings_per_day: input.maxBookingsPerDay,
    scheduling_window_type: input.schedulingWindowType,
    scheduling_window_days: input.schedulingWindowDays,
    scheduling_window_start: input.schedulingWindowStart,
    scheduling_window_end: input.schedulingWindowEnd,
    start_time_increment_minutes: input.startTimeIncrementMinutes,
    custom_questions: customQuestions?.map(({ id, label, type, required, options = [] }) => ({
      id,
      label,
      type,
      required,
      ...(type === 'select' && { options }),
    })),
    confirmation_message: input.confirmationMessage,
    is_secret: input.isSecret,
    ...videoForApi(input),
    availability_schedule_id: input.availabilityScheduleId,
  })
}

/**
 * Reads the schedules one by one. Missing id or name drops the schedule, while an unreadable day,
 * window or override drops only itself.
 */
export const schedulingSchedulesFromApi = (value: unknown): readonly SchedulingSchedule[] =>
  recordsIn(recordOf(value).schedules).flatMap(row => {
    const { id, name, busy_account_ids: busyAccountIds } = row
    if (typeof id !== 'string' || typeof name !== 'string') return []
    // Days keep the server's keys without a check against known names. A day is enabled unless the
    // server says false, and an entry that is not a record is skipped.
    const days = Object.entries(recordOf(row.weekly_hours)).flatMap(([key, day]) =>
      isRecord(day)
        ? [[key, { enabled: day.enabled !== false, windows: windowsFromApi(day.windows) }] as const]
        : [],
    )
    // null and an empty list differ in busyAccountIds: null stands for all accounts, an empty list
    // for none. Anything that is not a list is read as null.
    return {
      id,
      name,
      timezone: wireText(row.timezone),
      isDefault: row.is_default === true,
      weeklyHours: Object.fromEntries(days),
      dateOverrides: schedulingDateOverridesFromApi(row.date_overrides),
      busyAccountIds: Array.isArray(busyAccountIds) ? stringsIn(busyAccountIds) : null,
    }
  })

export const schedulingBookingsFromApi = (value: unknown): readonly SchedulingBooking[] =>
  recordsIn(recordOf(value).bookings).flatMap(row => {
    const { id, start_time: startTime, end_time: endTime } = row
    // A booking cannot be placed in a calendar without both times. These and the id are the only
    // reasons to leave one out.
    if (typeof id !== 'string' || typeof startTime !== 'string' || typeof endTime !== 'string') return []
    // An unknown status such as 'moved' is shown as 'confirmed', so the booking does not
    // disappear. Without any filled meeting address, meetingUrl is undefined and omitted.
    return omitUndefined({
      id,
      eventTypeId: textOrNull(row.event_type_id),
      eventTypeName: wireText(row.event_type_name),
      inviteeName: wireText(row.invitee_name),
      inviteeEmail: wireText(row.invitee_email),
      startTime: withZone(startTime),
      endTime: withZone(endTime),
      status: wordOf(['cancelled', 'rescheduled'] as const, row.status) ?? 'confirmed',
      inviteeNotes: textOrNull(row.invitee_notes),
      answers: answersFromApi(row.answers),
      inviteeTimezone: textOrNull(row.invitee_timezone),
      meetingUrl: MEETING_URL_FIELDS.map(field => filledText(row[field])).find(Boolean),
      locationType: wordOf(LOCATION_TYPES, row.location_type) ?? null,
      locationValue: textOrNull(row.location_value),
      cancellationReason: textOrNull(row.cancellation_reason),
      // A booking is shown even if its hosts cannot be read.
      hosts: schedulingHostsFromApi(row.hosts),
    })
  })

/**
 * Turns simple answers into text, so 3 becomes '3' and true becomes 'true'. null, lists and
 * objects are left out, as String would give words like '[object Object]'.
 */
const answersFromApi = (value: unknown): Readonly<Record<string, string>> =>
  Object.fromEntries(
    Object.entries(recordOf(value))
      .filter(([, answer]) => ['string', 'number', 'boolean'].includes(typeof answer))
      .map(([id, answer]) => [id, String(answer)]),
  )

/**
 * Reads the addresses of the booking links. Paths become full addresses: in a window they would lead to the
 * application's own pages.
 */
export const schedulingLinkInfoFromApi = (value: unknown, baseUrl: string): SchedulingLinkInfo => {
  const { url_identifier: handle, dorov_id: userId, links } = recordOf(value)
  // Uses ?? and not ||: an empty identifier from the server stays empty, and only a missing one is
  // replaced by the user's id.
  const urlIdentifier = textOrNull(handle) ?? wireText(userId)
  // URL.parse returns null where the URL constructor would throw, so one bad path gives an empty
  // address and does not fail the whole answer. An address that is already complete keeps its own
  // host.
  const resolve = (path: string): string => URL.parse(path, baseUrl)?.href ?? ''
  // With an empty identifier landingUrl is empty as well. Otherwise it would be an address ending
  // in /scheduling/ that names nobody. Encoding keeps an identifier like a/b in one path segment,
  // as a%2Fb.
  return {
    urlIdentifier,
    baseUrl,
    landingUrl: urlIdentifier && resolve(`/scheduling/${encodeURIComponent(urlIdentifier)}`),
    links: recordsIn(links).flatMap((row): SchedulingLink[] => {
      const { event_type_id: eventTypeId, name, slug, scheduling_url: schedulingUrl } = row
      // All four texts are required, and a link that lacks one is left out. An empty text still
      // passes.
      if (typeof eventTypeId !== 'string' || typeof name !== 'string') return []
      if (typeof slug !== 'string' || typeof schedulingUrl !== 'string') return []
      return [
        {
          eventTypeId,
          name,
          slug,
          schedulingUrl,
          durationMinutes: finiteNumber(row.duration_minutes) ?? 30,
          color: textOrNull(row.color),
          isSecret: row.is_secret === true,
          publicUrl: resolve(schedulingUrl),
        },
      ]
    }),
  }
}

/** Empty when the server cannot tell. Then every provider can be chosen. */
export const schedulingVideoProvidersFromApi = (value: unknown): readonly SchedulingVideoProviderOption[] => {
  // Keyed by id to remove repeats; a Map also keeps the order in which the server listed the
  // providers.
  const options = new Map<string, SchedulingVideoProviderOption>()
  for (const row of recordsIn(recordOf(value).providers)) {
    const id = wordOf(SCHEDULING_VIDEO_PROVIDER_IDS, row.id)
    // The first row of a provider wins, and ids outside the known list are skipped.
    if (!id || options.has(id)) continue
    // Both spellings of the field are accepted, and true in either one is enough.
    const requiresConnection = row.requires_connection === true || row.requiresConnection === true
    options.set(id, { id, available: row.available !== false, requiresConnection })
  }
  return [...options.values()]
}
