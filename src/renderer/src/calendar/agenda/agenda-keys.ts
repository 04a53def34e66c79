// Which event of the agenda an arrow key moves to.

import type { AgendaItem } from './agenda-items.ts'

export type AgendaFocusTarget = Readonly<{
  key: string
  /** The index of the row that contains the entry. */
  itemIndex: number
  ordinal: number
}>

export type AgendaArrow = 'down' | 'up' | 'nextDay' | 'prevDay'

export const agendaFocusables = (items: readonly AgendaItem[]): readonly AgendaFocusTarget[] =>
  items.flatMap((item, itemIndex) => {
    if (item.kind === 'row') return { key: item.entry.key, itemIndex, ordinal: item.ordinal }
    if (item.kind !== 'chips') return []
    return item.chips.map(({ key, ordinal }) => ({ key, itemIndex, ordinal }))
  })

/**
 * The index of the next entry. -1 when there is none in that direction. If the current entry no longer exists (`at` is
 * -1), the first one.
 */
export const agendaArrowTarget = (
  list: readonly AgendaFocusTarget[],
  at: number,
  arrow: AgendaArrow,
): number => {
  const current = list[at]
  if (!current) return list.length > 0 ? 0 : -1
  switch (arrow) {
    case 'down':
      return at + 1 < list.length ? at + 1 : -1
    case 'up':
      return at - 1
    case 'nextDay':
      return list.findIndex(({ ordinal }) => ordinal > current.ordinal)
    case 'prevDay': {
      const previous = list.findLast(({ ordinal }) => ordinal < current.ordinal)
      return list.findIndex(({ ordinal }) => ordinal === previous?.ordinal)
    }
  }
}

/** Left and right follow the direction of the text. Null for other keys. */
export const agendaArrowFor = (key: string, isRightToLeft: boolean): AgendaArrow | null => {
  const [left, right] = isRightToLeft ? (['nextDay', 'prevDay'] as const) : (['prevDay', 'nextDay'] as const)
  switch (key) {
    case 'ArrowDown':
      return 'down'
    case 'ArrowUp':
      return 'up'
    case 'ArrowLeft':
      return left
    case 'ArrowRight':
      return right
    default:
      return null
  }
}
