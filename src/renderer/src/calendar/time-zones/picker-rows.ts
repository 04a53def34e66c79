// The rows of the time zone pickers.

import { canonicalTimeZoneId, timeZoneOffsetLabel } from '#shared/calendar/time-zone-ids.ts'
import { containsTyped } from '#shared/text/plain-letters.ts'
import {
  abbrFor,
  allZoneIds,
  catalogEntry,
  displayTimeZoneLabel,
  idHaystack,
  offsetMinutesAt,
  TIMEZONE_CATALOG,
} from './time-zone-catalog.ts'

export type TimezonePickerRow = Readonly<{
  id: string
  label: string
  offsetLabel: string
  /** Positive east of Greenwich. */
  offsetMinutes: number
  selected: boolean
  /** An abbreviation such as "CT". Empty for most zones. */
  abbr: string
  /** The zone is listed even without a search. */
  curated: boolean
}>

/**
 * Rows to choose the time zone of a form. Without a search, the zones of the catalogue are listed; a search covers all
 * zones. The selected zone comes first, the others follow from west to east. Offsets apply at the instant `at`.
 */
export const buildTimezonePickerRows = (
  query: string,
  selectedId: string,
  cityLabel: (id: string) => string,
  at = new Date(),
): readonly TimezonePickerRow[] => {
  const wanted = query.trim().toLowerCase()
  const selected = canonicalTimeZoneId(selectedId)
  const ids = new Set([...TIMEZONE_CATALOG.map(({ id }) => id), 'UTC'])
  if (wanted) for (const id of allZoneIds()) ids.add(id)
  if (selected) ids.add(selected)

  const namesOffset = /[\d+-]/.test(wanted)
  const isWanted = (id: string): boolean =>
    [displayTimeZoneLabel(id, cityLabel, at), idHaystack(id), abbrFor(id)].some(text =>
      containsTyped(text, wanted),
    ) ||
    (namesOffset && timeZoneOffsetLabel(id, at).toLowerCase().includes(wanted))

  return [...ids]
    .filter(isWanted)
    .flatMap(id => {
      const offsetLabel = timeZoneOffsetLabel(id, at)
      if (!offsetLabel) return []
      return {
        id,
        label: displayTimeZoneLabel(id, cityLabel, at),
        offsetLabel,
        offsetMinutes: offsetMinutesAt(id, at),
        selected: id === selected,
        abbr: abbrFor(id),
        curated: id === 'UTC' || catalogEntry(id) !== undefined,
      }
    })
    .toSorted(
      (one, other) =>
        Number(other.selected) - Number(one.selected) ||
        Number(other.curated) - Number(one.curated) ||
        one.offsetMinutes - other.offsetMinutes ||
        one.label.localeCompare(other.label),
    )
}

type CatalogZone = (typeof TIMEZONE_CATALOG)[number]

/**
 * Rows to add a time zone beside the hours: the catalogue's zones whose city or id contains the query. Pinned zones
 * stay in the list.
 */
export const buildAddTimezoneRows = (
  pinnedIds: readonly string[],
  query: string,
  cityLabel: (zone: CatalogZone) => string,
): readonly (CatalogZone & Readonly<{ pinned: boolean }>)[] => {
  const wanted = query.trim().toLowerCase()
  return TIMEZONE_CATALOG.filter(zone =>
    // Ids are also searched with blanks, so that the city of "America/Sao_Paulo" is found without its accent.
    [cityLabel(zone), zone.id, zone.id.replaceAll('_', ' ')].some(text => containsTyped(text, wanted)),
  ).map(zone => ({ ...zone, pinned: pinnedIds.includes(zone.id) }))
}
