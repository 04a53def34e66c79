// Computes the place of each row of the list. The scroll region spans the whole view: a gap row for each message
// above the loaded window, the window's own rows, and a gap row for each message below it. Every kind of row has a
// fixed height, so nothing has to be measured and every offset is known before it is drawn.

import { flatEntryKey } from './list-entries.ts'
import type { ListEntry } from './list-types.ts'

export const LINE_HEIGHT = 48
export const HEADING_HEIGHT = 28

/** Chromium cuts an element at 33 million device pixels. A dense screen has up to four of them for each CSS pixel. */
const MAX_GAP_PIXELS = 8_000_000

type RowContent =
  Readonly<{ kind: 'entry'; entry: ListEntry }> | Readonly<{ kind: 'heading' }> | Readonly<{ kind: 'pager' }>

/** `index` counts the rows of the whole view, `start` is in pixels. */
type Place = Readonly<{ key: string; index: number; start: number; size: number }>

export type WindowRow = RowContent & Place & Readonly<{ groupLabel: string }>
export type EntryRow = Extract<WindowRow, { kind: 'entry' }>
export type ListRow = WindowRow | (Readonly<{ kind: 'gap' }> & Place)

export type WindowContent = Readonly<{
  sections: readonly Readonly<{ key: string; label: string; entries: readonly ListEntry[] }>[]
  /** The next three count messages, not lines. */
  aboveCount: number
  loadedCount: number
  belowCount: number
  hasPager: boolean
}>

export type ListLayout = ReturnType<typeof layOutList>

/** The part of the list that is on screen, in pixels. */
export type Viewport = Readonly<{ top: number; height: number }>

export const layOutList = ({ sections, aboveCount, loadedCount, belowCount, hasPager }: WindowContent) => {
  const gapsPerLine = Math.ceil(((aboveCount + loadedCount + belowCount) * LINE_HEIGHT) / MAX_GAP_PIXELS) || 1
  const gapHeight = LINE_HEIGHT / gapsPerLine
  const windowTop = aboveCount * gapHeight
  const virtualRows: WindowRow[] = []
  let windowBottom = windowTop
  const append = (key: string, size: number, groupLabel: string, content: RowContent) => {
    virtualRows.push({
      ...content,
      key,
      groupLabel,
      index: aboveCount + virtualRows.length,
      start: windowBottom,
      size,
    })
    windowBottom += size
  }

  for (const { key, label, entries } of sections) {
    const beginsAboveWindow = aboveCount > 0 && virtualRows.length === 0
    if (label && !beginsAboveWindow) append(`heading:${key}`, HEADING_HEIGHT, label, { kind: 'heading' })
    for (const entry of entries) append(flatEntryKey(entry), LINE_HEIGHT, label, { kind: 'entry', entry })
  }
  if (hasPager) append('pager', LINE_HEIGHT, sections.at(-1)?.label ?? '', { kind: 'pager' })

  const windowEnd = aboveCount + virtualRows.length
  return {
    aboveCount,
    loadedCount,
    virtualRows,
    lines: virtualRows.filter(row => row.kind === 'entry'),
    windowEnd,
    count: windowEnd + belowCount,
    gapsPerLine,
    gapHeight,
    windowTop,
    windowBottom,
    height: windowBottom + belowCount * gapHeight,
  }
}

/** The rows that are drawn, by their index. */
export type RowRange = Readonly<{ first: number; last: number }>

const indexAt = (layout: ListLayout, offset: number): number => {
  const { aboveCount, virtualRows, windowEnd, gapHeight, windowTop, windowBottom } = layout
  if (offset < windowTop) return Math.floor(offset / gapHeight)
  if (offset >= windowBottom) return windowEnd + Math.floor((offset - windowBottom) / gapHeight)
  return aboveCount + virtualRows.findLastIndex(row => row.start <= offset)
}

/** The rows in view, and `margin` more beyond each edge. */
export const rowsAround = (layout: ListLayout, { top, height }: Viewport, margin: number): RowRange => ({
  first: Math.max(0, indexAt(layout, top) - margin),
  last: Math.min(layout.count - 1, indexAt(layout, top + height) + margin),
})

/** The label of the date group at an offset. Empty in a gap, whose dates are not known. */
export const groupLabelAt = (layout: ListLayout, offset: number): string =>
  layout.virtualRows[indexAt(layout, offset) - layout.aboveCount]?.groupLabel ?? ''

/** The row at an index. Null for a gap row that is not drawn: one is drawn for several low gaps. */
export const resolveRow = (layout: ListLayout, index: number): ListRow | null => {
  const { aboveCount, virtualRows, windowEnd, gapsPerLine, gapHeight, windowBottom } = layout
  const windowRow = virtualRows[index - aboveCount]
  if (windowRow) return windowRow
  const isAbove = index < aboveCount
  const distance = isAbove ? aboveCount - index : index - windowEnd
  if (distance % gapsPerLine !== 0) return null
  const start = isAbove ? index * gapHeight : windowBottom + distance * gapHeight
  return { kind: 'gap', key: `${isAbove ? 'gap' : 'below'}:${index}`, index, start, size: LINE_HEIGHT }
}

export const placeOf = ({ start, size }: Place) => ({ insetBlockStart: `${start}px`, blockSize: `${size}px` })

export const linesInView = (layout: ListLayout, { top, height }: Viewport): readonly EntryRow[] =>
  layout.lines.filter(line => line.start + line.size > top && line.start < top + height)

/** The position in the whole view of the message at an offset, as a fraction. Inside the window this is an estimate. */
export const positionAt = (layout: ListLayout, offset: number): number => {
  const { aboveCount, loadedCount, gapHeight, windowTop, windowBottom } = layout
  if (offset <= windowTop) return offset / gapHeight
  if (offset >= windowBottom) return aboveCount + loadedCount + (offset - windowBottom) / gapHeight
  return aboveCount + (loadedCount * (offset - windowTop)) / (windowBottom - windowTop)
}

const offsetOf = (layout: ListLayout, position: number): number => {
  const { aboveCount, loadedCount, gapHeight, windowTop, windowBottom } = layout
  if (position <= aboveCount) return position * gapHeight
  if (position >= aboveCount + loadedCount)
    return windowBottom + (position - aboveCount - loadedCount) * gapHeight
  return windowTop + ((position - aboveCount) * (windowBottom - windowTop)) / loadedCount
}

/**
 * The scroll offset at which the new layout shows what the old one showed. The line with `heldKey` is kept in place
 * first, so that a clicked line does not move when another conversation closes above it.
 */
export const carryOffset = (
  before: ListLayout,
  after: ListLayout,
  view: Viewport,
  heldKey: string | null,
): number => {
  // At the very top the view stays there, so that the user sees new mail arrive.
  if (view.top <= 0 && before.aboveCount === 0 && after.aboveCount === 0) return 0

  const shown = linesInView(before, view)
  const successors = new Map(after.lines.map(line => [line.key, line]))
  for (const line of [...shown.filter(({ key }) => key === heldKey), ...shown]) {
    const successor = successors.get(line.key)
    // The view does not follow a conversation that a reply has moved to the top.
    if (successor?.entry.row.sortTs === line.entry.row.sortTs) return view.top + successor.start - line.start
  }

  const isAtEnd = view.top + view.height >= before.height - 1
  return isAtEnd ? after.height - view.height : offsetOf(after, positionAt(before, view.top))
}
