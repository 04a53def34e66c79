// Draws the tiles of an invented map. It shows the same town everywhere, whose streets continue from one tile
// to the next.

import { type Color, drawPng } from './draw-png.ts'

const TILE_PIXELS = 256
const BLOCK = 88
const BLOCKS_BETWEEN_AVENUES = 4
const CANAL_EVERY = 900
const CANAL_WIDTH = 34

const LAND: Color = [242, 239, 233]
const STREET: Color = [255, 255, 255]
const AVENUE: Color = [247, 212, 140]
const WATER: Color = [170, 211, 223]
const PARK: Color = [200, 225, 184]
const HOUSES: Color = [222, 214, 204]

export const drawMapTile = (column: number, row: number): Buffer =>
  drawPng(TILE_PIXELS, TILE_PIXELS, (x, y) => paint(column * TILE_PIXELS + x, row * TILE_PIXELS + y))

const paint = (x: number, y: number): Color => {
  // The streets are bent a little, so that the town looks natural.
  const [across, down] = [x + 26 * Math.sin(y / 170), y + 26 * Math.sin(x / 210)]
  const [street, otherStreet] = [streetAt(across), streetAt(down)]
  if (street === AVENUE || otherStreet === AVENUE) return AVENUE
  if ((y + 120 * Math.sin(x / 400)) % CANAL_EVERY < CANAL_WIDTH) return WATER
  if (street || otherStreet) return STREET
  const block = Math.floor(across / BLOCK) * 7 + Math.floor(down / BLOCK) * 13
  if (block % 9 === 0) return PARK
  const isYard = across % 29 < 9 || down % 31 < 9
  return isYard ? LAND : HOUSES
}

const streetAt = (place: number): Color | undefined => {
  const isAvenue = Math.floor(place / BLOCK) % BLOCKS_BETWEEN_AVENUES === 0
  if (place % BLOCK >= (isAvenue ? 12 : 7)) return undefined
  return isAvenue ? AVENUE : STREET
}
