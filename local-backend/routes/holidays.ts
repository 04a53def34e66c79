/*
 * Serves the list of countries and a country's holidays for a given year, computed from sample
 * rules.
 */
import { json } from '../answers.ts'
import { route } from '../router.ts'
import { SAMPLE_HOLIDAYS } from '../sample/holidays.ts'

/** Replaces a public service for holidays, so it needs no session. */
export default [
  route('GET /holidays/AvailableCountries', () =>
    json(
      Object.entries(SAMPLE_HOLIDAYS).map(([countryCode, { country }]) => ({ countryCode, name: country })),
    ),
  ),
  route('GET /holidays/PublicHolidays/{year}/{country}', ({ parameters }) => {
    const found = SAMPLE_HOLIDAYS[parameters.country]
    // The year must be exactly four digits, so `24` or `2024a` gives the same 404 as an unknown
    // country.
    if (!found || !/^\d{4}$/.test(parameters.year)) return json({ title: 'Not Found', status: 404 }, 404)
    // Each rule's `day` turns the year into a date; a holiday counts as nationwide unless marked
    // regional.
    const holidays = found.holidays.map(({ day, name, localName, isRegional = false }) => ({
      date: day(Number(parameters.year)).toString(),
      localName,
      name,
      countryCode: parameters.country,
      global: !isRegional,
    }))
    return json(holidays.sort((one, other) => (one.date < other.date ? -1 : 1)))
  }),
]
