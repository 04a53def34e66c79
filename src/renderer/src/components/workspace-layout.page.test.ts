/*
 * Drags the edges between the columns of an example workspace and resizes its window, then
 * compares stored widths with expected ones or measures the columns on the page.
 * showExampleWorkspace returns the live widths and settings, which the tests read and also change.
 * Handles are addressed by their position among the separators shown, so an index depends on which
 * columns are open. Simulated mouse buttons stay down until they are released, which makes the
 * order of press, move and release matter.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { showExampleWorkspace } from '#tests/support/page/example-workspace.ts'
import { finger, mouse } from '#tests/support/page/mouse.ts'
import { speak } from '#tests/support/page/speak.ts'

/**
 * Least widths in pixels, keyed by the label under which each column is found in the page.
 */
const LEAST_WIDTHS = { Folders: 180, Messages: 280, 'Open mail': 400, Assistant: 252 }
/**
 * Used when the window has no room for the widths above: only the messages and the open mail give
 * way further.
 */
const SQUEEZED_WIDTHS = { ...LEAST_WIDTHS, Messages: 216, 'Open mail': 240 }

const boxOf = (name: string): DOMRect => page.getByLabelText(name).element().getBoundingClientRect()
const [SIDEBAR, LIST, AGENT] = [0, 1, 2]
const handle = (index: number): Element => page.getByRole('separator').elements()[index] as Element
const middleOf = async (element: Element): Promise<readonly [x: number, y: number]> => {
  const { left, top, width, height } = await boxAtRest(() => element)
  return [left + width / 2, top + height / 2]
}

/** Lists what a drag changes in the page. */
const traces = () => [
  document.body.style.cursor,
  document.body.style.userSelect,
  document.querySelectorAll('.is-dragging, .is-dragged, .is-resizing').length,
]
/**
 * An idle page: no cursor or selection style on the body, and no element with a class of a drag.
 */
const NO_TRACES = ['', '', 0]

for (const [locale, towardsEnd] of [
  ['en-US', 1],
  ['ar-EG', -1],
] as const)
  test(`columns follow the mouse in ${locale} and stay within their limits`, async () => {
    await speak(locale)
    await page.viewport(1600, 800)
    const { widths } = showExampleWorkspace()
    // The rows build on each other. The sidebar grows from 220 to 250, and then stops at its least
    // width of 180. The handle of the assistant stands before its column, so a travel of -50
    // widens it from 320 to 370.
    for (const [name, index, travel, expected] of [
      ['sidebarWidth', SIDEBAR, 30, 250],
      ['sidebarWidth', SIDEBAR, -300, 180],
      ['listWidth', LIST, 40, 400],
      ['listWidth', LIST, 900, 560],
      ['aiWidth', AGENT, -50, 370],
      ['aiWidth', AGENT, 900, 252],
    ] as const) {
      const [x, y] = await middleOf(handle(index))
      await mouse('press', x, y)
      // The factor mirrors the travel for Arabic, where the end of a line is on the left: 30 then
      // moves the mouse 30 pixels to the left.
      await mouse('move', x + towardsEnd * travel, y)
      await mouse('release', x + towardsEnd * travel, y)
      expect([name, widths[name]]).toEqual([name, expected])
    }
    await userEvent.dblClick(handle(SIDEBAR))
    expect(widths.sidebarWidth).toBe(220)
    expect(traces()).toEqual(NO_TRACES)
  })

