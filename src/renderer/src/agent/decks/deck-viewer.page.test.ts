/*
 * Mounts the deck viewer in a real browser page and drives it with mouse and keys. The tests read
 * the result mostly from the iframes: the path of the one on screen, and how many exist. Frames
 * load in their own time, so most expectations poll.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { QevDeckRef } from '../session/types.ts'
import DeckViewer from './deck-viewer.vue'

const DECK: QevDeckRef = { mode: 'slides', projectId: 'p1', name: 'Plan' }

const pages = (count: number) =>
  Array.from({ length: count }, (_, index) => `Plan.slides/slides/${index + 1}.html`)

/**
 * The returned props are reactive and are spread inside the render function, so assigning to one
 * of them later renders the viewer again. The fixed box limits how many slides can be visible at
 * once.
 */
const show = (deck: Partial<QevDeckRef>) => {
  const props = shallowReactive({ ...DECK, ...deck })
  showComponent(() =>
    h('div', { style: 'inline-size: 520px; block-size: 640px' }, h(DeckViewer, { ...props })),
  )
  return props
}
/**
 * The slide on screen is the first frame without `aria-hidden`. The result is undefined while
 * there is none, so a poll simply tries again.
 */
const shownPath = () => {
  const [frame] = document.querySelectorAll<HTMLIFrameElement>('iframe:not([aria-hidden])')
  return frame && new URL(frame.src).pathname
}
const frames = () => document.querySelectorAll('iframe')

beforeEach(() => openPageBridge({}))

// Each case leaves no address to load: no paths, only paths that are not served, no project, or no
// document name.
test.each<[string, Partial<QevDeckRef>]>([
  ['without slides', {}],
  ['with paths of other files', { slides: ['notes.txt', '../Plan.slides/slides/1.html', ''] }],
  ['without a project', { projectId: '', slides: pages(2) }],
  ['that is a document without a name', { mode: 'doc', name: '' }],
])('a deck %s shows a message instead of a frame', async (_, deck) => {
  show(deck)
  await expect.element(page.getByText('There is nothing to show here yet')).toBeVisible()
  expect(frames()).toHaveLength(0)
})

test('slides can be chosen with buttons, mouse and keys, and only visible ones are loaded', async () => {
  // `notes.txt` is dropped, so 40 slides remain and the numbering has no gap. The unusable width
  // and height fall back to 1920 by 1080.
  const props = show({ slides: [...pages(3), 'notes.txt', ...pages(40).slice(3)], width: -5, height: 0 })
  const slide = (position: string) => page.getByRole('button', { name: position, exact: true })
  const next = page.getByRole('button', { name: 'Next slide' })
  await expect.poll(shownPath).toBe('/p1/Plan.slides/slides/1.html')
  await expect.element(page.getByRole('button', { name: 'Previous slide' })).toBeDisabled()
  await next.click()
  await expect.poll(shownPath).toBe('/p1/Plan.slides/slides/2.html')
  await expect.element(slide('2 / 40')).toHaveAttribute('aria-current', 'page')
  // The button keeps the ratio of the default slide size: 160 * 1080 / 1920 = 90.
  expect(slide('2 / 40').element().getBoundingClientRect()).toMatchObject({ width: 160, height: 90 })

  // Every attempt starts by focusing the same button again, so a retry does not depend on where
  // the last one ended.
  const chooseThird = async () => {
    next.element().focus()
    await userEvent.keyboard('{Tab}{Tab}{Tab} ')
    return shownPath()
  }
  // On a busy machine, a frame can load between two key presses and take the focus.
  await expect.poll(chooseThird).toBe('/p1/Plan.slides/slides/3.html')
  await slide('40 / 40').click()
  await expect.poll(shownPath).toBe('/p1/Plan.slides/slides/40.html')
  await expect.element(next).toBeDisabled()
  await expect.poll(() => frames().length).toBeGreaterThan(1)
  // With 40 slides, fewer than 25 frames shows that slides out of view are not loaded.
  expect(frames().length).toBeLessThan(25)

  // The 40th slide no longer exists, and the viewer is expected to show the first page, not the
  // last one left.
  props.slides = pages(2)
  await expect.poll(shownPath).toBe('/p1/Plan.slides/slides/1.html')
  props.slides = pages(1)
  await expect.poll(() => page.getByRole('button').elements()).toHaveLength(0)
})

test('a document that was opened offline loads once the servers answer', async () => {
  const { push } = openPageBridge({})
  // Load events of frames do not bubble, so the document only hears them in the capture phase. The
  // listener has to be there before the viewer is shown.
  const hasLoaded = new Promise(load =>
    document.addEventListener('load', load, { capture: true, once: true }),
  )
  show({ mode: 'doc' })
  await hasLoaded
  // Kept to compare by identity: the address stays the same, so only a different element proves
  // that the document was loaded again.
  const [missing] = frames()
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => frames()[0]).not.toBe(missing)
  expect(shownPath()).toBe('/p1/Plan.doc/index.html')
})
