import { i18n } from '#renderer/core/i18n/i18n.ts'
import { catalogEntry, cityFromIana } from './time-zones/time-zone-catalog.ts'

/** The city of a zone, in the user's language where the catalogue has a translation. */
export const zoneCity = (zone: string): string => {
  const city = catalogEntry(zone)
  return city ? i18n.global.t(city.cityKey) : cityFromIana(zone)
}
