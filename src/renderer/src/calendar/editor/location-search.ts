// Searches for places while the user types. Places near the device come first.

import { useTimeoutFn } from '@vueuse/core'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import type { LocationSearchParams, LocationSuggestion } from '#shared/types/calendar-accounts.ts'

const PAUSE_MS = 220
const SHORTEST_QUERY = 2
const POSITION_OPTIONS = { enableHighAccuracy: false, maximumAge: 15 * 60_000, timeout: 4000 } as const

export const useLocationSearch = () => {
  const suggestions = shallowRef<readonly LocationSuggestion[]>([])
  const isSearching = ref(false)
  let near: LocationSearchParams['near']
  let isPositionAsked = false
  let latestSearch = 0
  /** The current text. Empty while no places are wanted. */
  let query = ''
  /** The text to which the suggestions belong. */
  let answeredQuery = ''

  const ask = async (): Promise<void> => {
    const search = ++latestSearch
    const answer = await callMain(main => main.calendar?.searchLocations({ query, ...(near && { near }) }))
    if (search !== latestSearch) return
    isSearching.value = false
    answeredQuery = query
    suggestions.value = answer.success ? answer.data : []
  }
  const pause = useTimeoutFn(() => void ask(), PAUSE_MS, { immediate: false })

  const stop = (): void => {
    latestSearch++
    query = ''
    pause.stop()
    isSearching.value = false
    suggestions.value = []
  }
  onScopeDispose(stop)

  const search = (text: string): void => {
    latestSearch++
    query = text.trim()
    if (query.length < SHORTEST_QUERY) stop()
    else {
      isSearching.value = true
      pause.start()
    }
  }

  /** Asks for the device's position without waiting for it. Without a position, places from everywhere are found. */
  const askPosition = (isStillWanted: () => boolean): void => {
    if (isPositionAsked || !('geolocation' in navigator)) return
    isPositionAsked = true
    navigator.geolocation.getCurrentPosition(
      ({ coords: { latitude, longitude } }) => {
        near = { latitude, longitude }
        if (query && isStillWanted()) search(query)
      },
      () => {},
      POSITION_OPTIONS,
    )
  }

  /** Whether the text has changed since the suggestions were found. */
  const areOutdated = (): boolean => answeredQuery !== query

  return { suggestions, isSearching, areOutdated, search, stop, askPosition }
}
