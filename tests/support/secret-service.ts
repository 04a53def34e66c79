import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { sessionBus } from '@jellybrick/dbus-next'
import { afterUse } from './after-use.ts'
import { temporaryFolder } from './temporary-folder.ts'
import { waitFor } from './wait-for.ts'

/** A real keychain on a private message bus: unlocked and empty. It goes away with the test. */
export const startSecretService = async (busAddress: string): Promise<ChildProcess> => {
  const folder = temporaryFolder()
  const runtimeFolder = join(folder, 'run')
  mkdirSync(runtimeFolder, { mode: 0o700 })
  const service = spawn('gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets'], {
    env: {
      PATH: process.env.PATH,
      DBUS_SESSION_BUS_ADDRESS: busAddress,
      HOME: folder,
      XDG_DATA_HOME: folder,
      XDG_RUNTIME_DIR: runtimeFolder,
    },
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  // Killed, because a test may have stopped it.
  afterUse(() => service.kill('SIGKILL'))
  service.stdin?.end('password')

  const bus = sessionBus({ busAddress })
  await waitFor('the secret service', () =>
    bus.getProxyObject('org.freedesktop.secrets', '/org/freedesktop/secrets'),
  )
  bus.disconnect()
  return service
}
