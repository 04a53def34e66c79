// Chooses the picture of a Dezarud agent: the one from the server, or else a motif that fits the agent's description. An
// agent has the same picture everywhere.

import { digestOf } from '#shared/digest.ts'
import {
  CANONICAL_PRESETS,
  COLOUR_RULES,
  HASH_PALETTE,
  MOTIF_NAMES,
  MOTIF_RULES,
  MOTIFS,
  PALETTE,
  type PixelRows,
  RECOLOURED_MOTIFS,
} from './pixel-motifs.ts'

export type PixelAgent = Readonly<{
  id?: string | undefined
  handle?: string | undefined
  display_name?: string | undefined
  name?: string | undefined
  description?: string | undefined
  role?: string | undefined
  roleLabel?: string | undefined
  pixel?: readonly unknown[] | null | undefined
}>

const ROW_COUNT = 8
const SIGNAL_FIELDS = ['description', 'role', 'roleLabel', 'handle', 'display_name', 'name'] as const
/** The id comes first, so that a renamed agent keeps its picture. */
const IDENTITY_FIELDS = ['id', 'handle', 'display_name', 'name'] as const

/** Returns one colour for each cell, row by row. */
export const agentPixelCells = (agent: PixelAgent): readonly string[] =>
  [...pixelForAgent(agent).join('')].map(letter => PALETTE[letter] ?? 'transparent')

export const pixelForAgent = (agent: PixelAgent): PixelRows => {
  if (isDrawn(agent.pixel)) return agent.pixel
  const preset = CANONICAL_PRESETS.get(normalise(agent.handle || agent.display_name || agent.name))
  if (preset) return [...preset]
  const signal = SIGNAL_FIELDS.map(field => agent[field]).filter(Boolean)
  const stableKey = IDENTITY_FIELDS.map(field => normalise(agent[field])).find(Boolean)
  return classifyRole(signal.join(' '), stableKey ?? '')
}

export const classifyRole = (roleText: string, stableKey: string): PixelRows => {
  const role = normalise(roleText)
  const rule = MOTIF_RULES.find(({ words }) => words.test(role))
  const colour = COLOUR_RULES.find(({ words }) => words.test(role))?.colour
  const seed = stableKey || role
  if (!rule && !colour && seed) return hashedMotif(seed)
  const name = rule?.motif ?? 'letterF'
  return MOTIFS[name](colour && RECOLOURED_MOTIFS.has(name) ? [colour] : (rule?.colours ?? ['y']))
}

const hashedMotif = (seed: string): PixelRows => {
  const hash = Number.parseInt(digestOf(seed).toHex().slice(0, 8), 16)
  const name = MOTIF_NAMES[hash % MOTIF_NAMES.length] ?? 'letterF'
  const colours = [hash >>> 3, hash >>> 7].map(number => HASH_PALETTE[number % HASH_PALETTE.length] ?? 'y')
  return MOTIFS[name](colours)
}

const isDrawn = (pixel: PixelAgent['pixel']): pixel is PixelRows =>
  pixel?.length === ROW_COUNT && pixel.every(row => typeof row === 'string')

/** Converts to lower case, with single spaces between the words. */
const normalise = (text: string | undefined): string =>
  (text ?? '')
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
