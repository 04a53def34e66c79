/*
 * Checks which video app a calendar gets by default, and which rows and picker options follow from
 * that choice, the connected apps and the number of hosts.
 */
import { expect, test } from 'vitest'
import { autoMeetingApp, locationOptions, locationRows } from './location-options.ts'

const provider = (id: 'meet' | 'teams' | 'zoom', available: boolean) => ({
  id,
  available,
  requiresConnection: !available,
})

// An empty provider list means that nothing is known yet, so the default stands; only an entry
// marked unavailable removes it. An id without a dash has no provider prefix and gets no app.
test.each([
  ['gmail-ada@example.com', [], 'meet'],
  ['outlook-ada@example.com', [], 'teams'],
  ['outlook-ada@example.com', [provider('teams', true)], 'teams'],
  ['gmail-ada@example.com', [provider('meet', false)], undefined],
  ['imap-ada@example.com', [], undefined],
  ['gmail', [], undefined],
  ['', [], undefined],
])('the calendar %j with the apps %j uses %s by default', (calendarId, providers, app) => {
  expect(autoMeetingApp(calendarId, providers)).toBe(app)
})

test("the calendar's default app appears once, whichever way it was chosen", () => {
  // Meet has no provider entry here, so it is not tagged as unconnected, unlike Zoom.
  const rows = locationRows('meet', [provider('zoom', false), provider('teams', true)], false, 'video')
  const options = locationOptions(rows)
  expect(options.map(({ value, tags, aliases }) => [value, tags, aliases])).toEqual([
    ['video:teams', [], undefined],
    ['video:auto', ['Default'], ['video:meet']],
    ['video:zoom', ['Not connected'], undefined],
    ['in_person', undefined, undefined],
    ['phone', undefined, undefined],
    ['custom', undefined, undefined],
  ])
  expect(options.filter(({ dividerBefore }) => dividerBefore).map(({ value }) => value)).toEqual([
    'in_person',
  ])
})

test('a phone call cannot be chosen for several hosts, but stays where it was chosen before', () => {
  // Keeps only the places, since the video apps are listed whatever the number of hosts.
  const places = (type: 'video' | 'phone') =>
    locationRows(undefined, [], true, type).flatMap(({ kind, id }) => (kind === 'place' ? id : []))
  expect([places('video'), places('phone')]).toEqual([
    ['in_person', 'custom'],
    ['in_person', 'phone', 'custom'],
  ])
})
