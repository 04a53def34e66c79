import { cdp } from 'vitest/browser'

const TYPES = { press: 'mousePressed', move: 'mouseMoved', release: 'mouseReleased' } as const

/** Converts a position for the browser, because the page under test is a frame of the page that runs the tests. */
const inWholePage = (x: number, y: number) => {
  const frame = window.frameElement?.getBoundingClientRect()
  const scale = frame ? frame.width / innerWidth : 1
  return { x: (frame?.left ?? 0) + x * scale, y: (frame?.top ?? 0) + y * scale }
}

/**
 * Sends events of a real mouse, for tests that need more than a click. `isHeld` says whether the left button is down
 * after the event, and `atMs` sets its `timeStamp`. Without `atMs`, the time between two clicks is the time that the
 * test takes. A `clickCount` of 2 makes a double click.
 */
export const mouse = async (
  action: keyof typeof TYPES,
  x: number,
  y: number,
  {
    button = 'left',
    isHeld = action !== 'release',
    atMs,
    clickCount = 1,
  }: { button?: 'left' | 'right'; isHeld?: boolean; atMs?: number; clickCount?: number } = {},
): Promise<void> => {
  const buttons = button === 'right' ? 2 : Number(isHeld)
  const pressed = action === 'move' && !isHeld ? 'none' : button
  await cdp().send('Input.dispatchMouseEvent', {
    type: TYPES[action],
    ...inWholePage(x, y),
    button: pressed,
    buttons: action === 'release' ? 0 : buttons,
    clickCount: action === 'move' ? 0 : clickCount,
    ...(atMs !== undefined && { timestamp: (performance.timeOrigin + atMs) / 1000 }),
  })
}

/** Touches the page with a finger. Without a position the finger is lifted. */
export const finger = async (...places: readonly (readonly [x: number, y: number])[]): Promise<void> => {
  const touchPoints = places.map(([x, y]) => inWholePage(x, y))
  await cdp().send('Input.dispatchTouchEvent', {
    type: touchPoints.length > 0 ? 'touchStart' : 'touchEnd',
    touchPoints,
  })
}
