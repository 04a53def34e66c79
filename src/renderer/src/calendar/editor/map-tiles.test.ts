/*
 * Checks the tile addresses, the marker's position and the search addresses against a stubbed
 * bridge. Its three servers have different names, so a wrong choice of server shows in the result.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { LocationSuggestion } from '#shared/types/calendar-accounts.ts'
import { locationMapTiles, mapSearchUrl } from './map-tiles.ts'

const SERVERS = { tiles: 'https://tiles', googleMaps: 'https://general', naverMap: 'https://korean' }
const at = (latitude: number, longitude: number): LocationSuggestion => ({
  id: 'place',
  name: 'Pier 4',
  address: 'Harbour',
  latitude,
  longitude,
})

beforeEach(() => {
  vi.stubGlobal(BRIDGE_GLOBAL, { calendar: { getMapServers: () => SERVERS } })
})

// At zoom 14 the map has 16384 columns. Longitude 179.99 gives 16383.54, so the marker lies at (1
// + 0.54) / 3, about 51.5%, and the column to its right wraps to 0. Longitude 180 gives 16384,
// which itself wraps to 0, the same column as for -180.
test.each([
  ['the middle of the map', at(0, 0), [8191, 8192, 8193], 8192, 100 / 3, 0],
  ['Bergen', at(60.3943, 5.3259), [8433, 8434, 8435], 4721, 46.25, 80.18],
  ['the date line from the west', at(0, 180), [16383, 0, 1], 8192, 100 / 3, 0],
  ['the date line from the east', at(0, -180), [16383, 0, 1], 8192, 100 / 3, 0],
  ['the last column', at(0, 179.99), [16382, 16383, 0], 8192, 51.5, 0],
] as const)('%s is at the right position of its three tiles', (_name, place, columns, row, left, top) => {
  const { imageUrls, markerX, markerY } = locationMapTiles(place)
  expect(imageUrls).toEqual(columns.map(column => `https://tiles/14/${column}/${row}.png`))
  expect(Number.parseFloat(markerX)).toBeCloseTo(left, 1)
  expect(Number.parseFloat(markerY)).toBeCloseTo(top, 1)
})

// In the second case the address already contains the name, so the name is not put before it. The
// country code in the third selects the other server.
test.each([
  [{}, 'https://general/maps/search/?api=1&query=Pier%204%2C%20Harbour'],
  [
    { address: 'Pier 4, Q&A Street' },
    'https://general/maps/search/?api=1&query=Pier%204%2C%20Q%26A%20Street',
  ],
  [
    { name: '서울역', address: '서울/용산', countryCode: 'KR' },
    'https://korean/p/search/%EC%84%9C%EC%9A%B8%EC%97%AD%2C%20%EC%84%9C%EC%9A%B8%2F%EC%9A%A9%EC%82%B0',
  ],
])('a place is searched for by its full address %#', (fields, address) => {
  expect(mapSearchUrl({ ...at(0, 0), ...fields })).toBe(address)
})
