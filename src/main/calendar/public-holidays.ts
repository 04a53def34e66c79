// Reads public holidays from a service that learns nothing about the user. They hardly ever change, so they are kept
// until the application ends.

import { sendRequest } from '#main/foundation/http/transport.ts'
import { describeFailure } from '#main/foundation/http/transport-failures.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, wireList, wireText } from '#shared/read-fields.ts'
import type {
  HolidayCountry,
  PublicHoliday,
  PublicHolidays,
  PublicHolidaysParams,
} from '#shared/types/calendar-accounts.ts'
import type { Log } from '#shared/types/log.ts'

export type PublicHolidayOptions = Readonly<{ address?: string | undefined; log?: Log }>

const PUBLIC_PROVIDER = 'https://date.nager.at/api/v3'
const TIMEOUT_MS = 10_000
/**
 * Counted in both directions, which leaves at most eleven different years for a country.
 */
const FURTHEST_YEARS = 5
/**
 * Tested after the code is in upper case, so 'de' passes as 'DE'.
 */
const COUNTRY_CODE = /^[A-Z]{2}$/
const TAG = '[PublicHolidays]'

export class PublicHolidayService {
  readonly #address: string
  readonly #log: Log
  /** The holidays by country and year. A failed read leaves no entry. */
  readonly #years = new Map<string, Promise<readonly PublicHoliday[]>>()
  /**
   * Undefined until the first call, and again after an attempt that failed or brought no
   * countries.
   */
  #countries: Promise<readonly HolidayCountry[]> | undefined

  constructor({ address, log = getLogger('main') }: PublicHolidayOptions = {}) {
    // The paths given to #ask begin with a slash, so those at the end of the address are removed.
    this.#address = (address || PUBLIC_PROVIDER).replace(/\/+$/, '')
    this.#log = log
  }

  /** A year that cannot be read is left out, and requested again next time. */
  async getHolidays(params: PublicHolidaysParams): Promise<PublicHolidays> {
    const countryCode = wireText(params.countryCode).toUpperCase()
    if (!COUNTRY_CODE.test(countryCode)) throw new Error('publicHolidays: invalid country code')
    const thisYear = new Date().getFullYear()
    const isNear = (year: unknown): year is number =>
      Number.isInteger(year) && Math.abs(Number(year) - thisYear) <= FURTHEST_YEARS
    // The set removes repeats and keeps the order, so no holiday is listed twice. Years that are
    // too far away or not whole numbers are dropped without an error.
    const years = [...new Set(wireList(params.years))].filter(isNear)
    // A failed year resolves to an empty list, so it does not take the other years down with it.
    const holidays = await Promise.all(years.map(year => this.#readYear(countryCode, year)))
    return { countryCode, holidays: holidays.flat() }
  }

  /** Returns the countries that the service covers, by name. Empty when it does not answer. */
  getCountries(): Promise<readonly HolidayCountry[]> {
    // The promise is stored, not the answer, so calls made during the request share it.
    this.#countries ??= this.#ask('/AvailableCountries')
      .then(answer => {
        const countries = parseCountries(answer)
        // Callers that already wait still get the empty list. Only the next call asks again.
        if (countries.length === 0) this.#countries = undefined
        return countries
      })
      .catch((error: unknown) => {
        this.#countries = undefined
        this.#log.warn(`${TAG} countries fetch failed`, { reason: describeFailure(error) })
        return []
      })
    return this.#countries
  }

  #readYear(countryCode: string, year: number): Promise<readonly PublicHoliday[]> {
    const key = `${countryCode}:${year}`
    // This may be a request that is still running. Its promise is shared as well.
    const known = this.#years.get(key)
    if (known) return known
    const holidays = this.#ask(`/PublicHolidays/${year}/${countryCode}`)
      .then(answer => {
        // An empty list is a valid answer here and stays in the map, so that year is not requested
        // again.
        const found = parseHolidays(answer)
        this.#log.info(`${TAG} fetched`, { country: countryCode, year, n: found.length })
        return found
      })
      .catch((error: unknown) => {
        // This runs after the entry has been set below, even for an immediate failure, because
        // promise callbacks never run synchronously. The failed entry is therefore really removed.
        this.#years.delete(key)
        const reason = describeFailure(error)
        this.#log.warn(`${TAG} fetch failed`, { country: countryCode, year, reason })
        return []
      })
    this.#years.set(key, holidays)
    return holidays
  }

  async #ask(path: string): Promise<unknown> {
    const answer = await sendRequest(this.#address + path, {
      headers: { Accept: 'application/json' },
      signal: AbortSignal.timeout(TIMEOUT_MS),
    })
    // A body that is not JSON rejects this promise, so it ends in the same catch of the caller as
    // a refused request.
    if (answer.ok) return answer.json()
    await answer.body?.cancel()
    throw new Error(`status ${answer.status}`)
  }
}

export const parseHolidays = (answer: unknown): readonly PublicHoliday[] =>
  wireList(answer)
    .filter(isRecord)
    .flatMap(entry => {
      // The day is cut out as text, '2026-05-17T00:00:00' to '2026-05-17'. Without a Date in
      // between, no time zone can shift it.
      const date = wireText(entry.date).slice(0, 10)
      const name = filledText(entry.name) ?? filledText(entry.localName)
      // Checks the form of the date, not whether the day exists.
      if (!name || !/^\d{4}-\d{2}-\d{2}$/.test(date)) return []
      // Only an explicit false makes a holiday regional. A missing value counts as nationwide.
      return { date, localName: filledText(entry.localName) ?? name, name, global: entry.global !== false }
    })

export const parseCountries = (answer: unknown): readonly HolidayCountry[] =>
  wireList(answer)
    .filter(isRecord)
    .flatMap(entry => {
      const countryCode = wireText(entry.countryCode).toUpperCase()
      const name = filledText(entry.name)
      // An entry needs both a name and a two-letter code, or it is left out.
      return name && COUNTRY_CODE.test(countryCode) ? { countryCode, name } : []
    })
    .toSorted((one, other) => one.name.localeCompare(other.name))
