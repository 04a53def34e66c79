// Which place the location of an event means. Every card of the window shares what was found.

import { callMain } from '#renderer/core/bridge.ts'
import type { LocationSuggestion } from '#shared/types/calendar-accounts.ts'

const MOST_REMEMBERED = 32
const NO_PLACE = /^.?$|@|:\/\/|\bwww\.|^[\d\s+()/.-]+$/iu

/** Also those that are still being looked up. A failed lookup leaves no entry. */
const places = new Map<string, Promise<LocationSuggestion | null>>()

/** Neither a link nor an address of mail, nor the number of a telephone or a room. */
export const isMappableLocation = (text: string): boolean => !NO_PLACE.test(text.trim())

/** The best match. */
export const resolveLocationText = async (text: string): Promise<LocationSuggestion | null> => {
  if (!isMappableLocation(text)) return null
  const query = text.trim()
  const key = query.toLocaleLowerCase()
  const place = places.get(key) ?? findPlace(key, query)
  places.set(key, place)
  const [oldest] = places.keys()
  if (places.size > MOST_REMEMBERED && oldest !== undefined) places.delete(oldest)
  return place
}

const findPlace = async (key: string, query: string): Promise<LocationSuggestion | null> => {
  const result = await callMain(main => main.calendar?.searchLocations({ query }))
  if (!result.success) places.delete(key)
  return (result.success && result.data[0]) || null
}
