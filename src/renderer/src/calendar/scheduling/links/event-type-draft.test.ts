/*
 * Checks that a booking link survives the way from its stored form to an editor draft and back,
 * and that invalid drafts are named by the right error. The tests that save open a calendar API of
 * their own, create a link there, convert it with toEventTypeDraft and fromEventTypeDraft, and
 * read the result back. The others need no API: they lay a few fields over a default draft and
 * look at the error code or at the input that would be sent.
 */
import { expect, test } from 'vitest'
import type { SchedulingEventType, SchedulingEventTypeInput } from '#shared/types/scheduling.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'
import {
  type EventTypeDraft,
  eventTypeDraftError,
  fromEventTypeDraft,
  hasAdvancedSettings,
  toEventTypeDraft,
} from './event-type-draft.ts'

/**
 * Labels and options are already trimmed and filled in, because saving trims them and drops blank
 * ones, and the link could then not come back unchanged.
 */
const QUESTIONS = [
  { id: 'q-1', label: 'What about?', type: 'textarea', required: true },
  { id: 'q-2', label: 'Which size?', type: 'select', required: false, options: ['S', 'L'] },
] as const

/**
 * The time zone and colour are given because a draft replaces blank ones with its own defaults,
 * which would show up as a change after saving.
 */
const SIMPLE = { schedulingWindowType: 'rolling_days', color: '#4f46e5', timezone: 'Europe/Berlin' }

// The last column is the expected result of hasAdvancedSettings. Places, video apps, calendars and
// hosts do not count as advanced, while a window other than rolling days, secrecy, a daily limit
// or questions do.
test.each<[string, SchedulingEventTypeInput, isAdvanced: boolean]>([
  ['in person', { locationType: 'in_person', locationValue: 'Quay 2' }, false],
  ['by phone', { locationType: 'phone' }, false],
  ['in one app', { videoProvider: 'zoom', calendarId: 'gmail-ada@example.com' }, false],
  ['without video', { locationType: 'custom', locationValue: 'example.org/x', videoProvider: 'none' }, false],
  [
    'between two days',
    {
      schedulingWindowType: 'date_range',
      schedulingWindowStart: '2027-03-01',
      schedulingWindowEnd: '2027-03-31',
    },
    true,
  ],
  ['without an end', { schedulingWindowType: 'indefinite' }, true],
  ['without an end, from the web pages', { schedulingWindowType: 'unlimited' }, true],
  ['secret', { isSecret: true, maxBookingsPerDay: 3 }, true],
  ['with questions', { customQuestions: QUESTIONS, confirmationMessage: 'See you' }, true],
  ['by several hosts', { assignmentMode: 'collective' }, false],
  ['at the hours of each host', { assignmentMode: 'collective', availabilityMode: 'per_host' }, false],
])('a link saved without changes stays the same: %s', async (_words, fields, isAdvanced) => {
  const { api } = await openCalendarApi()
  // The fields of the row come last, so that a row can replace the rolling window of SIMPLE.
  const stored = await api.createSchedulingEventType({ ...SIMPLE, name: 'Call', slug: 'call', ...fields })
  const draft = toEventTypeDraft(stored)
  expect(eventTypeDraftError(draft)).toBeUndefined()
  expect(hasAdvancedSettings(stored)).toBe(isAdvanced)

  // An existing link is saved without these fields, which have their own controls.
  const { status: _, assignmentMode: __, availabilityMode: ___, ...changes } = fromEventTypeDraft(draft)
  await api.updateSchedulingEventType(stored.id, changes)
  const saved = await api.getSchedulingEventType(stored.id)
  // The one permitted difference: a draft turns "unlimited" into "indefinite", so the saved link
  // carries the second word. Rows with another window must come back exactly as stored.
  const isUnlimited = stored.schedulingWindowType === 'unlimited'
  expect(saved).toEqual({ ...stored, ...(isUnlimited && { schedulingWindowType: 'indefinite' }) })
  expect(toEventTypeDraft(saved)).toEqual(draft)
})

test("a new link has the server's defaults and the given seed", async () => {
  const { api } = await openCalendarApi()
  const draft = toEventTypeDraft(null, { color: '#d50000', calendarId: 'gmail-ada@example.com' })
  // The name is the first thing checked and starts out empty, so an untouched new draft cannot be
  // saved yet.
  expect(eventTypeDraftError(draft)).toBe('nameRequired')
  // The draft's slug is still empty here, since only the editor derives it from the name. The key
  // is therefore left out, and the server makes "coffee-break" from the trimmed name.
  const saved = await api.createSchedulingEventType(fromEventTypeDraft({ ...draft, name: ' Coffee break ' }))
  expect(saved).toMatchObject({
    name: 'Coffee break',
    slug: 'coffee-break',
    color: '#d50000',
    calendarId: 'gmail-ada@example.com',
  })
  expect(hasAdvancedSettings(saved)).toBe(false)
  expect(toEventTypeDraft(saved, { color: '#111111' }).color).toBe('#d50000')
})

test('a removed calendar is also removed on the server', async () => {
  const { api } = await openCalendarApi()
  const stored = await api.createSchedulingEventType({ name: 'Call', calendarId: 'gmail-ada@example.com' })
  // An empty calendar becomes null in the input. Leaving the key out instead would keep the old
  // calendar on the server.
  const draft = { ...toEventTypeDraft(stored), calendarId: '' }
  await api.updateSchedulingEventType(stored.id, fromEventTypeDraft(draft))
  expect((await api.getSchedulingEventType(stored.id)).calendarId).toBeNull()
})

