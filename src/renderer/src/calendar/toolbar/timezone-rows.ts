import { holdsTyped } from '#shared/text/plain-letters.ts'
import { TIMEZONE_CATALOG } from '../time-zone-catalog.ts'

type CatalogZone = (typeof TIMEZONE_CATALOG)[number]

/** Those whose city or id holds the text, in the order of the catalogue. Pinned ones stay in the list. */
export const buildAddTimezoneRows = (
  pinnedIds: readonly string[],
  query: string,
  cityLabel: (zone: CatalogZone) => string,
): readonly (CatalogZone & Readonly<{ pinned: boolean }>)[] => {
  const wanted = query.trim().toLowerCase()
  return TIMEZONE_CATALOG.filter(zone =>
    // An id has no blanks: the city of "America/Sao_Paulo" is also found without its accent.
    [cityLabel(zone), zone.id, zone.id.replaceAll('_', ' ')].some(text => holdsTyped(text, wanted)),
  ).map(zone => ({ ...zone, pinned: pinnedIds.includes(zone.id) }))
}
