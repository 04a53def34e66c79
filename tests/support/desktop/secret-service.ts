import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { openMessageBus } from '#platform/system/message-bus.ts'
import { afterUse } from '../after-use.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { waitFor } from '../wait-for.ts'

const THE_BUS = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}

/** Starts a real keychain on a private message bus, unlocked and empty. It ends with the test. */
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
  // Killed, because a stopped process would not react to another signal.
  afterUse(() => service.kill('SIGKILL'))
  service.stdin?.end('password')

  const bus = openMessageBus({ busAddress })
  afterUse(() => bus.close())
  const isThere = { ...THE_BUS, member: 'NameHasOwner', signature: 's', body: ['org.freedesktop.secrets'] }
  await waitFor('the secret service', async () => (await bus.call(isThere))[0])
  return service
}
