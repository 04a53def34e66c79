// A booking link in the form that its editor needs: every field can be typed into, and no text is null.

import { toLatinDigits } from '#renderer/core/formats/digits.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type {
  SchedulingAssignmentMode,
  SchedulingEventType,
  SchedulingEventTypeInput,
  SchedulingEventTypeStatus,
  SchedulingLocationType,
  SchedulingQuestion,
  SchedulingQuestionType,
  SchedulingVideoProviderId,
} from '#shared/types/scheduling.ts'
import { isCalendarDay } from '../../days.ts'
import {
  type BookingWindowType,
  normalizeSchedulingWindowType,
  ROLLING_DAYS_DEFAULT,
} from './booking-window.ts'

/**
 * Options may linger on a question that is no longer a select, so that changing the type back
 * restores them. They are dropped on saving, by questionOf.
 */
export type QuestionDraft = {
  id: string
  label: string
  type: SchedulingQuestionType
  required: boolean
  /**
   * A missing list counts as an empty one, both when the draft is checked and when it is saved.
   */
  options?: string[]
}

/**
 * Number fields hold NaN while their input is empty, so check a draft with eventTypeDraftError
 * before saving it. The hosts and the availability mode are not part of the draft.
 */
export type EventTypeDraft = {
  name: string
  /**
   * Sent only when it is "collective"; otherwise the key is left out of the input.
   */
  assignmentMode: SchedulingAssignmentMode
  slug: string
  /** The user has chosen the slug, so it no longer follows the name. */
  slugTouched: boolean
  description: string
  durationMinutes: number
  color: string
  locationType: SchedulingLocationType
  /**
   * Kept in the draft when the user switches to a type without a place, but then saved as null.
   */
  locationValue: string
  bufferBeforeMinutes: number
  bufferAfterMinutes: number
  minNoticeHours: number
  /** The typed text. Empty for no limit. */
  maxBookingsPerDay: string
  schedulingWindowType: BookingWindowType
  /**
   * Sent for every window type, so fromEventTypeDraft must always make a whole number of at least
   * 1 from it.
   */
  schedulingWindowDays: number
  /** A day such as "2027-03-01", like the end. */
  schedulingWindowStart: string
  /**
   * May equal the start, which gives a window of one day.
   */
  schedulingWindowEnd: string
  startTimeIncrementMinutes: number
  confirmationMessage: string
  isSecret: boolean
  videoProvider: SchedulingVideoProviderId
  /** Empty when the link follows the user's default schedule. */
  availabilityScheduleId: string
  /** Empty for the default calendar. */
  calendarId: string
  timezone: string
  /**
   * Overruled on saving for a collective link, which becomes "inactive" unless the caller passes
   * `cohostV2`.
   */
  status: SchedulingEventTypeStatus
  customQuestions: QuestionDraft[]
}

/** The server's defaults for missing fields. */
export const EVENT_TYPE_DEFAULTS = {
  durationMinutes: 30,
  minNoticeHours: 4,
  schedulingWindowDays: ROLLING_DAYS_DEFAULT,
  startTimeIncrementMinutes: 15,
} as const

const DEFAULT_COLOR = '#4f46e5'
/**
 * Applies to both the duration and the step between start times: 4 is refused, 5 is accepted.
 */
const LEAST_MINUTES = 5

/** `seed` is used only for a new link. */
export const toEventTypeDraft = (
  eventType?: SchedulingEventType | null,
  seed: Readonly<{ color?: string; calendarId?: string }> = {},
): EventTypeDraft => (eventType ? draftOf(eventType) : newDraft(seed))

/**
 * The four numbers missing from the list below come from EVENT_TYPE_DEFAULTS. An empty seed colour
 * falls back to the default colour, and each call makes its own question list, so drafts never
 * share one.
 */
