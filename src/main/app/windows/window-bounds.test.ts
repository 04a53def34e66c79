/*
 * Checks how stored bounds become window options, how an open window follows a change of screens,
 * and when bounds are stored again. The loading tests pass in plain objects as displays, while the
 * others drive a test window through its events. Time is faked, because fitting and storing may
 * wait for timers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { WindowBounds } from '#shared/types/user-config.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import {
  attachWindowStateTracker,
  keepWithinScreens,
  loadDetailWindowOptions,
  loadWindowOptions,
} from './window-bounds.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

test('the window opens in its last position, as far as that is still possible', async () => {
  const displays = {
    readWorkAreas: async () => [{ x: 0, y: 0, width: 1920, height: 1040 }],
    isOnScreen: async ({ x }: { x: number }) => x < 2000,
  }
  const size = { width: 1280, height: 800 }
  const least = { width: 1200, height: 800 }
  // A position is used only if both coordinates are there and on a screen, so x 5000 or a missing
  // y drops it but keeps the size. Sizes are rounded and raised to the minimum, while a width of
  // 1e12 makes the whole entry count as nothing saved, without even a maximized value.
  const cases: [saved: WindowBounds | null, options: unknown][] = [
    [null, { size }],
    [
      { ...size, x: 7, y: 9, maximized: true },
      { size, place: { x: 7, y: 9 }, maximized: true },
    ],
    [
      { width: 1300.4, height: 5 },
      { size: { width: 1300, height: 800 }, maximized: false },
    ],
    [
      { width: 1, height: 1, x: 5000, y: 9 },
      { size: least, maximized: false },
    ],
    [
      { ...size, x: 7 },
      { size, maximized: false },
    ],
    [{ width: 1e12, height: 800, x: 7, y: 9 }, { size }],
  ]
  for (const [saved, options] of cases) {
    // The strict comparison also fails on a key that is present but undefined, so a dropped place
    // must be left out altogether.
    expect(await loadWindowOptions(saved, displays)).toStrictEqual({ ...Object(options), minimumSize: least })
  }
})

test('the window fits on a small or magnified screen, and its smallest size fits the smallest of several screens', async () => {
  const open = (
    saved: WindowBounds | null,
    ...areas: readonly (readonly [width: number, height: number])[]
  ) =>
    loadWindowOptions(saved, {
      readWorkAreas: async () => areas.map(([width, height]) => ({ x: 0, y: 0, width, height })),
      isOnScreen: async () => true,
    })
  // A side longer than the work area becomes nine tenths of it, and one that fits is kept: 800 on
  // 700 gives 630, but 1200 stays on 1366.
  const small = { width: 1200, height: 630 }
  expect(await open(null, [1366, 700])).toEqual({ size: { width: 1280, height: 630 }, minimumSize: small })
  // The first area has room for the full height of 800, but the minimum must also suit the second
  // one, hence 630.
  expect(await open(null, [1920, 1040], [1366, 700])).toEqual({
    size: { width: 1280, height: 800 },
    minimumSize: small,
  })
  expect(await open({ width: 900, height: 500 }, [960, 500])).toMatchObject({
    size: { width: 900, height: 500 },
    minimumSize: { width: 864, height: 450 },
  })
  // The window was last on a larger screen, or could not be made smaller.
  const saved = { width: 1280, height: 800, x: 40, y: 20 }
  // Only the reduced side is centred again: (700 - 630) / 2 gives y 35, while x stays at 40.
  expect(await open(saved, [1366, 700])).toMatchObject({
    size: { width: 1280, height: 630 },
    place: { x: 40, y: 35 },
  })
})

test('an open window is reduced to a smaller screen until the larger one is back, even if it is no longer maximised', async () => {
  const { window, told, emit } = createTestWindow()
  // Read again at each call of readWorkAreas, so a new value acts as a change of screen once the
  // event is emitted.
  let height = 1040
  keepWithinScreens(window, { readWorkAreas: async () => [{ x: 0, y: 0, width: 1366, height }] })
  const before = window.getBounds()
  const fitAgain = async () => {
    emit('screenChanged')
    await vi.runAllTimersAsync()
    return window.getNormalBounds()
  }
  expect(await fitAgain()).toEqual(before)
  height = 700
  expect(await fitAgain()).toEqual({ ...before, y: 35, height: 630 })
  expect(told).toEqual(['at least 1200 x 800', 'at least 1200 x 630'])

  await window.maximize()
  height = 600
  // While the window is maximised, its normal bounds stay as they were. The fitting to 600 happens
  // after the restore and gives 540.
  expect(await fitAgain()).toMatchObject({ height: 630 })
  await window.restore()
  await vi.runAllTimersAsync()
  expect(window.getNormalBounds()).toMatchObject({ height: 540 })

  // The larger screen was only asleep.
  height = 1040
  expect(await fitAgain()).toEqual(before)
  height = 700
  await fitAgain()
  // Bounds set while the screen is small replace the remembered ones, so the larger screen must
  // not bring the old height back.
  const chosen = { ...before, height: 610 }
  await window.setBounds(chosen)
  height = 1040
  expect(await fitAgain()).toEqual(chosen)
})

test('a reader window opens beside the others: the first in the middle, and later ones at the last position', async () => {
  const displays = {
    // The area does not begin at zero, so a wrong centre shows: x is 10 + (1000 - 760) / 2 = 130,
    // and y is 20 + (700 - 630) / 2 = 55.
    readWorkAreas: async () => [{ x: 10, y: 20, width: 1000, height: 700 }],
    isOnScreen: async ({ x }: { x: number }) => x < 900,
  }
  const size = { width: 900, height: 500 }
  // The offset is added to both coordinates before the check against the screen: 880 + 24 = 904 is
  // beyond 900, so the place is dropped but the maximised state is kept.
  const cases: [saved: WindowBounds | null, offset: number, options: unknown][] = [
    [null, 0, { size: { width: 760, height: 630 }, place: { x: 130, y: 55 } }],
    [null, 24, { size: { width: 760, height: 630 }, place: { x: 154, y: 79 } }],
    [null, 2400, { size: { width: 760, height: 630 } }],
    [{ ...size, x: 100, y: 100 }, 48, { size, place: { x: 148, y: 148 }, maximized: false }],
    [{ ...size, x: 880, y: 100, maximized: true }, 24, { size, maximized: true }],
    [{ width: 1, height: 1 }, 24, { size: { width: 520, height: 400 }, maximized: false }],
    [
      { width: 3000, height: 900, x: 100, y: 100 },
      0,
      { size: { width: 900, height: 630 }, place: { x: 60, y: 55 }, maximized: false },
    ],
  ]
  for (const [saved, offset, options] of cases) {
    expect(await loadDetailWindowOptions(saved, displays, offset)).toStrictEqual(options)
  }
})

test('a position is stored when the window has stopped moving, and before it closes', async () => {
  const { window, emit } = createTestWindow()
  const saved: WindowBounds[] = []
  attachWindowStateTracker(window, bounds => saved.push(bounds))
  await window.setBounds({ x: 1 })
  vi.advanceTimersByTime(299)
  await window.setBounds({ x: 2 })
  // The second move starts the wait of 300 ms anew, so nothing is stored although 598 ms have
  // passed since the first.
  vi.advanceTimersByTime(299)
  expect(saved).toEqual([])
  vi.advanceTimersByTime(1)
  const rest = { x: 2, y: 50, width: 1280, height: 800 }
  expect(saved.splice(0)).toEqual([{ ...rest, maximized: false }])

  await window.maximize()
  emit('closeRequested')
  // A request to close stores at once, without the wait, and pairs the maximised state with the
  // normal bounds, to which the window can later return.
  expect(saved.splice(0)).toEqual([{ ...rest, maximized: true }])
  await window.restore()
  await window.close()
  vi.runAllTimers()
  // Exactly one entry: closing stores the bounds, and timers that run afterwards must not store
  // them again.
  expect(saved).toEqual([{ ...rest, maximized: false }])
})
