/*
 * Measures where a popover really lands in a small browser window. Each test opens it from a
 * button at a fixed position and then changes a reactive record that holds the button's place and
 * the content's size, which makes the scene render again. Positions are polled, since the popover
 * follows such changes with a delay. The numbers rest on a gap of 6 pixels to the anchor and a
 * margin of 8 to the window's edge. Closing and focus are checked at the end.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, reactive, shallowRef } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import { speak } from '#tests/support/page/speak.ts'
import type { PopoverSide } from '../composables/popup-placement.ts'
import AnchoredPopover from './anchored-popover.vue'

const WINDOW = { width: 360, height: 280 }
const ANCHOR = { width: 40, height: 20 }
/**
 * With the anchor at 160, 130, in the middle of the window, this fits on all sides: 130 - 6 - 8 =
 * 116 pixels are free above and below, and 160 - 6 - 8 = 146 at the left and right.
 */
const CONTENT = { width: 120, height: 90 }

const toPixels = (lengths: Record<string, number>) =>
  Object.fromEntries(Object.entries(lengths).map(([name, length]) => [name, `${length}px`]))

const trigger = page.getByRole('button', { name: 'Open' })
const popover = page.getByRole('dialog')
const measure = () => popover.element().getBoundingClientRect()

/** Opens a popover. Changes to the returned record move the anchor and resize the content. */
const openPopover = async (side: PopoverSide, left: number, top: number) => {
  await page.viewport(WINDOW.width, WINDOW.height)
  // The sizes are copied, so a test that resizes its content does not change the constants for the
  // next one.
  const scene = reactive({ anchor: { left, top, ...ANCHOR }, content: { ...CONTENT } })
  // Shallow, so that Vue does not wrap the element in a proxy. While it is undefined, no popover
  // is rendered.
  const anchor = shallowRef<Element>()
  const open = () => {
    anchor.value = trigger.element()
  }
  const close = () => {
    anchor.value = undefined
  }
  showComponent(() => [
    h('button', { style: { position: 'fixed', ...toPixels(scene.anchor) }, onClick: open }, 'Open'),
    anchor.value &&
      h(AnchoredPopover, { anchor: anchor.value, side, role: 'dialog', onClose: close }, () =>
        h('button', { style: { display: 'block', ...toPixels(scene.content) } }, 'Inside'),
      ),
  ])
  await trigger.click()
  return scene
}

const describePlace = () => {
  const box = measure()
  const anchor = trigger.element().getBoundingClientRect()
  // The distance along an axis is negative where the two boxes overlap. For a popover below an
  // anchor at 160, 130 it is -40 across and 156 - 150 = 6 down: the larger is the gap, and the
  // negative one shows that they face each other.
  const gapX = Math.max(box.left - anchor.right, anchor.left - box.right)
  const gapY = Math.max(box.top - anchor.bottom, anchor.top - box.bottom)
  return {
    width: box.width,
    height: box.height,
    isInWindow: Math.min(box.left, box.top, innerWidth - box.right, innerHeight - box.bottom) >= 8,
    gap: Math.max(gapX, gapY),
    facesAnchor: Math.min(gapX, gapY) < 0,
  }
}

const SIDES = ['top', 'bottom', 'start', 'end'] as const

test.each((['en-US', 'ar-EG'] as const).flatMap(locale => SIDES.map(side => [side, locale] as const)))(
  'at each edge and corner of a small window it stays whole and beside its anchor: %s, %s',
  async (side, locale) => {
    await speak(locale)
    const scene = await openPopover(side, 160, 130)
    // The outer positions leave 2 pixels to the window's edge: 318 + 40 = 358 of 360, and 258 + 20
    // = 278 of 280.
    for (const left of [2, 160, 318]) {
      for (const top of [2, 130, 258]) {
        Object.assign(scene.anchor, { left, top })
        // Waits until the button has moved. Before that, the popover still fits the old place and
        // the next check would pass too early.
        await expect.poll(() => trigger.element().getBoundingClientRect()).toMatchObject({ left, top })
        await expect
          .poll(describePlace, { message: `anchor at ${left}, ${top}` })
          .toEqual({ ...CONTENT, isInWindow: true, gap: 6, facesAnchor: true })
      }
    }
  },
)

test.each([
  ['bottom', 'en-US', { left: 160, top: 156 }],
  ['bottom', 'ar-EG', { right: 200, top: 156 }],
  ['end', 'en-US', { left: 206, top: 130 }],
  ['end', 'ar-EG', { right: 154, top: 130 }],
] as const)(
  'with enough room on all sides it follows the reading direction: %s, %s',
  async (side, locale, place) => {
    await speak(locale)
    await openPopover(side, 160, 130)
    // "End" is the right side in English, 200 + 6 = 206, and the left one in Arabic, 160 - 6 =
    // 154. Below the anchor, the edges at which reading starts are aligned.
    await expect.poll(measure).toMatchObject(place)
  },
)

test('content that becomes too large for its side moves to the larger one, and scrolls there', async () => {
  const scene = await openPopover('bottom', 160, 150)
  await expect.poll(measure).toMatchObject({ top: 176 })
  scene.content.height = 500
  // Below, 280 - 8 - 176 = 96 pixels are free, above 150 - 6 - 8 = 136. Neither holds 500, so the
  // larger side is filled from 8 to 144.
  await expect.poll(measure).toMatchObject({ top: 8, bottom: 144 })
  popover.element().scrollTop = 200
  scene.anchor.top = 170
  await expect.poll(measure).toMatchObject({ top: 8, bottom: 164 })
  // Placing it again must not reset how far the user has scrolled.
  expect(popover.element().scrollTop).toBe(200)
})

test('without room on the left or right it opens below, and it stays open when its anchor leaves the window', async () => {
  const scene = await openPopover('end', 160, 100)
  scene.content.width = 300
  // At most 146 pixels are free beside the anchor, too few for 300, so it opens below at 100 + 20
  // + 6 = 126.
  await expect.poll(measure).toMatchObject({ top: 126, width: 300 })
  scene.anchor.top = -200
  await expect.poll(measure).toMatchObject({ top: 8, width: 300 })
})

test('a double click on a button that makes it smaller leaves it open', async () => {
  const scene = await openPopover('bottom', 160, 130)
  const inside = page.getByRole('button', { name: 'Inside' })
  inside.element().addEventListener('click', () => {
    // After the first click the content is 10 pixels high, so the second one, at the old middle of
    // 45, falls outside the popover. It must not count as a click beside it.
    scene.content.height = 10
  })
  await inside.dblClick()
  await expect.poll(() => measure().height).toBe(10)
})

test.each([
  ['Escape', () => userEvent.keyboard('{Escape}')],
  ['a click beside it', () => userEvent.click(document.body, { position: { x: 5, y: 5 }, force: true })],
])('it takes the focus and keeps it at Tab, and %s gives it back', async (_, dismiss) => {
  await openPopover('bottom', 160, 130)
  await expect.element(page.getByRole('button', { name: 'Inside' })).toHaveFocus()
  await userEvent.tab()
  await expect.element(page.getByRole('button', { name: 'Inside' })).toHaveFocus()
  await dismiss()
  await expect.element(popover).not.toBeInTheDocument()
  await expect.element(trigger).toHaveFocus()
})