const newDraft = ({
  color,
  calendarId,
}: Readonly<{ color?: string; calendarId?: string }>): EventTypeDraft => ({
  ...EVENT_TYPE_DEFAULTS,
  name: '',
  assignmentMode: 'single',
  slug: '',
  slugTouched: false,
  description: '',
  color: color || DEFAULT_COLOR,
  locationType: 'video',
  locationValue: '',
  bufferBeforeMinutes: 0,
  bufferAfterMinutes: 0,
  maxBookingsPerDay: '',
  schedulingWindowType: 'rolling_days',
  schedulingWindowStart: '',
  schedulingWindowEnd: '',
  confirmationMessage: '',
  isSecret: false,
  videoProvider: 'auto',
  availabilityScheduleId: '',
  calendarId: calendarId ?? '',
  timezone: systemTimeZone(),
  status: 'active',
  customQuestions: [],
})

/**
 * A stored slug counts as touched, so renaming an existing link does not change its address. A
 * daily limit of null or 0 becomes an empty text, and 3 becomes "3". The questions and their
 * options are copied, because the editor changes them in place and must not alter the stored link.
 */
const draftOf = (eventType: SchedulingEventType): EventTypeDraft => ({
  name: eventType.name,
  assignmentMode: eventType.assignmentMode ?? 'single',
  slug: eventType.slug,
  slugTouched: eventType.slug !== '',
  description: eventType.description ?? '',
  durationMinutes: eventType.durationMinutes,
  color: eventType.color || DEFAULT_COLOR,
  locationType: eventType.locationType ?? 'video',
  locationValue: eventType.locationValue ?? '',
  bufferBeforeMinutes: eventType.bufferBeforeMinutes,
  bufferAfterMinutes: eventType.bufferAfterMinutes,
  minNoticeHours: eventType.minNoticeHours,
  maxBookingsPerDay: String(eventType.maxBookingsPerDay || ''),
  schedulingWindowType: normalizeSchedulingWindowType(eventType.schedulingWindowType),
  schedulingWindowDays: eventType.schedulingWindowDays,
  schedulingWindowStart: eventType.schedulingWindowStart ?? '',
  schedulingWindowEnd: eventType.schedulingWindowEnd ?? '',
  startTimeIncrementMinutes: eventType.startTimeIncrementMinutes,
  confirmationMessage: eventType.confirmationMessage ?? '',
  isSecret: eventType.isSecret,
  videoProvider: eventType.videoProvider,
  availabilityScheduleId: eventType.availabilityScheduleId ?? '',
  calendarId: eventType.calendarId ?? '',
  timezone: eventType.timezone?.trim() || systemTimeZone(),
  status: eventType.status,
  customQuestions: eventType.customQuestions.map(({ options, ...question }) => ({
    ...question,
    ...(options && { options: [...options] }),
  })),
})

/** Groups of fields that have a meaning only together. */
const FIELDS_TOGETHER: readonly (readonly (keyof EventTypeDraft)[])[] = [
  ['locationType', 'locationValue', 'videoProvider'],
  ['schedulingWindowType', 'schedulingWindowDays', 'schedulingWindowStart', 'schedulingWindowEnd'],
]

/** The changed fields of a draft. A field that is missing in `opened` counts as changed. */
export const changesSince = (
  opened: Partial<EventTypeDraft>,
  draft: EventTypeDraft,
): Partial<EventTypeDraft> => {
  // Comparing as JSON treats question lists with equal content as equal. It also makes two NaN
  // values equal, which `!==` would report as a change. A field missing in `opened` gives
  // undefined, which differs from any text.
  const isChanged = (field: keyof EventTypeDraft): boolean =>
    JSON.stringify(draft[field]) !== JSON.stringify(opened[field])
  // The keys come from the draft rather than from `opened`, since `opened` may lack some of them.
  const fields = Object.keys(draft) as (keyof EventTypeDraft)[]
  // One change in a group brings in the whole group: if only locationValue differs, locationType
  // and videoProvider are returned too. A field outside the groups is judged alone.
  const changed = fields.filter(field =>
    (FIELDS_TOGETHER.find(together => together.includes(field)) ?? [field]).some(isChanged),
  )
  // The values are the draft's own, so customQuestions is the same array and not a copy.
  return Object.fromEntries(changed.map(field => [field, draft[field]]))
}

