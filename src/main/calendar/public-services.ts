import { LocationSearchService } from './place-search.ts'
import { PublicHolidayService } from './public-holidays.ts'

/** Services on the web that anybody may ask. The two settings name others in their place. */
export const createPublicServices = (variables: NodeJS.ProcessEnv) => ({
  placeSearch: new LocationSearchService({ address: variables.VEDOVUD_PLACE_SEARCH_URL }),
  publicHolidays: new PublicHolidayService({ address: variables.VEDOVUD_HOLIDAYS_URL }),
})
