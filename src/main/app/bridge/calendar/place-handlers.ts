import type { LocationSearchService } from '#main/calendar/place-search.ts'
import type { PublicHolidayService } from '#main/calendar/public-holidays.ts'
import type { HandlersOf } from '../registrar.ts'
import { answerCalendar } from './answer-calendar.ts'

export type PlaceServices = Readonly<{
  placeSearch: LocationSearchService
  publicHolidays: PublicHolidayService
}>

export const placeHandlers = ({ placeSearch, publicHolidays }: PlaceServices) =>
  ({
    publicHolidays: (_window, request) =>
      answerCalendar('publicHolidays', () => publicHolidays.getHolidays(request)),
    holidayCountries: () => answerCalendar('holidayCountries', () => publicHolidays.getCountries()),
    searchLocations: (_window, search) => answerCalendar('searchLocations', () => placeSearch.search(search)),
  }) satisfies Partial<HandlersOf<'calendar'>>
