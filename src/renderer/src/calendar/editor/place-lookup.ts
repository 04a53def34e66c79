// Finds the place that an event's location means. All cards of the window share the results.

import { defineStore } from 'pinia'
import { callMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { detectMeetingUrl } from '#shared/calendar/meeting-links.ts'
import type { LocationSuggestion } from '#shared/types/calendar-accounts.ts'

const MOST_REMEMBERED = 32
const NO_PLACE = /^.?$|\S@\S|:\/\/|\bwww\.|^[\d\s+()/.-]+$/iu

/** Also contains running lookups. A failed lookup leaves no entry. */
const useFoundPlaces = defineStore('foundPlaces', () => {
  const places = new Map<string, Promise<LocationSuggestion | null>>()
  useUserScope().onSignOut(() => places.clear())
  return { places }
})

/** False for links, e-mail addresses, and numbers of phones or rooms. */
export const isMappableLocation = (text: string): boolean =>
  !NO_PLACE.test(text.trim()) && detectMeetingUrl(text) === null

/** Returns the best match, or null. */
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
