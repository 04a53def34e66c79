// Stores and restores the positions and sizes of windows.

import { isDeepStrictEqual } from 'node:util'
import { getLogger } from '#main/foundation/logger.ts'
import type { Displays } from '#platform/system/displays.ts'
import type { PlatformWindow, Rectangle, WindowOptions } from '#platform/window-types.ts'
import type { WindowBounds } from '#shared/types/user-config.ts'
import {
  DEFAULT_HEIGHT,
  DEFAULT_WIDTH,
  DETAIL_DEFAULT_HEIGHT,
  DETAIL_DEFAULT_WIDTH,
  DETAIL_MIN_HEIGHT,
  DETAIL_MIN_WIDTH,
  MIN_HEIGHT,
  MIN_WIDTH,
} from './window-policies.ts'

const SAVE_DELAY_MS = 300
/** Greater than any arrangement of screens. The system refuses much larger windows. */
const LARGEST_SIZE = 32_767

/** The part of a small screen that a window may fill, because the system may draw a frame around it. */
const USABLE_PART = 0.9

type Place = Pick<WindowOptions, 'size' | 'place' | 'maximized'>
type Size = Place['size']
type Screens = Pick<Displays, 'isOnScreen' | 'readWorkAreas'>

export const loadWindowOptions = async (
  saved: WindowBounds | null,
  displays: Screens,
): Promise<Place & Readonly<{ minimumSize: Size }>> => {
  const areas = await displays.readWorkAreas()
  const minimumSize = fitMinimumSize(areas)
  if (!isUsable(saved)) {
    const size = fitInto(areas.slice(0, 1), { width: DEFAULT_WIDTH, height: DEFAULT_HEIGHT })
    return { size, minimumSize }
  }
  const options = cutToScreens(areas, restoreBounds(saved, minimumSize))
  return { ...(await keepOnScreen(options, displays, 'Saved position')), minimumSize }
}

/**
 * Returns the smallest size of a window. On a small or magnified screen it is reduced, because the buttons below a
 * message would otherwise be out of reach.
 */
const fitMinimumSize = (areas: readonly Size[]): Size =>
  fitInto(areas, { width: MIN_WIDTH, height: MIN_HEIGHT })

/** Keeps a window within the screens, also when a larger one is disconnected or gets a smaller resolution. */
export const keepWithinScreens = (
  window: PlatformWindow,
  displays: Pick<Displays, 'readWorkAreas'>,
): void => {
  /**
   * Set while the window is smaller than the user has made it. The old size is restored later, because a screen that
   * only sleeps can count as disconnected.
   */
  let cut: Readonly<{ from: Rectangle; to: Size }> | undefined
  const fitWindow = async (): Promise<void> => {
    const areas = await displays.readWorkAreas()
    await window.setMinimumSize(fitMinimumSize(areas))
    const bounds = window.getBounds()
    const fillsScreen = !isDeepStrictEqual(bounds, window.getNormalBounds())
    if (fillsScreen || window.isMinimized()) return
    const wanted = cut && isAboutAsLarge(bounds, cut.to) ? cut.from : bounds
    const { size, place } = cutToScreens(areas, { size: wanted, place: wanted })
    cut = isAboutAsLarge(size, wanted) ? undefined : { from: wanted, to: size }
    if (!isAboutAsLarge(size, bounds)) await window.setBounds({ ...place, ...size })
  }
  const fitSoon = () =>
    void fitWindow().catch((error: unknown) =>
      getLogger('main').warn('[WindowState] Not fitted into the screen', error),
    )
  window.on('screenChanged', fitSoon)
  // Only after these changes does the window's own size count again.
  window.on('maximizeChanged', fitSoon)
  window.on('minimizeChanged', fitSoon)
}

/** Whether two sizes are nearly equal, because sizes are rounded on a magnified screen. */
const isAboutAsLarge = (one: Size, other: Size): boolean =>
  Math.max(Math.abs(one.width - other.width), Math.abs(one.height - other.height)) <= 2

