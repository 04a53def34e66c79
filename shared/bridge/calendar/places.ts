import type {
  HolidayCountry,
  LocationSearchParams,
  LocationSuggestion,
  MapServers,
  PublicHolidays,
  PublicHolidaysParams,
} from '#shared/types/calendar-accounts.ts'
import { operation, readyValue } from '../table.ts'

/** Data of public services: holidays, places and maps. */
export const placeOperations = {
  /** Leaves out years that could not be read. */
  publicHolidays: operation<[request: PublicHolidaysParams], PublicHolidays>(),
  /** Empty when the service does not answer. */
  holidayCountries: operation<[], readonly HolidayCountry[]>(),
  searchLocations: operation<[search: LocationSearchParams], readonly LocationSuggestion[]>(),
  getMapServers: readyValue<MapServers>(),
} as const