/** Whether the link uses a setting that the editor folds away. */
export const hasAdvancedSettings = (eventType: SchedulingEventType): boolean =>
  eventType.bufferBeforeMinutes !== 0 ||
  eventType.bufferAfterMinutes !== 0 ||
  Boolean(eventType.maxBookingsPerDay) ||
  eventType.minNoticeHours !== EVENT_TYPE_DEFAULTS.minNoticeHours ||
  eventType.startTimeIncrementMinutes !== EVENT_TYPE_DEFAULTS.startTimeIncrementMinutes ||
  normalizeSchedulingWindowType(eventType.schedulingWindowType) !== 'rolling_days' ||
  eventType.schedulingWindowDays !== EVENT_TYPE_DEFAULTS.schedulingWindowDays ||
  eventType.customQuestions.length > 0 ||
  Boolean(eventType.confirmationMessage) ||
  eventType.isSecret

/** Each error has a message in "calendar.scheduling.validation". */
export type EventTypeDraftError =
  | 'nameRequired'
  | 'slugUnusable'
  | 'durationTooShort'
  | 'bufferNegative'
  | 'noticeNegative'
  | 'incrementTooSmall'
  | 'maxPerDayInvalid'
  | 'locationRequired'
  | 'windowDaysInvalid'
  | 'windowRangeInvalid'
  | 'windowRangeInverted'
  | 'questionLabelEmpty'
  | 'questionOptionsEmpty'

/** Whether the error concerns a field that is never folded away. */
export const isAlwaysShown = (error: EventTypeDraftError): boolean =>
  ['nameRequired', 'slugUnusable', 'durationTooShort', 'locationRequired'].includes(error)

/** The first error that prevents saving the draft. */
export const eventTypeDraftError = (draft: EventTypeDraft): EventTypeDraftError | undefined => {
  // The order of these checks decides which message the user sees first when several fields are
  // wrong.
  if (isBlank(draft.name)) return 'nameRequired'
  // An untouched slug may be blank, because the server then creates one. A user who has cleared it
  // gets an error instead.
  if (draft.slugTouched && isBlank(draft.slug)) return 'slugUnusable'
  if (!isAtLeast(draft.durationMinutes, LEAST_MINUTES)) return 'durationTooShort'
  // Both buffers share one code, so the caller cannot tell from it which of them is wrong.
  if (!isAtLeast(draft.bufferBeforeMinutes, 0) || !isAtLeast(draft.bufferAfterMinutes, 0))
    return 'bufferNegative'
  if (!isAtLeast(draft.minNoticeHours, 0)) return 'noticeNegative'
  if (!isAtLeast(draft.startTimeIncrementMinutes, LEAST_MINUTES)) return 'incrementTooSmall'
  // Blank means no limit and must be tested first, since an empty text would be read as 0 and
  // refused. "1.5" and "few" fail the count, while " 3 " passes.
  if (!isBlank(draft.maxBookingsPerDay) && !isCount(readNumber(draft.maxBookingsPerDay)))
    return 'maxPerDayInvalid'
  // A custom location may stay empty; only a meeting in person needs its place.
  if (draft.locationType === 'in_person' && isBlank(draft.locationValue)) return 'locationRequired'
  return windowError(draft) ?? questionError(draft)
}

/**
 * Checks only the fields that the chosen type uses. Emptied days do no harm to an "indefinite"
 * window, for example.
 */
const windowError = (draft: EventTypeDraft): EventTypeDraftError | undefined => {
  const { schedulingWindowStart: start, schedulingWindowEnd: end } = draft
  switch (draft.schedulingWindowType) {
    case 'indefinite':
      return undefined
    case 'rolling_days':
      // A part of a day is accepted here: 1.5 passes and is rounded up to 2 on saving.
      return isAtLeast(draft.schedulingWindowDays, 1) ? undefined : 'windowDaysInvalid'
    case 'date_range':
      // Must come before the comparison, which has a meaning only for two real days. An empty
      // start or end ends up here as well.
      if (!isCalendarDay(start) || !isCalendarDay(end)) return 'windowRangeInvalid'
      // Days written as year, month and day sort correctly as text: "2027-03-01" is less than
      // "2027-03-02".
      return end < start ? 'windowRangeInverted' : undefined
  }
}

