import { json, refusal } from '../answers.ts'
import { route } from '../router.ts'
import { drawMapTile } from '../sample/map-tile.ts'
import { SAMPLE_PLACES, type SamplePlace } from '../sample/places.ts'

const DEFAULT_LIMIT = 15

/** Replaces a public place search and a public map, so it needs no session. */
export default [
  route('GET /places', ({ query }) => {
    const limit = Number(query.get('limit')) || DEFAULT_LIMIT
    const found = findPlaces(query.get('q') ?? '', distanceFrom(query.get('lat'), query.get('lon')))
    return json({ type: 'FeatureCollection', features: found.slice(0, limit).map(featureOf) })
  }),

  route('GET /map-tiles/{zoom}/{column}/{row}.png', ({ parameters }) => {
    const [zoom = 0, column = -1, row = -1] = [parameters.zoom, parameters.column, parameters.row].map(Number)
    const isOnMap = [column, row].every(index => Number.isInteger(index) && index >= 0 && index < 2 ** zoom)
    if (!isOnMap) return refusal(404, 'not_found', 'There is no such tile')
    return { status: 200, headers: { 'content-type': 'image/png' }, body: drawMapTile(column, row) }
  }),
]

/**
 * Finds places in which every word of the search begins some word. Exact names come first, then the nearest
 * places.
 */
const findPlaces = (query: string, distanceTo: (place: SamplePlace) => number): readonly SamplePlace[] => {
  const words = wordsOf(query)
  if (words.length === 0) return []
  const isCalledSo = ({ name = '' }: SamplePlace) => wordsOf(name).join(' ') === words.join(' ')
  return SAMPLE_PLACES.filter(({ name, housenumber, street, city, state, postcode, country }) => {
    const known = wordsOf([name, housenumber, street, city, state, postcode, country].join(' '))
    return words.every(word => known.some(other => other.startsWith(word)))
  }).toSorted(
    (one, other) =>
      Number(isCalledSo(other)) - Number(isCalledSo(one)) || distanceTo(one) - distanceTo(other),
  )
}

/** Returns a rough distance for sorting. Without a position all places are equally far away. */
const distanceFrom = (latitude: string | null, longitude: string | null) => (place: SamplePlace) =>
  latitude && longitude
    ? Math.hypot(place.latitude - Number(latitude), place.longitude - Number(longitude))
    : 0

/** Splits a text into words without accents, so that "Koln" finds Köln. */
const wordsOf = (text: string): readonly string[] =>
  text
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .match(/[\p{L}\p{N}]+/gu) ?? []

const featureOf = (place: SamplePlace) => {
  const { latitude, longitude, ...properties } = place
  return {
    type: 'Feature',
    geometry: { type: 'Point', coordinates: [longitude, latitude] },
    properties: { osm_type: 'N', osm_id: 1000 + SAMPLE_PLACES.indexOf(place), ...properties },
  }
}
