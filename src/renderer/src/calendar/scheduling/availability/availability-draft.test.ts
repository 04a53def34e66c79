/*
 * Checks the conversion between stored schedules and the drafts that the availability form edits,
 * together with the validity rules and the estimate of bookable times. The first two tests send
 * drafts through a calendar API, so they also cover what is stored. The others call the functions
 * directly with small weeks and dates.
 */
import { expect, test } from 'vitest'
import type { SchedulingSchedule } from '#shared/types/scheduling.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'
import {
  areOverrideDraftsValid,
  fromOverrideDrafts,
  fromWeeklyDraft,
  isWeeklyDraftValid,
  toOverrideDrafts,
  toWeeklyDraft,
  weeklySlotEstimate,
} from './availability-draft.ts'

const window = (startTime: string, endTime: string) => ({ startTime, endTime })
const NINE_TO_FIVE = window('09:00', '17:00')

const scheduleWith = (fields: Partial<SchedulingSchedule>): SchedulingSchedule => ({
  id: 's',
  name: 'Hours',
  timezone: 'UTC',
  isDefault: true,
  weeklyHours: {},
  dateOverrides: [],
  busyAccountIds: null,
  ...fields,
})

test('a schedule saved without changes stays the same, including its mailboxes', async () => {
  const { api } = await openCalendarApi()
  // Without a schedule, toWeeklyDraft returns a default week. The two days that stay off get
  // windows as well, to show that saving does not lose them.
  const week = toWeeklyDraft().map((day, index) => ({
    ...day,
    enabled: index < 5,
    windows: [window('08:30', '12:00'), window('13:00', '17:45')],
  }))
  // The dates are in descending order on purpose: they come back ascending, hence the reversed
  // expectation below. The unavailable date is stored without windows and regains nine to five
  // when it is read.
  const overrides = [
    { date: '2027-03-02', available: true, windows: [NINE_TO_FIVE] },
    { date: '2027-03-01', available: false, windows: [NINE_TO_FIVE] },
  ]
  const { id } = await api.createSchedulingSchedule({
    name: 'Hours',
    weeklyHours: fromWeeklyDraft(week),
    dateOverrides: fromOverrideDrafts(overrides),
  })
  // Fetches the list anew each time, so the expectations see what was stored and not what an
  // update returned.
  const read = async () => {
    const schedule = (await api.listSchedulingSchedules()).find(stored => stored.id === id)
    if (!schedule) throw new Error('The schedule has gone')
    return schedule
  }
  const stored = await read()
  expect(toWeeklyDraft(stored)).toEqual(week)
  expect(toOverrideDrafts(stored)).toEqual(overrides.toReversed())

  expect(stored.busyAccountIds).toBeNull()
  // An empty list and null are different values, and each has to survive an update that leaves the
  // mailboxes out.
  for (const busyAccountIds of [['gmail-a', 'outlook-b'], [], null]) {
    await api.updateSchedulingSchedule(id, { busyAccountIds })
    // A request that does not mention the mailboxes keeps them.
    await api.updateSchedulingSchedule(id, { weeklyHours: fromWeeklyDraft(toWeeklyDraft(await read())) })
    expect(await read()).toEqual({ ...stored, busyAccountIds })
  }
})

test('a day that was switched off with an empty time can be saved, and keeps its other hours', async () => {
  const { api } = await openCalendarApi()
  const windows = [window('', '12:00'), window('13:00', '17:45')]
  // The days of the default week are switched off, so the empty start time does not prevent
  // saving. Only the window that contains it is dropped.
  const week = toWeeklyDraft().map(day => ({ ...day, windows }))
  const saved = await api.createSchedulingSchedule({ name: 'Hours', weeklyHours: fromWeeklyDraft(week) })
  expect(toWeeklyDraft(saved)[0]).toMatchObject({ enabled: false, windows: [window('13:00', '17:45')] })
})

