import { readlink } from 'node:fs/promises'
import { connect } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'

/**
 * Passes the arguments of a further start to the running browser, as that start would do itself, but without its half a
 * second. False if the browser listens in another way, as on Windows, or has ended.
 */
export const handOver = async (profile: string, args: readonly string[]): Promise<boolean> => {
  try {
    // The link leads to a short path. The path of the profile may be longer than sockets allow.
    const socket = connect(await readlink(join(profile, 'SingletonSocket')))
    // Chromium 150 reads until our side ends; later ones answer before that.
    socket.end(['START', process.cwd(), 'browser', ...args].join('\0'))
    // Without a time limit: a busy browser still opens the window, and a second request would open it twice.
    return (await text(socket)) === 'ACK'
  } catch {
    return false
  }
}
