// Builds the addresses of three map tiles around a place, and of the page that shows it in the browser.

import { readFromMain } from '#renderer/core/bridge.ts'
import type { LocationSuggestion, MapServers } from '#shared/types/calendar-accounts.ts'

export type MapTiles = Readonly<{
  /** From west to east. */
  imageUrls: readonly string[]
  /** Position of the marker over all three tiles, such as "50%". */
  markerX: string
  markerY: string
}>

const TOWN_ZOOM = 14

/** Used in a page without a main process. */
const NO_SERVERS: MapServers = { tiles: '', googleMaps: '', naverMap: '' }
const readServers = () => readFromMain(main => main.calendar?.getMapServers()) ?? NO_SERVERS

/** Korean law keeps other map services from showing its streets. */
export const mapProvider = ({ countryCode }: LocationSuggestion): 'Naver Map' | 'Google Maps' =>
  countryCode === 'KR' ? 'Naver Map' : 'Google Maps'

export const locationMapTiles = ({ latitude, longitude }: LocationSuggestion, zoom = TOWN_ZOOM): MapTiles => {
  const scale = 2 ** zoom
  const angle = (latitude * Math.PI) / 180
  const tileX = ((longitude + 180) / 360) * scale
  const tileY = ((1 - Math.asinh(Math.tan(angle)) / Math.PI) / 2) * scale
  const [x, y] = [Math.floor(tileX), Math.floor(tileY)]
  // The map wraps around at the date line.
  const columns = [x - 1, x, x + 1].map(column => (column + scale) % scale)
  const { tiles } = readServers()
  return {
    imageUrls: columns.map(column => `${tiles}/${zoom}/${column}/${y}.png`),
    markerX: `${((1 + tileX - x) / 3) * 100}%`,
    markerY: `${(tileY - y) * 100}%`,
  }
}

export const mapSearchUrl = (place: LocationSuggestion): string => {
  const { name, address } = place
  const { googleMaps, naverMap } = readServers()
  const text = encodeURIComponent(address.includes(name) ? address : `${name}, ${address}`)
  return mapProvider(place) === 'Naver Map'
    ? `${naverMap}/p/search/${text}`
    : `${googleMaps}/maps/search/?api=1&query=${text}`
}