test('a drag always ends, whatever happens to the mouse, and cleans up', async () => {
  await page.viewport(1200, 800)
  const { widths, settings } = showExampleWorkspace({ sidebarCollapsed: true })
  // With the sidebar collapsed its handle is missing, so the other two move up by one index.
  const [LIST_ALONE, AGENT_ALONE] = [0, 1]
  // Leaves the button down after narrowing the list by 10 pixels, so that each caller can end the
  // drag in its own way.
  const dragList = async () => {
    const [x, y] = await middleOf(handle(LIST_ALONE))
    await mouse('press', x, y)
    await mouse('move', x - 10, y)
    expect(traces()).toEqual(['col-resize', 'none', 2])
    return [x, y] as const
  }

  const [x, y] = await middleOf(handle(LIST_ALONE))
  await mouse('press', x, y, { button: 'right' })
  await mouse('release', x, y, { button: 'right' })
  expect(traces()).toEqual(NO_TRACES)

  await dragList()
  // Released over another window: the page only learns of it when the mouse comes back.
  await mouse('move', x + 100, y, { isHeld: false })
  await expect.poll(traces).toEqual(NO_TRACES)
  // The list keeps the 350 from before, 360 less 10. The move that reveals the release must not
  // count as travel, or the list would grow.
  expect(widths.listWidth).toBe(350)

  await dragList()
  window.dispatchEvent(new Event('blur'))
  await expect.poll(traces).toEqual(NO_TRACES)

  // The blur has ended the drag in the page, but the simulated button is still down and has to
  // come up before the next press.
  await mouse('release', x, y)
  await dragList()
  // A finger on the other handle takes over the drag. The mouse then moves 50 pixels without
  // effect: the list stays at 330 after three drags of 10, and the assistant at 320.
  await finger(await middleOf(handle(AGENT_ALONE)))
  await mouse('move', x - 50, y)
  expect(widths).toMatchObject({ listWidth: 330, aiWidth: 320 })
  expect(handle(AGENT_ALONE).classList).toContain('is-dragged')
  await finger()
  await expect.poll(traces).toEqual(NO_TRACES)
  await mouse('release', x, y)

  const [dragX, dragY] = await middleOf(handle(AGENT_ALONE))
  await mouse('press', dragX, dragY)
  // Closing the assistant removes the handle in the middle of its drag, so the cleanup cannot wait
  // for a release on it.
  settings.aiOpen = false
  await mouse('move', dragX + 5, dragY)
  await expect.poll(traces).toEqual(NO_TRACES)
})

test('the edge of the list follows the mouse also in a window that is too narrow for the stored widths', async () => {
  await page.viewport(1060, 800)
  showExampleWorkspace({ sidebarCollapsed: true })
  const before = boxOf('Messages').width
  const [x, y] = await middleOf(handle(0))
  await mouse('press', x, y)
  // Both travels count from the point of the press, so the second move has to widen the list again
  // by 20 instead of taking off another 20.
  for (const travel of [-40, -20]) {
    await mouse('move', x + travel, y)
    await expect.poll(() => boxOf('Messages').width).toBeCloseTo(before + travel, 0)
  }
  await mouse('release', x - 20, y)
})

test('at every window width no column is too narrow, and all stay inside a window that has room for them', async () => {
  const { widths, settings } = showExampleWorkspace()
  const among = (least: number, most: number) => Math.round(least + Math.random() * (most - least))
  for (let round = 0; round < 25; round++) {
    // The first round is fixed at 760, just above the 756 that three squeezed columns need: 216,
    // 240 and 252, 8 for each, and 24.
    const windowWidth = round === 0 ? 760 : among(720, 2560)
    const stored = { sidebarWidth: among(0, 900), listWidth: among(0, 900), aiWidth: among(0, 900) }
    Object.assign(widths, stored)
    settings.sidebarCollapsed = windowWidth < 1200
    await page.viewport(windowWidth, 800)
    // Two frames give the new widths and the new window size time to reach the layout before it is
    // measured.
    await new Promise(requestAnimationFrame)
    await new Promise(requestAnimationFrame)

    const listColumns = (leastWidths: Readonly<Record<string, number>>) =>
      Object.entries(leastWidths).filter(([name]) => !(settings.sidebarCollapsed && name === 'Folders'))
    const hasRoomFor = (leastWidths: Readonly<Record<string, number>>) =>
      listColumns(leastWidths).reduce((sum, [, least]) => sum + least + 8, 24) <= windowWidth
    for (const [name, least] of listColumns(hasRoomFor(LEAST_WIDTHS) ? LEAST_WIDTHS : SQUEEZED_WIDTHS)) {
      const { width, right } = boxOf(name)
      // The widths are random, so a failure has to name them to be repeatable.
      const situation = JSON.stringify({ name, windowWidth, stored })
      // Half a pixel is allowed for fractions in the layout.
      expect(width, situation).toBeGreaterThanOrEqual(least - 0.5)
      if (hasRoomFor(SQUEEZED_WIDTHS)) expect(right, situation).toBeLessThanOrEqual(windowWidth + 0.5)
    }
  }
})

test('the assistant is visible when it opens, also in a window that is too narrow for it', async () => {
  await page.viewport(600, 800)
  const { settings } = showExampleWorkspace({ sidebarCollapsed: true })
  const assistant = page.getByLabelText('Assistant')
  settings.aiOpen = false
  await expect.element(assistant).not.toBeInTheDocument()
  // At 600 pixels the columns do not fit side by side, so opening has to bring the whole assistant
  // into view.
  settings.aiOpen = true
  await expect.element(assistant).toBeInViewport({ ratio: 1 })
})
