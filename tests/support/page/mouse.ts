import { cdp } from 'vitest/browser'

const TYPES = { press: 'mousePressed', move: 'mouseMoved', release: 'mouseReleased' } as const

/** The page under test is a frame of the page that runs the tests. */
const inWholePage = (x: number, y: number) => {
  const frame = window.frameElement?.getBoundingClientRect()
  const scale = frame ? frame.width / innerWidth : 1
  return { x: (frame?.left ?? 0) + x * scale, y: (frame?.top ?? 0) + y * scale }
}

/**
 * The mouse itself, for what a click cannot tell. `isHeld` says whether the left button is down after the event, `atMs`
 * which `timeStamp` it has. Without it, the time that the test takes between two clicks counts. The browser makes a double
 * click of the second one in `clickCount`.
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

/** A finger beside the mouse. Without a place it is lifted. */
export const finger = async (...places: readonly (readonly [x: number, y: number])[]): Promise<void> => {
  const touchPoints = places.map(([x, y]) => inWholePage(x, y))
  await cdp().send('Input.dispatchTouchEvent', {
    type: touchPoints.length > 0 ? 'touchStart' : 'touchEnd',
    touchPoints,
  })
}
