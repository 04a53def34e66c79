import { findIana } from 'windows-iana'

/** A name takes as long to look up as an event to read. */
const places = new Map<string, string>()

/** The zone by a name that `Intl` knows. Outlook has its own, such as "W. Europe Standard Time". */
export const commonZoneName = (name: string): string => {
  if (name.includes('/') || name === 'UTC') return name
  const place = places.get(name) ?? findIana(name)[0]
  if (place) places.set(name, place)
  return place ?? name
}
