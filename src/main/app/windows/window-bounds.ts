// Where the main window stood, and where it opens again.

import { getLogger } from '#main/foundation/logger.ts'
import type { Displays } from '#platform/system/displays.ts'
import type { PlatformWindow, WindowOptions } from '#platform/window-types.ts'
import type { WindowBounds } from '#shared/types/user-config.ts'
import { DEFAULT_HEIGHT, DEFAULT_WIDTH, MIN_HEIGHT, MIN_WIDTH } from './window-policies.ts'

const SAVE_DELAY_MS = 300
/** No arrangement of screens is larger, and the system refuses what is much larger. */
const LARGEST_SIZE = 32_767

type Place = Pick<WindowOptions, 'size' | 'place' | 'maximized'>

export const loadWindowOptions = async (
  saved: WindowBounds | null,
  displays: Pick<Displays, 'isOnScreen'>,
): Promise<Place> => {
  if (!saved || Math.max(saved.width, saved.height) > LARGEST_SIZE) {
    return { size: { width: DEFAULT_WIDTH, height: DEFAULT_HEIGHT } }
  }
  const size = {
    width: Math.max(Math.round(saved.width), MIN_WIDTH),
    height: Math.max(Math.round(saved.height), MIN_HEIGHT),
  }
  const options = { size, maximized: saved.maximized === true }
  const { x, y } = saved
  if (x === undefined && y === undefined) return options
  if (x !== undefined && y !== undefined) {
    const place = { x: Math.round(x), y: Math.round(y) }
    if (await displays.isOnScreen({ ...place, ...size })) return { ...options, place }
  }
  getLogger('main').info('[WindowState] Saved position off-screen, letting OS choose')
  return options
}

/** Stores the place a moment after the last change, and at once when the window is about to close. */
export const attachWindowStateTracker = (
  window: PlatformWindow,
  save: (bounds: WindowBounds) => void,
): void => {
  let timer: NodeJS.Timeout | undefined
  const saveNow = () => {
    clearTimeout(timer)
    timer = undefined
    save({ ...window.getNormalBounds(), maximized: window.isMaximized() })
  }
  const saveSoon = () => {
    clearTimeout(timer)
    timer = setTimeout(saveNow, SAVE_DELAY_MS)
  }
  window.on('boundsChanged', saveSoon)
  window.on('maximizeChanged', saveSoon)
  window.on('closeRequested', saveNow)
  window.on('closed', () => {
    if (timer) saveNow()
  })
}
