/*
 * Checks the title bar against a scripted bridge whose handlers write their names into a list. The
 * options of the bridge choose the platform and whether the system draws the frame, and the list
 * shows which window calls came from clicks, drags and double clicks, and in what order.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { mouse } from '#tests/support/page/mouse.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import TitleBar from './title-bar.vue'

test('without a system frame the title bar has window buttons that reflect the window’s state', async () => {
  const calls: string[] = []
  const done = (name: string) => () => {
    calls.push(name)
    return { success: true, data: true } as const
  }
  const { push } = openPageBridge(
    {
      window: {
        isMaximized: () => true,
        minimize: done('minimize'),
        toggleMaximize: done('toggleMaximize'),
        close: done('close'),
      },
    },
    { hasSystemFrame: false },
  )
  showComponent(TitleBar)

  await page.getByRole('button', { name: 'Restore' }).click()
  // The handler of the click only records its name. The button changes its label because of this
  // pushed state.
  push('window', 'onMaximizeChanged', false)
  await expect.element(page.getByRole('button', { name: 'Maximize' })).toBeVisible()
  await page.getByRole('button', { name: 'Minimize' }).click()
  await page.getByRole('button', { name: 'Close' }).click()
  expect(calls).toEqual(['toggleMaximize', 'minimize', 'close'])
})

test('inside a system frame there are no buttons of our own', async () => {
  openPageBridge({}, { hasSystemFrame: true })
  showComponent(TitleBar)
  // The locator has to match a single element, so this also proves that the window buttons are
  // absent.
  await expect.element(page.getByRole('button')).toHaveAccessibleName('Search mail and people')
})

test('on macOS dragging the title bar moves the window, but a tiny movement or dragging a control does not', async () => {
  const calls: string[] = []
  const note = (name: string) => () => {
    calls.push(name)
    return { success: true, data: true } as const
  }
  openPageBridge(
    {
      window: {
        titlebarDragStart: note('start'),
        titlebarDragMove: note('move'),
        titlebarDragEnd: note('end'),
        titlebarDoubleClick: note('double click'),
      },
    },
    { platform: 'darwin', hasSystemFrame: false },
  )
  showComponent(TitleBar)
  const search = page.getByRole('button', { name: 'Search mail and people' })
  const { left } = search.element().getBoundingClientRect()
  // The first drag starts on the search button, and the second moves 1 pixel, less than the
  // threshold of 4. Only the third, 30 pixels from a free spot, may reach the bridge.
  for (const [x, distance] of [
    [left + 20, 60],
    [left - 40, 1],
    [left - 40, 30],
  ] as const) {
    await mouse('press', x, 35)
    await mouse('move', x + distance, 35)
    await mouse('release', x + distance, 35)
  }
  await expect.poll(() => calls).toEqual(['start', 'move', 'end'])
  await search.dblClick()
  await page.getByRole('banner').dblClick({ position: { x: 5, y: 35 } })
  // The first three calls belong to the drag, so the double click on the search button has added
  // nothing.
  await expect.poll(() => calls.slice(3)).toEqual(['double click'])
})