/** Reduces a window that was on a larger screen. It may extend over several screens. */
const cutToScreens = (areas: readonly Rectangle[], options: Place): Place => {
  const { size, place } = options
  const left = Math.min(...areas.map(({ x }) => x))
  const top = Math.min(...areas.map(({ y }) => y))
  const width = Math.max(...areas.map(area => area.x + area.width)) - left
  const height = Math.max(...areas.map(area => area.y + area.height)) - top
  if (areas.length === 0 || (size.width <= width && size.height <= height)) return options
  const fitting = fitInto([{ width, height }], size)
  const center = {
    x: left + Math.round((width - fitting.width) / 2),
    y: top + Math.round((height - fitting.height) / 2),
  }
  return {
    ...options,
    size: fitting,
    ...(place && {
      place: { x: size.width > width ? center.x : place.x, y: size.height > height ? center.y : place.y },
    }),
  }
}

const fitInto = (areas: readonly Size[], { width, height }: Size): Size => {
  const limit = (wanted: number, room: number) => (room < wanted ? Math.round(room * USABLE_PART) : wanted)
  return {
    width: Math.min(width, ...areas.map(area => limit(width, area.width))),
    height: Math.min(height, ...areas.map(area => limit(height, area.height))),
  }
}

/** Returns the position of a reader window. The offset keeps it from covering other ones. */
export const loadDetailWindowOptions = async (
  saved: WindowBounds | null,
  displays: Screens,
  cascadeOffset = 0,
): Promise<Place> => {
  if (!isUsable(saved)) return placeFirstReader(displays, cascadeOffset)
  const restored = restoreBounds(saved, { width: DETAIL_MIN_WIDTH, height: DETAIL_MIN_HEIGHT })
  const options = cutToScreens(await displays.readWorkAreas(), restored)
  const place = options.place && { x: options.place.x + cascadeOffset, y: options.place.y + cascadeOffset }
  return keepOnScreen({ ...options, ...(place && { place }) }, displays, 'Saved detail-window position')
}

const placeFirstReader = async (displays: Screens, cascadeOffset: number): Promise<Place> => {
  const [area] = await displays.readWorkAreas()
  if (!area) return { size: { width: DETAIL_DEFAULT_WIDTH, height: DETAIL_DEFAULT_HEIGHT } }
  const size = {
    width: Math.max(DETAIL_MIN_WIDTH, Math.min(DETAIL_DEFAULT_WIDTH, Math.round(area.width * 0.92))),
    height: Math.max(DETAIL_MIN_HEIGHT, Math.min(DETAIL_DEFAULT_HEIGHT, Math.round(area.height * 0.9))),
  }
  const place = {
    x: area.x + Math.round((area.width - size.width) / 2) + cascadeOffset,
    y: area.y + Math.round((area.height - size.height) / 2) + cascadeOffset,
  }
  return (await displays.isOnScreen({ ...place, ...size })) ? { size, place } : { size }
}

const isUsable = (saved: WindowBounds | null): saved is WindowBounds =>
  saved !== null && Math.max(saved.width, saved.height) <= LARGEST_SIZE

const restoreBounds = ({ x, y, width, height, maximized }: WindowBounds, least: Size): Place => ({
  size: {
    width: Math.max(Math.round(width), least.width),
    height: Math.max(Math.round(height), least.height),
  },
  maximized: maximized === true,
  ...(x !== undefined && y !== undefined && { place: { x: Math.round(x), y: Math.round(y) } }),
})

const keepOnScreen = async (
  options: Place,
  displays: Pick<Displays, 'isOnScreen'>,
  subject: string,
): Promise<Place> => {
  const { place, ...withoutPlace } = options
  if (!place || (await displays.isOnScreen({ ...place, ...options.size }))) return options
  getLogger('main').info(`[WindowState] ${subject} off-screen, letting OS choose`)
  return withoutPlace
}

/** Stores the position shortly after the last change, and when the window closes. */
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
  window.on('closed', saveNow)
}
