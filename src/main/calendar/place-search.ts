// Suggests places for what the user types as the location of an event. The service belongs to somebody else: it gets
// only the text and, to find near places first, the position of the device.

import { sendRequest } from '#main/foundation/http/transport.ts'
import { recordOf } from '#shared/outside-values.ts'
import { finiteNumber, idText, wireList } from '#shared/read-fields.ts'
import type { LocationSearchParams, LocationSuggestion } from '#shared/types/calendar-accounts.ts'

export type PlaceSearchOptions = Readonly<{ address?: string | undefined; timeoutMs?: number }>

const PUBLIC_SERVICE = 'https://photon.komoot.io/api/'
const TIMEOUT_MS = 8000
const SHORTEST_QUERY = 2
const LONGEST_QUERY = 200
const MOST_RESULTS = 6

export class LocationSearchService {
  readonly #address: string
  readonly #timeoutMs: number

  constructor({ address, timeoutMs = TIMEOUT_MS }: PlaceSearchOptions = {}) {
    // An empty address falls back to the public service too, which `??` would not do.
    this.#address = address || PUBLIC_SERVICE
    this.#timeoutMs = timeoutMs
  }

  /** Returns the best match first. */
  async search({ query, near }: LocationSearchParams): Promise<readonly LocationSuggestion[]> {
    const text = query.trim()
    // The length is checked after trimming and before a request is built, so ' b ' costs no
    // traffic.
    if (text.length < SHORTEST_QUERY) return []
    const url = new URL(this.#address)
    url.searchParams.set('q', text.slice(0, LONGEST_QUERY))
    url.searchParams.set('limit', String(MOST_RESULTS))
    url.searchParams.set('lang', 'en')
    // A position is sent whole or not at all, since one coordinate alone says nothing about what
    // is near.
    if (near && Number.isFinite(near.latitude) && Number.isFinite(near.longitude)) {
      url.searchParams.set('lat', String(near.latitude))
      url.searchParams.set('lon', String(near.longitude))
    }
    // The time limit starts anew with each search.
    const answer = await sendRequest(url.href, {
      headers: { 'User-Agent': 'Vedovud/1.0 (calendar location search)' },
      signal: AbortSignal.timeout(this.#timeoutMs),
    })
    // The body of a refusal is not needed, so it is cancelled instead of being left open. The
    // status stays in the message, as in 'location search failed:429'.
    if (!answer.ok) {
      await answer.body?.cancel()
      throw new Error(`location search failed:${answer.status}`)
    }
    // Null becomes an empty list, which flatMap drops, so one unusable feature does not fail the
    // others.
    const places = wireList(recordOf(await answer.json()).features).flatMap(
      feature => locationSuggestionFromPhoton(feature) ?? [],
    )
    // Repeats go before the cut, so that they do not use up any of the six results.
    return removeRepeatedAddresses(places).slice(0, MOST_RESULTS)
  }
}

/** Null for a place without a position or a name. */
export const locationSuggestionFromPhoton = (feature: unknown): LocationSuggestion | null => {
  const { properties, geometry } = recordOf(feature)
  // Longitude comes first in the answer. A list with a single number leaves the latitude
  // undefined, and the place is dropped.
  const [longitude, latitude] = wireList(recordOf(geometry).coordinates).map(finiteNumber)
  if (longitude === undefined || latitude === undefined) return null

  const fields = recordOf(properties)
  const read = (name: string) => idText(fields[name]).trim()
  const readFirst = (...names: readonly string[]) => names.map(read).find(Boolean) ?? ''
  // A house often has no name of its own and is then called by its street: 4 Quay becomes 'Quay'.
  const name = readFirst('name', 'street', 'city')
  const streetLine = [read('housenumber'), read('street')].filter(Boolean).join(' ')
  const locality = readFirst('city', 'town', 'village', 'county')
  // The set keeps the first of equal parts, so a county that serves as locality and is named like
  // the state appears once.
  const parts = new Set([streetLine, locality, read('state'), read('postcode'), read('country')])
  // The name is not repeated in the address: Oslo in Oslo, Norway gets 'Norway'. If no other part
  // is left, the name itself is the address.
  const address = [...parts].filter(part => part !== '' && part !== name).join(', ') || name
  if (!address) return null

  const id = read('osm_id')
  const countryCode = read('countrycode').toUpperCase()
  // The type is part of the id, as in 'W:12'. Without an osm_id the position takes its place, as
  // in '5.3,60.4'.
  return {
    id: id ? `${read('osm_type')}:${id}` : `${longitude},${latitude}`,
    name: name || address,
    address,
    latitude,
    longitude,
    ...(countryCode && { countryCode }),
  }
}

/** Removes repeated addresses: a city is often listed both as a point and as an area. */
const removeRepeatedAddresses = (places: readonly LocationSuggestion[]): readonly LocationSuggestion[] => {
  const seen = new Set<string>()
  return places.filter(({ address }) => {
    // Only the key is in lower case. The place keeps its own spelling, and the filter keeps the
    // order of the service.
    const key = address.toLocaleLowerCase()
    if (seen.has(key)) return false
    seen.add(key)
    return true
  })
}
