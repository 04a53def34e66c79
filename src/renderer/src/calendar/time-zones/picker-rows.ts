// What the pickers of time zones list.

import { canonicalTimeZoneId, timeZoneOffsetLabel } from '#shared/calendar/time-zone-ids.ts'
import { holdsTyped } from '#shared/text/plain-letters.ts'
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
  /** East of Greenwich is positive. */
  offsetMinutes: number
  selected: boolean
  /** Such as "CT"; empty for most zones. */
  abbr: string
  /** One of those that are listed without a search. */
  curated: boolean
}>

/**
 * For the zone of a form: without a search those of the catalogue, with one every zone there is. The chosen one comes
 * first, then from west to east. Offsets are those of the instant `at`.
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
      holdsTyped(text, wanted),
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

/** For another one beside the hours: those whose city or id holds the text, in the order of the catalogue. Pinned ones stay in the list. */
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
