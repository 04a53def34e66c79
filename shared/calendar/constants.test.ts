/*
 * Runs fixed samples through the calendar predicates and compares the hand-written lists with each
 * other. Colours, reminders and video providers each stand in two lists, so a value that is
 * changed in one and forgotten in the other can fail here.
 */
import { expect, test } from 'vitest'
import {
  CALENDAR_COLOR_PRESETS,
  CONNECTABLE_SCHEDULING_VIDEO_PROVIDERS,
  EVENT_ATTACHMENT_MAX_BYTES,
  GOOGLE_EVENT_COLORS,
  isCalendarWriteSource,
  isOAuthCalendarSource,
  isSubscribedCalendarSource,
  isValidHexColor,
  REMINDER_MENU_OPTIONS,
  REMINDER_MINUTE_OPTIONS,
  SCHEDULING_VIDEO_PROVIDER_IDS,
} from './constants.ts'

test('what each kind of calendar can do', () => {
  const sources = ['google', 'outlook', 'caldav', 'ics', 'Google', '']
  expect(sources.filter(isOAuthCalendarSource)).toEqual(['google', 'outlook'])
  expect(sources.filter(isCalendarWriteSource)).toEqual(['google', 'outlook', 'caldav'])
  expect(sources.filter(isSubscribedCalendarSource)).toEqual(['caldav', 'ics'])
})

test('a colour is a hash and six digits', () => {
  // The last sample is refused because `$` without the `m` flag matches only at the very end of
  // the text, not before a closing line break.
  const texts = ['#d50000', '#D5a0Ff', '#d50', 'd50000', '#d50000ff', '#d5000g', ' #d50000', '#d50000\n']
  expect(texts.filter(isValidHexColor)).toEqual(['#d50000', '#D5a0Ff'])
})

test('the short list of reminders is part of the full one', () => {
  const eventColors = GOOGLE_EVENT_COLORS.map(({ color }) => color)
  expect(eventColors.every(isValidHexColor)).toBe(true)
  expect(GOOGLE_EVENT_COLORS.map(({ id }) => Number(id))).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11])
  // Both sides are sorted because the presets have an order of their own. The lists must hold
  // exactly the same colours.
  expect(CALENDAR_COLOR_PRESETS.toSorted()).toEqual(eventColors.toSorted())
  expect(REMINDER_MINUTE_OPTIONS).toEqual(expect.arrayContaining([...REMINDER_MENU_OPTIONS]))
  expect(SCHEDULING_VIDEO_PROVIDER_IDS).toEqual(
    expect.arrayContaining([...CONNECTABLE_SCHEDULING_VIDEO_PROVIDERS]),
  )
  expect(EVENT_ATTACHMENT_MAX_BYTES).toBe(26_214_400)
})