test('a link with several hosts waits for their consent, unless it can be published without it', () => {
  // A new draft has the status "active", so the "inactive" expected below can come only from the
  // rule for several hosts.
  const draft = { ...toEventTypeDraft(), assignmentMode: 'collective' } as const
  const hosting = { assignmentMode: 'collective', availabilityMode: 'shared' }
  expect(fromEventTypeDraft(draft)).toMatchObject({ ...hosting, status: 'inactive' })
  expect(fromEventTypeDraft(draft, true)).toMatchObject({ ...hosting, status: 'active' })
})

const range = (schedulingWindowStart: string, schedulingWindowEnd: string) =>
  ({ schedulingWindowType: 'date_range', schedulingWindowStart, schedulingWindowEnd }) as const
/**
 * Has no options on purpose: the rows below add blank ones, real ones or none at all.
 */
const question = { id: 'q', label: 'Size?', type: 'select', required: false } as const

// The first row breaks two rules and so fixes their order: the name is reported before the buffer.
// NaN stands for an emptied number field, and 2027-02-30 has the right shape but is no real day.
test.each<[Partial<EventTypeDraft>, string | undefined]>([
  [{ name: ' ', bufferBeforeMinutes: -5 }, 'nameRequired'],
  [{ slug: ' ', slugTouched: true }, 'slugUnusable'],
  [{ slug: '', slugTouched: false }, undefined],
  [{ durationMinutes: 4 }, 'durationTooShort'],
  [{ bufferAfterMinutes: -1 }, 'bufferNegative'],
  [{ bufferAfterMinutes: Number.NaN }, 'bufferNegative'],
  [{ minNoticeHours: Number.NaN }, 'noticeNegative'],
  [{ startTimeIncrementMinutes: 0 }, 'incrementTooSmall'],
  [{ maxBookingsPerDay: '0' }, 'maxPerDayInvalid'],
  [{ maxBookingsPerDay: '1.5' }, 'maxPerDayInvalid'],
  [{ maxBookingsPerDay: 'few' }, 'maxPerDayInvalid'],
  [{ maxBookingsPerDay: ' 3 ' }, undefined],
  [{ maxBookingsPerDay: '٣' }, undefined],
  [{ locationType: 'in_person' }, 'locationRequired'],
  [{ locationType: 'custom' }, undefined],
  [{ schedulingWindowDays: 0 }, 'windowDaysInvalid'],
  [{ schedulingWindowDays: Number.NaN, schedulingWindowType: 'indefinite' }, undefined],
  [range('2027-02-28', '2027-02-30'), 'windowRangeInvalid'],
  [range('2027-03-02', '2027-03-01'), 'windowRangeInverted'],
  [range('2027-03-01', '2027-03-01'), undefined],
  [{ customQuestions: [{ ...question, label: ' ', options: ['S'] }] }, 'questionLabelEmpty'],
  [{ customQuestions: [{ ...question, options: [' '] }] }, 'questionOptionsEmpty'],
  [{ customQuestions: [question] }, 'questionOptionsEmpty'],
])('%o has the error %s', (fields, code) => {
  // The valid name keeps "nameRequired" out of the way, so each row meets only its own error. The
  // first row overrides it with a blank one.
  const draft = { ...toEventTypeDraft(), name: 'Call', ...fields }
  expect(eventTypeDraftError(draft)).toBe(code)
})

// Part days are rounded up, so 1.5 becomes 2. A number below 1 is replaced by the default of 60,
// which matters for a window that ignores its days and thus passes validation with 0.
test.each([
  ['rolling_days', 1.5, 2],
  ['rolling_days', 14, 14],
  ['indefinite', 0, 60],
] as const)(
  'for a window of type "%s" with %s days, the server receives %s',
  (schedulingWindowType, days, sent) => {
    const draft = { ...toEventTypeDraft(), schedulingWindowType, schedulingWindowDays: days }
    expect(fromEventTypeDraft(draft).schedulingWindowDays).toBe(sent)
  },
)

test('blank texts, unused fields and invalid numbers are not saved', () => {
  const input = fromEventTypeDraft({
    ...toEventTypeDraft(),
    name: 'Call',
    description: ' ',
    locationType: 'phone',
    locationValue: 'Quay 2',
    schedulingWindowType: 'indefinite',
    schedulingWindowDays: Number.NaN,
    schedulingWindowStart: '2027-03-01',
    timezone: ' ',
    customQuestions: [
      { ...question, options: [' S ', ''] },
      { ...question, type: 'text', options: ['S'] },
      { ...question, label: '' },
    ],
  })
  // The list must match in length as well, which shows that the question without a label is gone.
  // The phone link loses its place, and the start day goes because the window is no date range.
  expect(input).toMatchObject({
    description: null,
    locationValue: null,
    schedulingWindowDays: 60,
    schedulingWindowStart: null,
    timezone: expect.stringMatching(/./),
    customQuestions: [
      { ...question, options: ['S'] },
      { ...question, type: 'text' },
    ],
  } satisfies Partial<SchedulingEventType>)
  expect(input).not.toHaveProperty('slug')
})
