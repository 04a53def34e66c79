/*
 * Checks the reordering of sidebar rows, first as a calculation on keys and then by dragging rows
 * in a browser page. `showGroups` renders two groups with separate orders: five single rows, and
 * two blocks of three rows that move as one. Its argument decides whether the fake bridge accepts
 * a new order. The saved order lives in preferences shared by the whole page, so it is emptied
 * before each rendering. The tests then compare the visible rows, the order sent for saving and
 * the tracked events.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import { applyConfirmed, appPreferences } from '#renderer/core/preferences/preferences.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { computeCalendarDropOrder, useSidebarOrder } from './sidebar-drag.ts'
import SidebarRow from './sidebar-row.vue'

const COUNTRIES = ['FI', 'SE', 'NO', 'DK', 'IS']
const SOURCES = ['Club', 'School']

const showGroups = (isSaved: boolean) => {
  const setCalendarSidebarOrder = vi.fn(() => isSaved)
  const event = vi.fn()
  const onToggle = vi.fn()
  openPageBridge({ config: { setCalendarSidebarOrder }, tracking: { event } })
  applyConfirmed({ calendarSidebarOrder: {} })
  showComponent({
    setup() {
      const texts = { keyOf: (text: string) => text, labelOf: (text: string) => text }
      const countries = useSidebarOrder({ section: 'holidays', items: () => COUNTRIES, ...texts })
      const sources = useSidebarOrder({ section: 'subscriptions', items: () => SOURCES, ...texts })
      const row = (label: string, attributes = {}) =>
        h(SidebarRow, { key: label, label, color: '#3b82f6', isShown: true, onToggle, ...attributes })
      // `place` is called inside the render function so that its classes follow the drag. For a
      // source it is bound to the surrounding `div`, so events from any of the three rows bubble
      // up to the block.
      return () =>
        h('div', { style: { inlineSize: '220px', padding: '8px' } }, [
          ...countries.ordered.value.map(country => row(country, countries.place(country))),
          ...sources.ordered.value.map(source =>
            h('div', { key: source, ...sources.place(source) }, [
              row(`${source} 1`),
              row(`${source} 2`),
              row(`${source} 3`),
            ]),
          ),
        ])
    },
  })
  return { setCalendarSidebarOrder, event, onToggle }
}

const row = (label: string) => page.getByRole('checkbox', { name: label })
const handleOf = (label: string) =>
  page
    .elementLocator(row(label).element().parentElement ?? document.body)
    .getByTitle('Drag to change the order')
/**
 * The drop edge depends on which half of the target the pointer is in. An offset of 3 pixels lies
 * in the upper half of a row and 22 in the lower half, which holds only while rows are between 22
 * and 44 pixels high.
 */
const drag = (moved: string, target: string, edge: 'before' | 'after') =>
  userEvent.dragAndDrop(handleOf(moved), row(target), {
    targetPosition: { x: 60, y: edge === 'before' ? 3 : 22 },
  })
const shownRows = () =>
  page
    .getByRole('checkbox')
    .elements()
    .map(element => element.textContent.trim())

test('a drop returns the new order, or nothing if the order stays the same', () => {
  const order = (moved: string, target: string, edge: 'before' | 'after') =>
    computeCalendarDropOrder(COUNTRIES, moved, target, edge)
  // `toIndex` is the place in the finished order. Without 'FI' the list is SE, NO, DK, IS, and the
  // place after 'IS' has index 4.
  expect(order('FI', 'IS', 'after')).toEqual({
    ids: ['SE', 'NO', 'DK', 'IS', 'FI'],
    fromIndex: 0,
    toIndex: 4,
  })
  expect(order('DK', 'SE', 'before')).toMatchObject({ ids: ['FI', 'DK', 'SE', 'NO', 'IS'] })
  // In turn: a drop on itself, after its predecessor, before its successor, and two with a key
  // that is not in the list.
  for (const [moved, target, edge] of [
    ['SE', 'SE', 'before'],
    ['SE', 'FI', 'after'],
    ['SE', 'NO', 'before'],
    ['gone', 'FI', 'before'],
    ['FI', 'gone', 'before'],
  ] as const)
    expect(order(moved, target, edge), `${moved} ${edge} ${target}`).toBeNull()
})

test('a row can be dragged by its handle to another place in its group', async () => {
  const { setCalendarSidebarOrder, event, onToggle } = showGroups(true)
  // Each group keeps its own drag state, so a row from one group is ignored by the other. The next
  // drop, onto the row itself, changes nothing either.
  await drag('SE', 'Club 1', 'before')
  await drag('SE', 'SE', 'after')
  expect(setCalendarSidebarOrder).not.toHaveBeenCalled()

  await drag('FI', 'IS', 'after')
  await expect.poll(() => shownRows().slice(0, 5)).toEqual(['SE', 'NO', 'DK', 'IS', 'FI'])
  expect(setCalendarSidebarOrder).toHaveBeenCalledWith('holidays', ['SE', 'NO', 'DK', 'IS', 'FI'])
  expect(event).toHaveBeenCalledExactlyOnceWith('calendar_sidebar_reorder', {
    section: 'holidays',
    from_index: 0,
    to_index: 4,
  })
  // The handle lies inside the row, where a click normally switches the calendar.
  await handleOf('SE').click()
  expect(onToggle).not.toHaveBeenCalled()
})

test('rows in one place move together', async () => {
  showGroups(true)
  // The pointer is over the second row of the block, but still in the upper half of the block as a
  // whole, so 'School' lands before 'Club'.
  await drag('School 2', 'Club 2', 'before')
  await expect
    .poll(() => shownRows().slice(5))
    .toEqual(['School', 'Club'].flatMap(source => [1, 2, 3].map(number => `${source} ${number}`)))
})

test('an order that could not be saved is undone', async () => {
  const { setCalendarSidebarOrder, event } = showGroups(false)
  await drag('FI', 'IS', 'after')
  expect(setCalendarSidebarOrder).toHaveBeenCalledOnce()
  // Both the visible rows and the stored preference must be back at their old state, and a refused
  // order is not tracked.
  expect(shownRows().slice(0, 5)).toEqual(COUNTRIES)
  expect(appPreferences.calendarSidebarOrder).toEqual({})
  expect(event).not.toHaveBeenCalled()
})

test('a click anywhere on the row switches it once, and so does the keyboard', async () => {
  const { onToggle } = showGroups(true)
  const line = page.elementLocator(row('NO').element().parentElement ?? document.body)
  // This point is on the row but away from its label. The click on the checkbox below also passes
  // through the row and must still count only once.
  await line.click({ position: { x: 190, y: 3 } })
  expect(onToggle).toHaveBeenCalledTimes(1)
  await row('NO').click()
  expect(onToggle).toHaveBeenCalledTimes(2)
  // The space key goes to the checkbox because the click before has left the focus there.
  await userEvent.keyboard(' ')
  expect(onToggle).toHaveBeenCalledTimes(3)
})
