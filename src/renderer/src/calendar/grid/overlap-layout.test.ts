/*
 * Checks how `layoutColumn` shares the width of a column among events that overlap. Cases use a
 * short notation: `segment` turns a text into a piece of an event, and `layout` turns the results
 * back into text. Results come in the sorted order of the layout, so an expected list can differ
 * in order from its input.
 */
import { expect, test } from 'vitest'
import { exampleEvent } from '#tests/support/example-event.ts'
import { layoutColumn } from './overlap-layout.ts'
import type { TimedEventSegment } from './segments.ts'

/** An event written as "A 9-12" has the title A. */
const segment = (text: string): TimedEventSegment => {
  const [title = '', hours = ''] = text.split(' ')
  const [startHour = 0, endHour = 0] = hours.split('-').map(Number)
  const ev = exampleEvent({ id: title, title })
  return { ev, dayIndex: 0, startHour, endHour, startsBeforeDay: false, endsAfterDay: false, key: title }
}

/** Lays out events. "A 1+2/3" means that A takes the second and third of three columns. */
const layout = (events: readonly string[], range = { start: 0, end: 24 }) =>
  layoutColumn(events.map(segment), range).map(
    ({ key, col, colSpan, totalCols }) => `${key} ${col}+${colSpan}/${totalCols}`,
  )

// In the case about free room, D starts at 10, when A's column is free again, so it takes column
// 0. B has also ended, but C fills column 2 until 13, so D spans 2 - 0 = 2 columns. Short events
// count as 0.25 hours long: A 9-9.1 holds its column until 9.25, which pushes B aside but lets C
// in.
test.each<[what: string, events: readonly string[], expected: readonly string[]]>([
  ['touching events stand below each other', ['A 9-9.5', 'B 9.5-10'], ['A 0+1/1', 'B 0+1/1']],
  ['the shorter one of two is first', ['A 9-10', 'B 9-9.5', 'C 9.5-10.5'], ['B 0+1/2', 'A 1+1/2', 'C 0+1/2']],
  ['a column is used again', ['A 9-12', 'B 9-10', 'C 10.5-11'], ['B 0+1/2', 'A 1+1/2', 'C 0+1/2']],
  ['a chain shares its columns', ['A 9-10', 'B 9.5-11', 'C 10-12'], ['A 0+1/2', 'B 1+1/2', 'C 0+1/2']],
  [
    'an event takes the room that is free',
    ['A 9-10', 'B 9-10', 'C 9-13', 'D 10-11', 'E 11-12'],
    ['A 0+1/3', 'B 1+1/3', 'C 2+1/3', 'D 0+2/3', 'E 0+2/3'],
  ],
  ['one without a length stands beside another', ['A 9-11', 'B 10-10'], ['A 0+1/2', 'B 1+1/2']],
  ['so does one at midnight', ['A 0-0', 'B 0-1'], ['A 0+1/2', 'B 1+1/2']],
  ['alone it has all the room', ['A 9-9', 'B 10-11'], ['A 0+1/1', 'B 0+1/1']],
  [
    'it is not hidden by what begins with it',
    ['A 9-9', 'B 9-10', 'C 9-9'],
    ['A 0+1/3', 'C 1+1/3', 'B 2+1/3'],
  ],
  [
    'nor is a short one by the next',
    ['A 9-9.1', 'B 9.1-9.2', 'C 9.25-10'],
    ['A 0+1/2', 'B 1+1/2', 'C 0+1/2'],
  ],
  ['when clocks go back, one can end before it starts', ['A 1.75-1.25', 'B 1.5-3'], ['B 0+1/2', 'A 1+1/2']],
])('%s', (_what, events, expected) => {
  expect(layout(events)).toEqual(expected)
})

test('only the part within the visible hours takes up room', () => {
  const range = { start: 8, end: 18 }
  // Both begin at the top of the grid, and the shorter visible part comes first.
  expect(layout(['A 6-7', 'B 7-9', 'C 7.5-8.5', 'D 18-19'], range)).toEqual(['C 0+1/2', 'B 1+1/2'])
  const [chip] = layoutColumn([segment('A 7-19')], range)
  expect(chip).toMatchObject({ startHour: 8, endHour: 18, clippedStart: true, clippedEnd: true })
  // Clipping changes the hours of the chip, while the segment it carries keeps the real ones.
  expect(chip?.segment).toMatchObject({ startHour: 7, endHour: 19 })
})