test('times in other formats are converted for the time fields', () => {
  // A time field needs two-digit hours and ends at 23:59, so '9:00' gains a zero, the seconds go
  // and '24:00' becomes '23:59'. Text that is no time stays as it was.
  const weeklyHours = {
    monday: { enabled: true, windows: [window('9:00', '12:00:00'), window('13:00', '24:00')] },
    Tuesday: { enabled: false, windows: [] },
    wednesday: { enabled: true, windows: [window('soon', '25:00')] },
  }
  const [monday, tuesday, wednesday] = toWeeklyDraft(scheduleWith({ weeklyHours }))
  expect(monday?.windows).toEqual([window('09:00', '12:00'), window('13:00', '23:59')])
  // The key keeps its stored spelling, with the capital letter, although the day is recognized as
  // Tuesday. Without windows, the day is offered nine to five.
  expect(tuesday).toEqual({ key: 'Tuesday', labelKey: 'tue', enabled: false, windows: [NINE_TO_FIVE] })
  expect(wednesday?.windows).toEqual([window('soon', '25:00')])
})

// Nine to five has 480 minutes. A meeting of 30 minutes that may start every 15 gives (480 - 30) /
// 15 + 1 = 31 starts. A window that ends before it starts adds none, but makes the day invalid.
test.each([
  ['a usual day', [NINE_TO_FIVE], true, 31],
  ['no hours', [], false, 0],
  ['an end at the start', [window('09:00', '09:00')], false, 0],
  ['an end before the start', [NINE_TO_FIVE, window('17:00', '09:00')], false, 31],
  ['a time that is none', [window('', '17:00')], false, 0],
  ['too short for a meeting', [window('09:00', '09:20')], true, 0],
])('hours of a day: %s', (_words, windows, isValid, slots) => {
  const [monday, ...others] = toWeeklyDraft()
  if (!monday) throw new Error('A week has a Monday')
  const week = [{ ...monday, enabled: true, windows }, ...others]
  expect(isWeeklyDraftValid(week)).toBe(isValid)
  // The same windows are accepted on a day that is off, whatever they contain.
  expect(isWeeklyDraftValid([{ ...monday, windows }])).toBe(true)
  expect(areOverrideDraftsValid([{ date: '2027-03-01', available: true, windows }])).toBe(isValid)
  const meeting = { durationMinutes: 30, startTimeIncrementMinutes: 15 }
  expect(weeklySlotEstimate(week, meeting)).toBe(slots)
})

test('the estimate includes the time around a meeting, and start times are at least 5 minutes apart', () => {
  const week = toWeeklyDraft().map(day => ({ ...day, enabled: day.labelKey === 'sun' }))
  const estimate = (durationMinutes: number, startTimeIncrementMinutes: number, buffer: number) =>
    weeklySlotEstimate(week, {
      durationMinutes,
      startTimeIncrementMinutes,
      bufferBeforeMinutes: buffer,
      bufferAfterMinutes: buffer,
    })
  // One day of 480 minutes is open. With 30 minutes on both sides, 60 become 120, so (480 - 120) /
  // 60 + 1 = 7. An increment of 0 counts as 5, so 470 minutes fit 10 / 5 + 1 = 3 times. A duration
  // of 0 gives no starts.
  expect([estimate(60, 60, 30), estimate(480, 0, 0), estimate(470, 0, 0), estimate(0, 15, 0)]).toEqual([
    7, 1, 3, 0,
  ])
})

test('each date counts once, and only if it exists', () => {
  const on = (date: string, available = false) => ({ date, available, windows: [NINE_TO_FIVE] })
  expect(areOverrideDraftsValid([on('2027-03-01'), on('2027-03-02')])).toBe(true)
  expect(areOverrideDraftsValid([on('2027-03-01'), on('2027-03-01', true)])).toBe(false)
  expect(areOverrideDraftsValid([on('2027-02-30')])).toBe(false)
  // Of the two entries for 1 March, the later one wins. The impossible date and the empty one are
  // left out, and the rest are sorted.
  const drafts = [on('2027-03-02'), on('2027-03-01'), on('2027-03-01', true), on('2027-02-30'), on('')]
  expect(fromOverrideDrafts(drafts)).toEqual([on('2027-03-01', true), { ...on('2027-03-02'), windows: [] }])
  // A date that is marked available but has no hours is read as unavailable, with nine to five
  // filled in for the form.
  const dateOverrides = [{ date: '2027-03-01', available: true, windows: [] }]
  expect(toOverrideDrafts(scheduleWith({ dateOverrides }))).toEqual([on('2027-03-01')])
})
