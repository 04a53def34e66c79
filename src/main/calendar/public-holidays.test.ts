/*
 * Checks against a local backend how often the holiday service asks, what it sends and how it
 * reads the answers. Replies are planned before the calls that use them, and the recorded paths
 * are compared at the end, because the number of requests is what proves that a year or the list
 * of countries was kept. The two parsers are tested directly, without a server.
 */
import { expect, test } from 'vitest'
import type { PublicHolidaysParams } from '#shared/types/calendar-accounts.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { PublicHolidayService, parseCountries, parseHolidays } from './public-holidays.ts'

const YEAR = 'GET /holidays/PublicHolidays/{year}/{country}'
const COUNTRIES = 'GET /holidays/AvailableCountries'

/**
 * The service accepts only years close to the present one, so fixed years would make these tests
 * fail some day.
 */
const thisYear = new Date().getFullYear()

const openHolidays = async () => {
  const { faults, requests, variables } = await startBackend()
  const service = new PublicHolidayService({ address: variables.VEDOVUD_HOLIDAYS_URL })
  const answerNext = (endpoint: typeof YEAR | typeof COUNTRIES, body: string, status = 200) =>
    faults.plan(endpoint, { answer: { status, body } })
  // Shortens each recorded path to year and country, such as '2026/DE'.
  const askedPaths = () => requests.to(YEAR).map(({ path }) => path.replace('/holidays/PublicHolidays/', ''))
  return { answerNext, askedPaths, requests, service }
}

test('a year is requested once, without data about the user, however many weeks show it', async () => {
  const { askedPaths, requests, service } = await openHolidays()
  // Two of these are asked for: this year and the one before. The repeat, the fraction, the string
  // and the year seven years ahead are dropped.
  const years = [thisYear, thisYear, thisYear + 0.5, String(thisYear), thisYear + 7, thisYear - 1]
  const asked = { countryCode: 'de', years } as PublicHolidaysParams
  // The second call starts while the first is still waiting, so it has to share the running
  // requests.
  const [first, second] = await Promise.all([service.getHolidays(asked), service.getHolidays(asked)])
  expect(first).toEqual(second)
  expect(first.countryCode).toBe('DE')
  const christmas = first.holidays.filter(({ name }) => name === 'Christmas Day').map(({ date }) => date)
  // The holidays follow the order of the years in the call, not the order of time.
  expect(christmas).toEqual([`${thisYear}-12-25`, `${thisYear - 1}-12-25`])
  // Half of the list is one year, as the backend gives both years equally many holidays.
  expect(await service.getHolidays({ countryCode: 'DE', years: [thisYear] })).toMatchObject({
    holidays: first.holidays.slice(0, first.holidays.length / 2),
  })
  // Sorted, because both years are requested at the same time and may arrive in either order.
  expect(askedPaths().toSorted()).toEqual([`${thisYear - 1}/DE`, `${thisYear}/DE`])

  const headers = requests.to(YEAR)[0]?.headers ?? {}
  expect(headers.accept).toBe('application/json')
  expect(Object.keys(headers).filter(name => /^(vx-|x-|cookie|authorization)/.test(name))).toEqual([])
})

test('a year that has failed is requested again, and an empty one is not', async () => {
  const { answerNext, askedPaths, service } = await openHolidays()
  const read = async (...years: number[]) =>
    (await service.getHolidays({ countryCode: 'FR', years })).holidays.length
  // A refusal and an unreadable body both read as no holidays and leave nothing behind, so the
  // third read reaches the server and gets the real list.
  answerNext(YEAR, 'busy', 503)
  expect(await read(thisYear)).toBe(0)
  answerNext(YEAR, '<html>')
  expect(await read(thisYear)).toBe(0)
  expect(await read(thisYear)).toBeGreaterThan(5)
  answerNext(YEAR, '[]')
  expect(await read(thisYear + 1)).toBe(0)
  expect(await read(thisYear + 1)).toBe(0)
  // Three requests for this year, two of them failed, but a single one for the next year, whose
  // empty answer was kept.
  expect(askedPaths()).toEqual([...Array(3).fill(`${thisYear}/FR`), `${thisYear + 1}/FR`])
})

test('only a valid country code is used in an address', async () => {
  const { askedPaths, service } = await openHolidays()
  // The code becomes part of the request path, so something like '../x' must be rejected before it
  // gets there.
  for (const countryCode of ['USA', '', '../x', 'D1', undefined])
    await expect(
      service.getHolidays({ countryCode, years: [thisYear] } as PublicHolidaysParams),
    ).rejects.toThrow('publicHolidays: invalid country code')
  expect(askedPaths()).toEqual([])
})

test('the list of countries is requested until it has arrived', async () => {
  const { answerNext, requests, service } = await openHolidays()
  answerNext(COUNTRIES, 'busy', 500)
  expect(await service.getCountries()).toEqual([])
  // An empty list counts as not arrived, unlike a year without holidays.
  answerNext(COUNTRIES, '[]')
  expect(await service.getCountries()).toEqual([])
  const [countries] = await Promise.all([service.getCountries(), service.getCountries()])
  expect(countries[0]).toEqual({ countryCode: 'FR', name: 'France' })
  await service.getCountries()
  // One request failed, one brought an empty list, and the third served both parallel calls and
  // the last one.
  expect(requests.to(COUNTRIES)).toHaveLength(3)
})

test('entries are read one by one, so that a damaged one does not affect the others', () => {
  // The time is cut off the first date, and its local name serves as the name too. A missing
  // `global` means true. The last three entries lack a name, a usable date or the form of a
  // record.
  expect(
    parseHolidays([
      { date: '2026-05-17T00:00:00', localName: 'Grunnlovsdagen' },
      { date: '2026-08-01', name: 'Kanton', localName: '', global: false },
      { date: '2026-08-02', name: '' },
      { date: '2.8.2026', name: 'Other form' },
      'text',
    ]),
  ).toEqual([
    { date: '2026-05-17', localName: 'Grunnlovsdagen', name: 'Grunnlovsdagen', global: true },
    { date: '2026-08-01', localName: 'Kanton', name: 'Kanton', global: false },
  ])
  // Sorted by name, so France comes before Norway although it was listed later. The entry without
  // a name and the one with a three-letter code are dropped.
  expect(
    parseCountries([
      { countryCode: 'no', name: 'Norway' },
      { countryCode: 'FR', name: 'France' },
      { countryCode: 'DE' },
      { countryCode: 'USA', name: 'United States' },
    ]),
  ).toEqual([
    { countryCode: 'FR', name: 'France' },
    { countryCode: 'NO', name: 'Norway' },
  ])
  expect([parseHolidays({}), parseCountries(null)]).toEqual([[], []])
})
