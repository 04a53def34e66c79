import { setTimeout as delay } from 'node:timers/promises'
import type { IconPicture, NativeWindow, Size } from '../windows/native-window.ts'
import type { X11Connection } from './connection.ts'

const HANDLE_PREFIX = 'x11:'
const MAP_LIMIT_MS = 1000

const SIZE_HINTS = { words: 18, hasMinimum: 16, minimumWidth: 5, minimumHeight: 6 }
const STATE_CHANGE = { remove: 0, add: 1 }
/** The source of our messages. Window managers obey a task bar without checking whether the focus is being stolen. */
const FROM_TASK_BAR = 2

/** Keeps a window off the screen until `show`. The connection must receive its structure and property events. */
export const holdX11Window = (connection: X11Connection, id: number): NativeWindow => {
  const { atoms, client, readWords, writeWords, tellWindowManager } = connection
  const mapped = Promise.withResolvers<void>()
  let isHeld = true
  let minimumSize: Size | undefined
  let icon: Uint32Array | undefined

  const keepMinimumSize = async (): Promise<void> => {
    const stored = await readWords(id, 'WM_NORMAL_HINTS', SIZE_HINTS.words)
    if (!minimumSize) return
    const hints = Array.from({ length: SIZE_HINTS.words }, (_, index) => stored[index] ?? 0)
    hints[0] = (stored[0] ?? 0) | SIZE_HINTS.hasMinimum
    hints[SIZE_HINTS.minimumWidth] = minimumSize.width
    hints[SIZE_HINTS.minimumHeight] = minimumSize.height
    if (hints.join() !== stored.join()) writeWords(id, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', hints)
  }
  const keepIcon = async (): Promise<void> => {
    const [firstSize] = await readWords(id, '_NET_WM_ICON', 1)
    if (icon && firstSize !== icon[0]) writeWords(id, '_NET_WM_ICON', 'CARDINAL', icon)
  }
  const changeTaskBarSkip = (change: number): void => {
    const states = [atoms._NET_WM_STATE_SKIP_TASKBAR, atoms._NET_WM_STATE_SKIP_PAGER]
    tellWindowManager(id, '_NET_WM_STATE', [change, ...states, FROM_TASK_BAR])
  }

  const stopListening = connection.onEvent(({ name, wid, atom }) => {
    if (wid !== id) return
    if (name === 'DestroyNotify') stopListening()
    if (name === 'MapNotify' && isHeld) client.UnmapWindow(id)
    if (name === 'MapNotify' && !isHeld) mapped.resolve()
    // The browser may write both properties again at any time.
    if (atom === atoms.WM_NORMAL_HINTS) void keepMinimumSize()
    if (atom === atoms._NET_WM_ICON) void keepIcon()
  })
  client.UnmapWindow(id)

  return {
    desktopHandle: `${HANDLE_PREFIX}${id.toString(16)}`,
    async show() {
      if (isHeld) client.MapWindow(id)
      isHeld = false
      // The window manager ignores messages about a window that it does not manage yet.
      await Promise.race([mapped.promise, delay(MAP_LIMIT_MS, undefined, { ref: false })])
      changeTaskBarSkip(STATE_CHANGE.remove)
      tellWindowManager(id, '_NET_ACTIVE_WINDOW', [FROM_TASK_BAR])
    },
    leaveTaskBar: () => changeTaskBarSkip(STATE_CHANGE.add),
    setParent: desktopHandle =>
      writeWords(id, 'WM_TRANSIENT_FOR', 'WINDOW', [
        Number.parseInt(desktopHandle.slice(HANDLE_PREFIX.length), 16),
      ]),
    setBackgroundColor: color =>
      client.ChangeWindowAttributes(id, { backgroundPixel: Number.parseInt(`ff${color.slice(1)}`, 16) }),
    async setMinimumSize(size) {
      minimumSize = size
      await keepMinimumSize()
      // The server answers in order, so the window manager knows of the change by then.
      await readWords(id, 'WM_NORMAL_HINTS', 1)
    },
    setIcon(pictures) {
      icon = Uint32Array.from(pictures.flatMap(encodeIcon))
      writeWords(id, '_NET_WM_ICON', 'CARDINAL', icon)
    },
  }
}

/** Encodes a picture as width, height, and each pixel as alpha, red, green, blue. */
const encodeIcon = ({ size, pixels }: IconPicture): number[] => {
  const view = new DataView(pixels.buffer, pixels.byteOffset, pixels.byteLength)
  const readPixel = (index: number) => {
    const rgba = view.getUint32(index * 4)
    return (rgba >>> 8) | (rgba << 24)
  }
  return [size, size, ...Array.from({ length: size * size }, (_, index) => readPixel(index))]
}
