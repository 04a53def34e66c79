import type {
  HolidayCountry,
  LocationSearchParams,
  LocationSuggestion,
  PublicHolidays,
  PublicHolidaysParams,
} from '#shared/types/calendar-accounts.ts'
import { operation } from '../table.ts'

/** What public services know: holidays and places. */
export const placeOperations = {
  /** A year that could not be read is left out. */
  publicHolidays: operation<[request: PublicHolidaysParams], PublicHolidays>(),
  /** Empty when the service does not answer. */
  holidayCountries: operation<[], readonly HolidayCountry[]>(),
  searchLocations: operation<[search: LocationSearchParams], readonly LocationSuggestion[]>(),
} as const
