// Computes moves of a recipient within its row or to another. A row only asks for a move: its host owns all rows and
// applies it.

import { sameEmail } from '#shared/mail/addresses.ts'

export const RECIPIENT_FIELDS = ['to', 'cc', 'bcc'] as const

export type RecipientField = (typeof RECIPIENT_FIELDS)[number]

export type RecipientMove = Readonly<{
  fromField: RecipientField
  toField: RecipientField
  fromIndex: number
  /** The entry as it stood at `fromIndex` when the move began. */
  email: string
  /** The new place, counted with the moved chip still in its old one. Absent for the end of the row. */
  toIndex?: number | undefined
}>

type Row = readonly string[]
type Places = Pick<RecipientMove, 'fromIndex' | 'toIndex'>

const clampSlot = (slot: number, row: Row): number => Math.max(0, Math.min(slot, row.length))

/**
 * Whether the row has changed during the drag. The host ignores such a move. A recipient who has got a name since is
 * still the same.
 */
export const isStaleMove = (source: Row, { fromIndex, email }: RecipientMove): boolean =>
  source[fromIndex] !== email && !sameEmail(source[fromIndex], email)

/** Moves an entry within its row. `finalIndex` is null when nothing changes. */
export const reorderWithinRow = (
  row: Row,
  { fromIndex, toIndex = row.length }: Places,
): Readonly<{ next: string[]; finalIndex: number | null }> => {
  const entry = row[fromIndex]
  if (entry === undefined) return { next: [...row], finalIndex: null }
  const others = row.toSpliced(fromIndex, 1)
  const slot = clampSlot(toIndex > fromIndex ? toIndex - 1 : toIndex, others)
  return { next: others.toSpliced(slot, 0, entry), finalIndex: slot === fromIndex ? null : slot }
}

export const moveAcrossRows = (
  source: Row,
  target: Row,
  { fromIndex, toIndex = target.length }: Places,
): Readonly<{ source: string[]; target: string[] }> => {
  const entry = source[fromIndex]
  if (entry === undefined) return { source: [...source], target: [...target] }
  return {
    source: source.toSpliced(fromIndex, 1),
    target: target.toSpliced(clampSlot(toIndex, target), 0, entry),
  }
}
