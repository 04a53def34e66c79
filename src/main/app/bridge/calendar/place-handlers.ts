/*
 * Answers requests for public holidays, for the countries that have them and for places matching a
 * search. Each one goes unchanged to one of two services, and `answerCalendar` wraps the handlers.
 */
import type { LocationSearchService } from '#main/calendar/place-search.ts'
import type { PublicHolidayService } from '#main/calendar/public-holidays.ts'
import { answerCalendar } from './answer-calendar.ts'

export type PlaceServices = Readonly<{
  placeSearch: LocationSearchService
  publicHolidays: PublicHolidayService
}>

export const placeHandlers = ({ placeSearch, publicHolidays }: PlaceServices) =>
  answerCalendar({
    publicHolidays: (_window, request) => publicHolidays.getHolidays(request),
    holidayCountries: () => publicHolidays.getCountries(),
    searchLocations: (_window, search) => placeSearch.search(search),
  })
