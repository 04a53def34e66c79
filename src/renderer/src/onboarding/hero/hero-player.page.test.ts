/*
 * Tests the animation of the onboarding screen in a real browser: its timing, its still pictures
 * and its size. holdFrames takes over the animation frames, so time passes only when a test calls
 * `draw`, and setVisibility plays a hidden window. The frames have to be held before the component
 * is shown, because playback requests its first one during setup. Which scene is on is read from
 * the selected tab.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { h, ref } from 'vue'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { preferMotion } from '#tests/support/page/prefer-motion.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import ConnectMailboxHero from './hero-player.vue'

/** Lets the test draw the frames of the display. */
const holdFrames = () => {
  const waiting = new Map<number, FrameRequestCallback>()
  let [lastId, now] = [0, 1000]
  const request = vi.spyOn(globalThis, 'requestAnimationFrame').mockImplementation(callback => {
    waiting.set(++lastId, callback)
    return lastId
  })
  const cancel = vi.spyOn(globalThis, 'cancelAnimationFrame').mockImplementation(id => {
    waiting.delete(id)
  })
  onTestFinished(() => {
    request.mockRestore()
    cancel.mockRestore()
  })
  return {
    waiting,
    draw(count: number, gapMs: number): void {
      for (let frame = 0; frame < count; frame++) {
        now += gapMs
        // The callbacks are copied and the map is emptied before any of them runs. A callback
        // requests the next frame while it runs: clearing afterwards would lose that request, and
        // looping over the live map would run it within the same frame, without end.
        const callbacks = [...waiting.values()]
        waiting.clear()
        for (const callback of callbacks) callback(now)
      }
    },
  }
}

const setVisibility = (state: DocumentVisibilityState): void => {
  // An own property hides the getter of the prototype. It is configurable so that a second call
  // can redefine it and the test can delete it, which uncovers the real getter again. The event is
  // needed because the component hears of the change only through it.
  Object.defineProperty(document, 'visibilityState', { value: state, configurable: true })
  document.dispatchEvent(new Event('visibilitychange'))
}

const scene = (name: string) => page.getByRole('tab', { name })
const [CONNECT, CALENDAR, SORT] = [
  'Brings mail and calendars together',
  'Turns a date into an event',
  'Sorts the inbox',
]
/**
 * Reads the page at once, without retrying, and throws unless exactly one tab is selected.
 */
const sceneOnStage = () => page.getByRole('tab', { selected: true }).element().getAttribute('aria-label')

test('the animation skips nothing after a stall, and pauses while the window is hidden', async () => {
  await preferMotion('no-preference')
  const frames = holdFrames()
  onTestFinished(() => void Reflect.deleteProperty(document, 'visibilityState'))
  showComponent(ConnectMailboxHero)
  // The first frame only tells the time. 4.25 s are left of the first scene, and a stall counts as a tenth.
  frames.draw(1 + 42, 2000)
  await expect.element(scene(CONNECT)).toHaveAttribute('aria-selected', 'true')

  setVisibility('hidden')
  await expect.poll(() => frames.waiting.size).toBe(0)
  setVisibility('visible')
  await expect.poll(() => frames.waiting.size).toBe(1)
  // After the pause the first frame again only tells the time, so this minute adds nothing. The
  // next one counts as 0.1 s: 42 steps made 4.2 s, and 4.3 s is past the 4.25 s of the scene.
  frames.draw(1, 60_000)
  expect(sceneOnStage()).toBe(CONNECT)
  frames.draw(1, 60_000)
  await expect.element(scene(CALENDAR)).toHaveAttribute('aria-selected', 'true')
})

test('with reduced motion each scene is a still picture, and no animation frame is requested', async () => {
  const events = recordCalls<[name: string, properties: object]>()
  openPageBridge({ tracking: { event: events.answer } })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  await preferMotion('reduce')
  const frames = holdFrames()
  showComponent(ConnectMailboxHero)
  await scene(SORT).click()
  await expect.element(page.getByText('Digest')).toBeVisible()
  // This is the spy from holdFrames, which is what makes the check possible.
  expect(requestAnimationFrame).not.toHaveBeenCalled()
  expect(events.calls).toEqual([
    ['onboarding_hero_scene_selected', { domain: 'onboarding', event_version: 1, scene: 'sort' }],
  ])

  // Playback goes on from the still picture that was chosen, not from the first scene.
  await preferMotion('no-preference')
  await expect.poll(() => frames.waiting.size).toBe(1)
  expect(sceneOnStage()).toBe(SORT)
  // One frame for the time and four of 0.1 s: 0.4 s is enough to get from the still picture past
  // the end of the last scene, and round to the first.
  frames.draw(1 + 4, 100)
  await expect.element(scene(CONNECT)).toHaveAttribute('aria-selected', 'true')
})

test('the picture fits into the available space', async () => {
  const size = ref([900, 400])
  showComponent({
    setup: () => () =>
      h(ConnectMailboxHero, { style: { inlineSize: `${size.value[0]}px`, blockSize: `${size.value[1]}px` } }),
  })
  const stage = () => document.querySelector('.stage')?.getBoundingClientRect()
  // There is room for more, but the stage is not enlarged beyond 600 by 280.
  await expect.poll(() => [stage()?.width, stage()?.height]).toEqual([600, 280])
  size.value = [300, 200]
  // The width is the limit here, as a height of 200 alone would allow about 428. The stage stays
  // some 34 px narrower than its box.
  await expect.poll(() => Math.round(stage()?.width ?? 0)).toBe(266)
  // Narrower than that margin. The size has to stop at 0, since a negative scale would show a
  // small mirrored picture.
  size.value = [30, 200]
  await expect.poll(() => stage()?.width).toBe(0)
})
