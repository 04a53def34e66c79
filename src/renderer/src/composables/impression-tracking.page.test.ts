/*
 * Scrolls tracked elements through a fixed box in a real browser, and checks which keys are
 * reported and when. Viewed keys are kept for the whole module, so a key that one test has used
 * stays silent in the next; each test therefore brings keys of its own.
 */
import { expect, onTestFinished, test } from 'vitest'
import { h, ref } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useImpressionTracking } from './impression-tracking.ts'

/** The height against which views are measured: that of the whole browser page, in which the test's page is a frame. */
const windowHeight = () => (window.top ?? window).innerHeight

/** Tracks an element in a box that scrolls, so that it is out of view at first. Returns the keys that were viewed. */
const track = (firstKey: string, height: string) => {
  const viewed: string[] = []
  const key = ref(firstKey)
  showComponent({
    setup() {
      const target = ref<HTMLElement>()
      useImpressionTracking({ target, key, onView: () => viewed.push(key.value) })
      return () =>
        h('div', { class: 'box', style: 'position: fixed; inset: 0; overflow: auto' }, [
          h('div', { style: 'height: 100vh' }),
          h('div', { ref: target, style: { height } }),
          h('div', { style: 'height: 100vh' }),
        ])
    },
  })
  const box = [...document.querySelectorAll('.box')].at(-1)
  return { viewed, key, scrollTo: (top: number) => box?.scrollTo({ top }) }
}

/** Waits until frames are drawn, when observers are called. */
const drawFrames = async () => {
  for (let frame = 0; frame < 3; frame++) await new Promise(resolve => requestAnimationFrame(resolve))
}

const hidePage = () => {
  let state: DocumentVisibilityState = 'hidden'
  // An own property hides the getter of the prototype, and must be configurable so that deleting
  // it brings that getter back.
  Object.defineProperty(document, 'visibilityState', { get: () => state, configurable: true })
  onTestFinished(() => void Reflect.deleteProperty(document, 'visibilityState'))
  return () => {
    state = 'visible'
    document.dispatchEvent(new Event('visibilitychange'))
  }
}

test('an element that is half in view is counted once for each key, whichever component shows it', async () => {
  const { viewed, key, scrollTo } = track('half', '200px')
  // The element starts right below the visible part of the box, so 90 of its 200 pixels give 0.45,
  // under the threshold of 0.5, and 110 give 0.55.
  scrollTo(90)
  await drawFrames()
  expect(viewed).toEqual([])
  scrollTo(110)
  await expect.poll(() => viewed).toEqual(['half'])
  scrollTo(0)
  scrollTo(110)
  // No frame is drawn between the two scrolls above, so the exposure stays at 0.55 and the change
  // of the key alone causes the report.
  key.value = 'another'
  await expect.poll(() => viewed).toEqual(['half', 'another'])

  const again = track('half', '200px')
  again.scrollTo(200)
  await drawFrames()
  again.key.value = 'third'
  await expect.poll(() => again.viewed).toEqual(['third'])
})

test('an element larger than the window is counted once it covers half of the window', async () => {
  // With equal widths, half a window is 0.5 / 20 = 0.025 of this element. That lies between the
  // steps 0 and 0.25, so the observer has to be started again with this ratio as a step of its
  // own.
  const { viewed, scrollTo } = track('large', `${20 * windowHeight()}px`)
  scrollTo(0.2 * window.innerHeight)
  await drawFrames()
  expect(viewed).toEqual([])
  scrollTo(3 * window.innerHeight)
  await expect.poll(() => viewed).toEqual(['large'])
})

test('an element in a hidden window is counted only once the window is visible again', async () => {
  const showPage = hidePage()
  const { viewed, scrollTo } = track('hidden', '200px')
  scrollTo(200)
  await drawFrames()
  expect(viewed).toEqual([])
  showPage()
  await expect.poll(() => viewed).toEqual(['hidden'])
})
