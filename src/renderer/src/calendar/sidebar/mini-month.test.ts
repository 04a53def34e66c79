/*
 * Checks the grid of the small month and the arithmetic of its keys without a page. March 2026
 * serves as the example because it begins on a Sunday, which gives the largest offset when weeks
 * start on Monday and none when they start on Sunday.
 */
import { expect, test } from 'vitest'
import { createMiniMonth, miniMonthTarget } from './mini-month.ts'

const march = { viewDate: new Date(2026, 2), weekStart: 1, today: '2026-03-31', rangeDays: [] } as const

const daysWhere = (cells: ReturnType<typeof createMiniMonth>, mark: 'muted' | 'today' | 'inRange') =>
  cells.filter(cell => cell[mark]).map(({ month, day }) => `${month}/${day}`)

test('the month begins in the column of its first weekday, and six weeks are shown', () => {
  const fromMonday = createMiniMonth(march)
  expect(fromMonday).toHaveLength(42)
  // Six days of February, 31 of March and five of April make 42.
  expect(daysWhere(fromMonday, 'muted')).toEqual([
    ...['2/23', '2/24', '2/25', '2/26', '2/27', '2/28'],
    ...['4/1', '4/2', '4/3', '4/4', '4/5'],
  ])
  const fromSunday = createMiniMonth({ ...march, weekStart: 0 })
  expect(fromSunday[0]).toMatchObject({ iso: '2026-03-01T00:00:00.000Z', year: 2026, muted: false })
  // With no days before March 1, all 11 remaining cells belong to April.
  expect(daysWhere(fromSunday, 'muted')).toHaveLength(11)
})

test('the visible week is marked even where it extends beyond the month', () => {
  const rangeDays = ['2026-03-30', '2026-03-31', '2026-04-01', '2026-04-02', '2026-04-03']
  const cells = createMiniMonth({ ...march, rangeDays })
  expect(daysWhere(cells, 'inRange')).toEqual(['3/30', '3/31', '4/1', '4/2', '4/3'])
  // March 30 comes after six days of February and 29 of March, hence index 35.
  expect(cells.findIndex(({ rangeStart }) => rangeStart)).toBe(35)
  expect(cells.findIndex(({ rangeEnd }) => rangeEnd)).toBe(39)
  expect(daysWhere(cells, 'today')).toEqual(['3/31'])
})

// Index 10 is the fourth cell of the second row, 7 to 13. Only the left and right arrows depend on
// the direction of writing.
test.for([
  ['ArrowLeft', 9, 11],
  ['ArrowRight', 11, 9],
  ['ArrowUp', 3, 3],
  ['ArrowDown', 17, 17],
  ['Home', 7, 7],
  ['End', 13, 13],
  ['Enter', undefined, undefined],
] as const)(
  '%s moves from the cell with index 10 to the next one in its direction',
  ([key, leftToRight, rightToLeft]) => {
    expect([miniMonthTarget(10, key, 1), miniMonthTarget(10, key, -1)]).toEqual([leftToRight, rightToLeft])
  },
)
