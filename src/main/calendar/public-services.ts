import type { MapServers } from '#shared/types/calendar-accounts.ts'
import { LocationSearchService } from './place-search.ts'
import { PublicHolidayService } from './public-holidays.ts'

/** Creates the clients of public web services. Environment variables can name other servers. */
export const createPublicServices = (variables: NodeJS.ProcessEnv) => ({
  placeSearch: new LocationSearchService({ address: variables.VEDOVUD_PLACE_SEARCH_URL }),
  publicHolidays: new PublicHolidayService({ address: variables.VEDOVUD_HOLIDAYS_URL }),
})

/** The addresses of the map servers, which the windows use themselves. */
export const readMapServers = (variables: NodeJS.ProcessEnv): MapServers => ({
  tiles: variables.VEDOVUD_MAP_TILES_URL || 'https://tile.openstreetmap.org',
  googleMaps: variables.VEDOVUD_GOOGLE_MAPS_URL || 'https://www.google.com',
  naverMap: variables.VEDOVUD_NAVER_MAP_URL || 'https://map.naver.com',
})
