/*
 * Checks the grouping of guests and the replacement of the user's own answer on one small guest
 * list. Addresses are passed in other letter case or with spaces, to show that neither prevents a
 * match.
 */
import { expect, test } from 'vitest'
import type { AttendeeResponse, CalendarAttendee } from '#shared/types/calendar-event.ts'
import { groupAttendeesByResponse, withSelfResponse } from './attendee-groups.ts'

const guest = (name: string, responseStatus?: AttendeeResponse): CalendarAttendee => ({
  name,
  email: `${name}@example.com`,
  optional: name === 'Cy',
  ...(responseStatus && { responseStatus }),
})
/**
 * Di has no `responseStatus` property at all, unlike Ada, who has yet to answer. The two therefore
 * land in different groups.
 */
const GUESTS = [guest('Ada', 'needsAction'), guest('Bo', 'accepted'), guest('Cy', 'accepted'), guest('Di')]

test('guests are grouped by their answers, and the organiser comes first', () => {
  const groups = groupAttendeesByResponse([...GUESTS, guest('Eve', 'accepted')], ' EVE@example.com ')
  expect(groups.map(({ key, list }) => [key, ...list.map(({ name }) => name)])).toEqual([
    ['organizer', 'Eve'],
    ['accepted', 'Bo', 'Cy'],
    ['needsAction', 'Ada'],
    ['invited', 'Di'],
  ])
  // Index 1 is the accepted group, where only Cy is optional.
  expect(groups[1]?.list.map(({ optional }) => optional)).toEqual([false, true])
  expect(groupAttendeesByResponse(undefined, undefined)).toEqual([])
})

test("the user's own latest answer shows among the guests", () => {
  const answered = withSelfResponse(GUESTS, 'ADA@EXAMPLE.COM', 'declined')
  expect(answered?.map(({ responseStatus }) => responseStatus)).toEqual([
    'declined',
    'accepted',
    'accepted',
    undefined,
  ])
  // `toBe` compares identity: with nothing to change, the very same array must come back.
  expect(withSelfResponse(answered, 'ada@example.com', 'declined')).toBe(answered)
  expect(withSelfResponse(GUESTS, ' ', 'declined')).toBe(GUESTS)
})
