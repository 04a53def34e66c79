/*
 * Checks the zone catalogue against the real zone data of the runtime and the English messages.
 * The order and labels are computed at fixed dates, so the results don't depend on the day of the
 * run. Outdated, place-less and empty ids go through the same functions as ordinary ones, since
 * each must still give something to show.
 */
import { expect, test } from 'vitest'
import english from '#locales/en-US/common.json' with { type: 'json' }
import {
  abbrFor,
  allZoneIds,
  cityFromIana,
  displayTimeZoneLabel,
  flagFor,
  idHaystack,
  offsetMinutesAt,
  TIMEZONE_CATALOG,
} from './time-zone-catalog.ts'

/**
 * Two dates half a year apart, because an offset belongs to a moment and not to a zone.
 */
const WINTER = new Date('2024-01-15T12:00:00Z')
const SUMMER = new Date('2024-07-15T12:00:00Z')

test('the catalogue goes from west to east, and each of its zones has a city', () => {
  const offsets = TIMEZONE_CATALOG.map(({ id }) => offsetMinutesAt(id, WINTER))
  expect(offsets).toEqual(offsets.toSorted((one, other) => one - other))
  const cities: Readonly<Record<string, string>> = english.calendar.city
  // The messages are already narrowed to the cities, so the prefix of the key is cut off.
  // Comparing with an empty list makes a failure name the zones without a city.
  expect(TIMEZONE_CATALOG.filter(({ cityKey }) => !cities[cityKey.replace('calendar.city.', '')])).toEqual([])
})

test('every zone is listed once, under its present name', () => {
  const ids = allZoneIds()
  expect(ids).toEqual(expect.arrayContaining(TIMEZONE_CATALOG.map(({ id }) => id)))
  expect(ids).not.toContain('Asia/Calcutta')
  expect(new Set(ids).size).toBe(ids.length)
})

test.each([
  ['Asia/Kolkata', 'Kolkata', '🇮🇳', 'IST'],
  // Some computers use this outdated name.
  ['Asia/Calcutta', 'Kolkata', '🇮🇳', 'IST'],
  ['America/Argentina/Buenos_Aires', 'Buenos Aires', '🇦🇷', ''],
  ['America/Port-au-Prince', 'Port-au-Prince', '🌐', ''],
  ['UTC', 'UTC', '🌐', ''],
  // In the names of these zones, the sign is reversed.
  ['Etc/GMT-8', 'UTC+08:00', '🌐', ''],
  ['', 'UTC', '🌐', ''],
])('%s is shown as %s %s %s', (id, city, flag, abbreviation) => {
  expect([cityFromIana(id), flagFor(id), abbrFor(id)]).toEqual([city, flag, abbreviation])
})

test("a zone is labelled with its city in the user's language, or with its offset", () => {
  const label = (id: string, at = WINTER) => displayTimeZoneLabel(id, () => 'Neu-York', at)
  expect([label('America/New_York'), label('Etc/GMT+5'), label('UTC'), label('')]).toEqual([
    'Neu-York',
    'UTC-05:00',
    'UTC',
    '',
  ])
  // "CET" has no slash and therefore no place, so its label is an offset that moves with summer
  // time.
  expect([label('CET'), label('CET', SUMMER)]).toEqual(['UTC+01:00', 'UTC+02:00'])
})

test('a search finds a zone by its id, by words of the id, and by its country', () => {
  const found = (query: string) => allZoneIds().filter(id => idHaystack(id).includes(query))
  expect(found('america/new_york')).toEqual(['America/New_York'])
  expect(found('new york')).toEqual(['America/New_York'])
  // Country names come from the catalogue, so a zone that isn't in it can't be found by its
  // country.
  expect(found('germany')).toEqual(['Europe/Berlin'])
  expect(idHaystack('Europe/Paris', 'de-DE')).toMatch(/france frankreich$/)
})
