import { readlink } from 'node:fs/promises'
import { connect } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'

const ANSWER_LIMIT_MS = 5000

/**
 * Gives a running browser the arguments of a further start, as that start would do itself, but without its half a
 * second. False where the browser listens in another way, as on Windows.
 */
export const handOver = async (profile: string, args: readonly string[]): Promise<boolean> => {
  try {
    // The link leads to a short path. That of the profile may be longer than sockets allow.
    const socket = connect(await readlink(join(profile, 'SingletonSocket')))
    socket.setTimeout(ANSWER_LIMIT_MS, () => socket.destroy())
    socket.write(['START', process.cwd(), 'browser', ...args].join('\0'))
    return (await text(socket)) === 'ACK'
  } catch {
    return false
  }
}
