// Which place the location of an event means. Every card of the window shares what was found.

import { defineStore } from 'pinia'
import { callMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { detectMeetingUrl } from '#shared/calendar/meeting-links.ts'
import type { LocationSuggestion } from '#shared/types/calendar-accounts.ts'

const MOST_REMEMBERED = 32
const NO_PLACE = /^.?$|\S@\S|:\/\/|\bwww\.|^[\d\s+()/.-]+$/iu

/** Also those that are still being looked up. A failed lookup leaves no entry. */
const useFoundPlaces = defineStore('foundPlaces', () => {
  const places = new Map<string, Promise<LocationSuggestion | null>>()
  useUserScope().onSignOut(() => places.clear())
  return { places }
})

/** Neither a link nor an address of mail, nor the number of a telephone or a room. */
export const isMappableLocation = (text: string): boolean =>
  !NO_PLACE.test(text.trim()) && detectMeetingUrl(text) === null

/** The best match. */
export const resolveLocationText = async (text: string): Promise<LocationSuggestion | null> => {
  if (!isMappableLocation(text)) return null
  const { places } = useFoundPlaces()
  const query = text.trim()
  const key = query.toLocaleLowerCase()
  const known = places.get(key)
  if (known) return known

  const lookup = callMain(main => main.calendar?.searchLocations({ query })).then(result => {
    if (!result.success && places.get(key) === lookup) places.delete(key)
    return (result.success && result.data[0]) || null
  })
  places.set(key, lookup)
  const [oldest] = places.keys()
  if (places.size > MOST_REMEMBERED && oldest !== undefined) places.delete(oldest)
  return lookup
}
