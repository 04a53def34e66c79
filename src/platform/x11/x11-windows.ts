// Catches the browser's new windows. The browser shows a new window at once: grey, then white, and in a size of its own
// choice. So we watch the screen for it and hide it before anything is drawn.

import { setTimeout as delay } from 'node:timers/promises'
import x11 from 'x11'
import type { Log } from '#shared/types/log.ts'
import type { IconPicture, NativeWindow, NativeWindows } from '../windows/native-window.ts'
import { connectX11, type X11Connection } from './connection.ts'
import { holdX11Window } from './x11-window.ts'

/** How long to look for a window after its page exists. */
const CATCH_LIMIT_MS = 1000

const { PropertyChange, StructureNotify, SubstructureNotify } = x11.eventMask

/** Opens the connection for the windows of the process with this id. */
export const openX11Windows = async (processId: number, log: Log): Promise<NativeWindows> => {
  const connection = await connectX11(log)
  connection.client.ChangeWindowAttributes(connection.root, { eventMask: SubstructureNotify })

  // A window whose page has no icon gets that of the others, not the browser's.
  let icon: readonly IconPicture[] = []
  const hold = (id: number): NativeWindow => {
    const native = holdX11Window(connection, id)
    if (icon.length > 0) native.setIcon(icon)
    return {
      ...native,
      setIcon(pictures) {
        icon = pictures
        native.setIcon(pictures)
      },
    }
  }

  const catchNext: NativeWindows['catchWindow'] = async open => {
    const caught = Promise.withResolvers<NativeWindow>()
    const stopWatching = watchForWindow(connection, processId, id => caught.resolve(hold(id)))
    try {
      const opened = await open()
      const native = await Promise.race([caught.promise, delay(CATCH_LIMIT_MS, undefined, { ref: false })])
      if (!native) log.warn('[X11] The new window was not found')
      return { opened, native }
    } finally {
      stopWatching()
    }
  }

  // One at a time, because two new windows could not be distinguished.
  let earlier: Promise<unknown> = Promise.resolve()
  return {
    catchWindow(open) {
      const caught = earlier.then(() => catchNext(open))
      earlier = Promise.allSettled([caught])
      return caught
    },
    close: () => connection.client.terminate(),
  }
}

/** Reports the first new window of the process. A window names its process a moment after its creation. */
const watchForWindow = (
  { atoms, client, onEvent, readWords }: X11Connection,
  processId: number,
  found: (id: number) => void,
): (() => void) => {
  const candidates = new Set<number>()

  const stop = (): void => {
    stopListening()
    for (const id of candidates) client.ChangeWindowAttributes(id, { eventMask: 0 })
    candidates.clear()
  }
  const check = async (id: number): Promise<void> => {
    const [owner] = await readWords(id, '_NET_WM_PID', 1)
    if (owner !== processId || !candidates.delete(id)) return
    stop()
    found(id)
  }
  const stopListening = onEvent(({ name, wid: id, atom, overrideRedirect: isMenuOrTip }) => {
    if (name === 'CreateNotify' && !isMenuOrTip) {
      candidates.add(id)
      client.ChangeWindowAttributes(id, { eventMask: StructureNotify | PropertyChange })
      void check(id)
    }
    if (name === 'PropertyNotify' && atom === atoms._NET_WM_PID) void check(id)
  })
  return stop
}
