import type { Protocol } from 'devtools-protocol'
import type { ProtocolSession } from '../browser/protocol.ts'
import type { Rectangle } from '../window-types.ts'

type State = Protocol.Browser.WindowState

export type WindowBounds = Readonly<{
  state(): State
  /** Whether the window is maximised, or will be again after it was minimised or in full screen. */
  isMaximized(): boolean
  current(): Rectangle
  /** The size and place that the window has, or will have again, when neither maximised nor minimised. */
  normal(): Rectangle
  place(bounds: Partial<Rectangle>): Promise<void>
  setState(state: State): Promise<void>
  toggleFullScreen(): Promise<void>
  /** Shows a minimised window as it was before. */
  bringBack(): Promise<void>
  /** Reads how the user or the system has changed the window. */
  refresh(): Promise<void>
}>

export type BoundsReports = Readonly<{
  boundsChanged(bounds: Rectangle): void
  maximizeChanged(isMaximized: boolean): void
  minimizeChanged(isMinimized: boolean): void
}>

export const openWindowBounds = async (
  browser: ProtocolSession,
  targetId: string,
  reports: BoundsReports,
): Promise<WindowBounds> => {
  const { windowId, bounds } = await browser.send('Browser.getWindowForTarget', { targetId })
  let state = bounds.windowState ?? 'normal'
  let current = rectangleOf(bounds)
  let normal = current
  let isMaximized = state === 'maximized'
  /** Whether the window is changing between two states by way of the normal one, which the watch may notice. */
  let isPassing = false

  const set = (wanted: Protocol.Browser.Bounds) =>
    browser.send('Browser.setWindowBounds', { windowId, bounds: wanted })

  const refresh = async (): Promise<void> => {
    const { bounds } = await browser.send('Browser.getWindowBounds', { windowId })
    if (isPassing) return
    const [stateBefore, before, wasMaximized] = [state, current, isMaximized]
    state = bounds.windowState ?? 'normal'
    current = rectangleOf(bounds)
    if (state === 'normal') normal = current
    if (state !== 'minimized' && state !== 'fullscreen') isMaximized = state === 'maximized'
    if (isMaximized !== wasMaximized) reports.maximizeChanged(isMaximized)
    if ((state === 'minimized') !== (stateBefore === 'minimized')) {
      reports.minimizeChanged(state === 'minimized')
    }
    if (JSON.stringify(current) !== JSON.stringify(before)) reports.boundsChanged(current)
  }

  const setState = async (wanted: State): Promise<void> => {
    // From these two states the browser reaches another special state only by way of the normal one.
    isPassing = (state === 'fullscreen' || state === 'minimized') && wanted !== state && wanted !== 'normal'
    try {
      if (isPassing) await set({ windowState: 'normal' })
      await set({ windowState: wanted })
    } finally {
      isPassing = false
    }
    await refresh()
  }

  const bringBack = (): Promise<void> => setState(isMaximized ? 'maximized' : 'normal')

  return {
    state: () => state,
    isMaximized: () => isMaximized,
    current: () => current,
    normal: () => normal,
    async place({ x, y, width, height }) {
      if (state !== 'normal') await set({ windowState: 'normal' })
      await set({ left: x, top: y, width, height })
      await refresh()
    },
    setState,
    toggleFullScreen: () => (state === 'fullscreen' ? bringBack() : setState('fullscreen')),
    bringBack,
    refresh,
  }
}

const rectangleOf = ({ left = 0, top = 0, width = 0, height = 0 }: Protocol.Browser.Bounds): Rectangle => ({
  x: left,
  y: top,
  width,
  height,
})
