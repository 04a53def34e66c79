/*
 * Runs `chooseWindowSystem` against a socket that speaks just enough of Wayland's protocol.
 * `startDesktop` opens it in a temporary folder, which the test passes as `XDG_RUNTIME_DIR`, and
 * `answerLikeDesktop` answers each request with events. The given scales decide the result;
 * without them the server accepts the connection and stays silent.
 */
import { once } from 'node:events'
import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { chooseWindowSystem } from './window-system.ts'

const CONNECTION = 1
const SYNC = 0

/**
 * The second word holds the length in its upper half, header included, and the event in its lower:
 * one argument gives 8 + 4 = 12.
 */
const encodeEvent = (object: number, event: number, ...words: readonly number[]): Uint8Array =>
  new Uint8Array(Uint32Array.of(object, ((8 + 4 * words.length) << 16) | event, ...words).buffer)

/** Encodes a name with its length, which counts one of the zeros behind it. */
const encodeName = (name: string): readonly number[] => [
  name.indexOf('\0') + 1,
  ...new Uint32Array(new TextEncoder().encode(name).buffer),
]

/** Answers like a Wayland desktop with a mouse, and with screens that it magnifies as given. */
const answerLikeDesktop = (socket: Socket, scales: readonly number[]): void => {
  const answer = (
    object: number,
    request: number,
    argument: number,
    created: number,
  ): readonly Uint8Array[] => {
    // A request to another object binds a screen, and `argument` is its index in `scales`. An
    // event that the reader must skip comes before the scale.
    if (object !== CONNECTION)
      return [encodeEvent(created, 1, 3, 1900, 1060, 60_000), encodeEvent(created, 3, scales[argument] ?? 0)]
    if (request === SYNC) return [encodeEvent(created, 0, 0)]
    const screens = scales.map((_, name) =>
      encodeEvent(created, 0, name, ...encodeName('wl_output\0\0\0'), 4),
    )
    // The seat must not be bound: its index lies past the end of `scales`, so it would report 0
    // and change the result.
    return [...screens, encodeEvent(created, 0, scales.length, ...encodeName('wl_seat\0'), 8)]
  }
  socket.on('data', (requests: Buffer) => {
    // A chunk can hold several requests, and each tells its length at byte 6.
    for (let rest = requests; rest.length > 0; rest = rest.subarray(rest.readUInt16LE(6))) {
      // In all three kinds of request the number of the new object is the last word.
      const created = rest.readUInt32LE(rest.readUInt16LE(6) - 4)
      const answers = answer(rest.readUInt32LE(0), rest.readUInt16LE(4), rest.readUInt32LE(8), created)
      socket.write(Buffer.concat(answers))
    }
  })
}

const startDesktop = async (scales: readonly number[] | undefined) => {
  const folder = temporaryFolder()
  const server = createServer(socket => scales && answerLikeDesktop(socket, scales))
  afterUse(() => server.close())
  await once(server.listen(join(folder, 'wayland-7')), 'listening')
  return folder
}

const X11 = { DISPLAY: ':7' }
const WAYLAND = { WAYLAND_DISPLAY: 'wayland-7' }

// Nothing listens at `wayland-6`, so connecting fails, which counts as X11.
test.runIf(process.platform === 'linux').each([
  ['X11', X11, undefined, 'x11'],
  ['Wayland that also runs programs of X11', { ...X11, ...WAYLAND }, [1, 1], 'x11'],
  ['Wayland alone', WAYLAND, [1], 'wayland'],
  ['Wayland with a magnified screen', { ...X11, ...WAYLAND }, [2], 'wayland'],
  ['Wayland with a magnified screen beside another', { ...X11, ...WAYLAND }, [1, 2], 'wayland'],
  ['X11 after a Wayland session', { ...X11, WAYLAND_DISPLAY: 'wayland-6' }, [2], 'x11'],
  ['Wayland that does not answer', { ...X11, ...WAYLAND }, undefined, 'wayland'],
  ['any desktop, but without windows', { ...X11, ...WAYLAND, VEDOVUD_HEADLESS: '1' }, [1], undefined],
] as const)('on %s the right window system is used', async (_, variables, scales, expected) => {
  const session = { ...variables, XDG_RUNTIME_DIR: await startDesktop(scales) }
  // The silent desktop has to run out of time, so its limit is short.
  expect(await chooseWindowSystem(session, scales ? 10_000 : 50)).toBe(expected)
})
