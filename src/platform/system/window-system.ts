// Finds out on which window system the browser draws. On a Wayland desktop it goes through X11: there, no program can
// bring its own window to the front from the background, but the desktop does so for a window of X11. A magnified screen
// is the exception, because the desktop enlarges the picture of such a window, and its text gets soft.

import { connect, type Socket } from 'node:net'
import { resolve } from 'node:path'

/** Undefined without windows, and on systems that have only one. */
export type WindowSystem = 'x11' | 'wayland' | undefined

let found: Promise<WindowSystem> | undefined

/** The answer stays the same for the whole run, also when a screen changes: the browser has been started with it. */
export const findWindowSystem = (): Promise<WindowSystem> => {
  found ??= chooseWindowSystem(process.env)
  return found
}

export const chooseWindowSystem = async (
  variables: NodeJS.ProcessEnv,
  answerLimitMs = 1000,
): Promise<WindowSystem> => {
  const { DISPLAY, WAYLAND_DISPLAY, XDG_RUNTIME_DIR = '', VEDOVUD_HEADLESS } = variables
  if (process.platform !== 'linux' || VEDOVUD_HEADLESS) return undefined
  if (!WAYLAND_DISPLAY) return DISPLAY ? 'x11' : undefined
  if (!DISPLAY) return 'wayland'
  const socket = connect({
    path: resolve(XDG_RUNTIME_DIR, WAYLAND_DISPLAY),
    signal: AbortSignal.timeout(answerLimitMs),
  })
  const scales = await readScreenScales(socket).catch(({ syscall }: NodeJS.ErrnoException) =>
    // The variable can be left over from an earlier session. Then X11 is all there is.
    syscall === 'connect' ? [] : undefined,
  )
  return scales?.every(scale => scale === 1) ? 'x11' : 'wayland'
}

// In Wayland's protocol each object has a number, and so has each request and event of its kind. We number new objects,
// without gaps.
const CONNECTION = 1
const REGISTRY = 2
const REGISTRY_READ = 3
const REQUESTS = { sync: 0, getRegistry: 1, bind: 0 }
const EVENTS = { announced: 0, scale: 3 }
/** The length of the name, the name, and the version from which a screen tells its scale. */
const SCREEN_TYPE = [10, ...new Uint32Array(new TextEncoder().encode('wl_output\0\0\0').buffer), 2]

/** Asks the desktop how much it magnifies each screen. It answers in whole numbers: 2 also stands for 1.5. */
const readScreenScales = async (socket: Socket): Promise<readonly number[]> => {
  const scales: number[] = []
  let lastObject = REGISTRY_READ
  let screensRead: number | undefined
  socket.write(encode(CONNECTION, REQUESTS.getRegistry, REGISTRY))
  socket.write(encode(CONNECTION, REQUESTS.sync, REGISTRY_READ))
  for await (const { object, event, body } of readEvents(socket)) {
    if (object === screensRead) return scales
    if (object === REGISTRY && event === EVENTS.announced && body.includes('wl_output\0')) {
      const screen = body.readUInt32LE()
      socket.write(encode(REGISTRY, REQUESTS.bind, screen, ...SCREEN_TYPE, ++lastObject))
    } else if (object === REGISTRY_READ) {
      screensRead = ++lastObject
      socket.write(encode(CONNECTION, REQUESTS.sync, screensRead))
    } else if (object > REGISTRY_READ && event === EVENTS.scale) scales.push(body.readUInt32LE())
  }
  throw new Error('The desktop has closed the connection')
}

const HEADER_LENGTH = 8

const encode = (object: number, request: number, ...words: readonly number[]): Uint8Array => {
  const length = HEADER_LENGTH + 4 * words.length
  return new Uint8Array(Uint32Array.of(object, (length << 16) | request, ...words).buffer)
}

async function* readEvents(socket: Socket) {
  let bytes = Buffer.alloc(0)
  for await (const chunk of socket) {
    bytes = Buffer.concat([bytes, chunk])
    while (bytes.length >= HEADER_LENGTH && bytes.length >= bytes.readUInt16LE(6)) {
      const length = bytes.readUInt16LE(6)
      const body = bytes.subarray(HEADER_LENGTH, length)
      yield { object: bytes.readUInt32LE(), event: bytes.readUInt16LE(4), body }
      bytes = bytes.subarray(length)
    }
  }
}