const questionError = ({ customQuestions }: EventTypeDraft): EventTypeDraftError | undefined => {
  // Saving drops questions without a label, so without this error the user's question would vanish
  // silently.
  if (customQuestions.some(({ label }) => isBlank(label))) return 'questionLabelEmpty'
  // `every` is true for an empty list, so a select without any options is caught too. One filled
  // option is enough: "S" beside a blank one passes.
  const lacksOptions = customQuestions.some(
    ({ type, options = [] }) => type === 'select' && options.every(isBlank),
  )
  return lacksOptions ? 'questionOptionsEmpty' : undefined
}

const isBlank = (text: string): boolean => text.trim() === ''
/** An emptied number field holds no number. */
const isAtLeast = (value: number, least: number): boolean => Number.isFinite(value) && value >= least
/**
 * Number ignores spaces around the digits and reads a blank text as 0, so callers rule out blank
 * text first.
 */
const readNumber = (typed: string): number => Number(toLatinDigits(typed))
/**
 * Refuses NaN and Infinity as well as fractions, 0 and negative numbers.
 */
const isCount = (value: number): boolean => Number.isInteger(value) && value >= 1

/** With `cohostV2`, a link can be published before all hosts have agreed. */
export const fromEventTypeDraft = (draft: EventTypeDraft, cohostV2 = false): SchedulingEventTypeInput => {
  const { locationType, schedulingWindowDays: days } = draft
  const slug = draft.slug.trim()
  const isRange = draft.schedulingWindowType === 'date_range'
  // For other types, such as "phone", a place left over in the draft is saved as null.
  const hasPlace = locationType === 'in_person' || locationType === 'custom'
  // Nothing is validated here, and a NaN duration or buffer would be passed on. The order of the
  // keys matters: the collective part follows `status` and so replaces it. Days that are NaN or
  // below 1 fail the comparison and become the default.
  return {
    name: draft.name.trim(),
    description: draft.description.trim() || null,
    confirmationMessage: draft.confirmationMessage.trim() || null,
    status: draft.status,
    ...(draft.assignmentMode === 'collective' && {
      assignmentMode: 'collective',
      availabilityMode: 'shared',
      status: cohostV2 ? draft.status : 'inactive',
    }),
    // Without a slug, the server creates one.
    ...(slug && { slug }),
    durationMinutes: draft.durationMinutes,
    color: draft.color,
    locationType,
    locationValue: hasPlace ? draft.locationValue.trim() : null,
    bufferBeforeMinutes: draft.bufferBeforeMinutes,
    bufferAfterMinutes: draft.bufferAfterMinutes,
    minNoticeHours: draft.minNoticeHours,
    maxBookingsPerDay: isBlank(draft.maxBookingsPerDay) ? null : readNumber(draft.maxBookingsPerDay),
    schedulingWindowType: draft.schedulingWindowType,
    // The server accepts only whole days, even for a window that does not use them.
    schedulingWindowDays: days >= 1 ? Math.ceil(days) : ROLLING_DAYS_DEFAULT,
    schedulingWindowStart: isRange ? draft.schedulingWindowStart : null,
    schedulingWindowEnd: isRange ? draft.schedulingWindowEnd : null,
    startTimeIncrementMinutes: draft.startTimeIncrementMinutes,
    customQuestions: draft.customQuestions.filter(({ label }) => !isBlank(label)).map(questionOf),
    isSecret: draft.isSecret,
    videoProvider: draft.videoProvider,
    // Null removes an earlier choice; without the key, the server would keep it.
    availabilityScheduleId: draft.availabilityScheduleId || null,
    calendarId: draft.calendarId || null,
    timezone: draft.timezone.trim() || systemTimeZone(),
  }
}

/**
 * Options are kept only for a select, trimmed and without blank ones: " S " and "" become just
 * "S". Other types get no `options` key at all.
 */
const questionOf = ({ id, label, type, required, options = [] }: QuestionDraft): SchedulingQuestion => ({
  id,
  label: label.trim(),
  type,
  required,
  ...(type === 'select' && { options: options.map(option => option.trim()).filter(Boolean) }),
})
