/*
 * Imitates a platform window in memory, with an object whose methods share a few variables in one
 * closure. Methods that change state also emit the matching event, and many others just add a line
 * to `told`, which a test reads to see what the code under test asked for. Through `emit` the test
 * plays the other side, and listeners added with `on` get both kinds of events.
 */
import { EventEmitter } from 'node:events'
import type { PlatformWindow, Rectangle, WindowEvents } from '#platform/window-types.ts'

type TestWindow = Readonly<{
  window: PlatformWindow
  /** The calls of the window so far, in order. */
  told: string[]
  emit<Name extends keyof WindowEvents>(name: Name, ...details: WindowEvents[Name]): void
}>

let lastId = 0

/** Creates a window that is not shown. The test plays its user and its page. */
export const createTestWindow = (): TestWindow => {
  const events = new EventEmitter()
  const told: string[] = []
  let bounds: Rectangle = { x: 100, y: 50, width: 1280, height: 800 }
  let isMaximized = false
  let isMinimized = false
  let isClosed = false
  const emit: TestWindow['emit'] = (name, ...details) => void events.emit(name, ...details)
  // Records the bare name and drops the arguments, so `setTitle('Plan')` leaves just "title" in
  // `told`.
  const action = (name: string) => async () => void told.push(name)
  // Maximizing and restoring show up in the state and the event but not in `told`. The state
  // changes first, so a listener that asks `isMaximized` gets the new value.
  const setMaximized = (value: boolean) => async () => {
    isMaximized = value
    emit('maximizeChanged', value)
  }
  // Showing, hiding and minimizing share one flag, so a hidden window also counts as minimized and
  // as not focused.
  const setMinimized = (name: string, value: boolean) => async () => {
    told.push(name)
    isMinimized = value
    emit('minimizeChanged', value)
  }
  const window: PlatformWindow = {
    id: ++lastId,
    desktopHandle: '',
    isClosed: () => isClosed,
    show: setMinimized('show', false),
    hide: setMinimized('hide', true),
    focus: action('focus'),
    minimize: setMinimized('minimize', true),
    maximize: setMaximized(true),
    restore: setMaximized(false),
    toggleFullScreen: action('full screen'),
    isMaximized: () => isMaximized,
    isMinimized: () => isMinimized,
    isFocused: () => !isMinimized,
    // The saved bounds stay untouched while the window is maximized, so restoring brings them
    // back.
    getBounds: () => (isMaximized ? { x: 0, y: 0, width: 1920, height: 1040 } : bounds),
    getNormalBounds: () => bounds,
    async setBounds(change) {
      bounds = { ...bounds, ...change }
      emit('boundsChanged', bounds)
    },
    setMinimumSize: async ({ width, height }) => void told.push(`at least ${width} x ${height}`),
    setTitle: action('title'),
    setBackgroundColor: action('background'),
    setThemeSource: action('theme'),
    reload: action('reload'),
    readCallStack: async () => undefined,
    capturePage: async () => new Uint8Array(),
    edit: async command => void told.push(command),
    writeClipboard: async content =>
      void told.push('text' in content ? `copy ${content.text}` : 'copy picture'),
    pickFile: async () => null,
    callGlobal: async () => undefined,
    async close() {
      // A second call neither records nor emits anything, so listeners hear of one closing.
      if (isClosed) return
      told.push('close')
      isClosed = true
      emit('closed')
    },
    holdClose: hold => void told.push(hold ? 'hold close' : 'let close'),
    push: () => undefined,
    on(name, listener) {
      events.on(name, listener as never)
      return () => void events.off(name, listener as never)
    },
  }
  return { window, told, emit }
}
