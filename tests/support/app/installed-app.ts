// Installs the application as a user would, with a separate home folder and desktop.

import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readlinkSync } from 'node:fs'
import { join, relative } from 'node:path'
import { promisify } from 'node:util'
import { listProcessIds } from '#platform/process/process-ids.ts'
import { createPackageFolder } from '../../../dev/package/package-folder.ts'
import { afterUse } from '../after-use.ts'
import { startPrivateBus } from '../desktop/private-bus.ts'
import { startSecretService } from '../desktop/secret-service.ts'
import { createUserBrowser } from '../desktop/user-desktop.ts'
import { freePort } from '../free-port.ts'
import { temporaryFolder } from '../temporary-folder.ts'

/** Packs a version, and returns the folder that a user would unpack. */
export const packVersion = async (version: string, updateKey?: string): Promise<string> => {
  const folder = join(temporaryFolder(), `vedovud-${version}`)
  await createPackageFolder({
    folder,
    pagesFolder: join(import.meta.dirname, '../../../build'),
    version,
    updateKey,
  })
  return folder
}

/**
 * Creates a user with a home folder. The application also gets `variables`. If they name a display, it shows its
 * windows there, and no test client can connect to them.
 */
export const createUserAccount = async (variables: NodeJS.ProcessEnv = {}, display?: string) => {
  const home = join(temporaryFolder(), "Anna's home")
  mkdirSync(home)
  const bus = await startPrivateBus()
  await startSecretService(bus.address)
  const browser = createUserBrowser()
  const debugPort = await freePort()
  const env = {
    PATH: process.env.PATH,
    HOME: home,
    LANG: 'en_US.UTF-8',
    DBUS_SESSION_BUS_ADDRESS: bus.address,
    ...(display
      ? { DISPLAY: display, ...browser.environmentOnDisplay }
      : { VEDOVUD_HEADLESS: '1', VEDOVUD_DEBUG_PORT: String(debugPort), ...browser.environment }),
    ...variables,
  }
  const installation = join(home, '.local/share/vedovud')
  const listPrograms = () =>
    listProcessIds()
      .map(id => ({ processId: Number(id), path: readProgram(`/proc/${id}/exe`) }))
      .filter(({ path }) => path.startsWith(installation))
  // Ends all processes of the installed application, because links and updates start more of them.
  afterUse(() => {
    for (const { processId } of listPrograms()) killProgram(processId)
  })
  return {
    home,
    installation,
    browser,
    debugPort,
    /** Returns the versions of the running processes, such as "1.0.0". Each version runs with its own Node. */
    runningVersions: () =>
      listPrograms().map(({ path }) => relative(join(installation, 'versions'), path).split('/')[0]),
    run: (program: string, words: readonly string[] = []) => promisify(execFile)(program, words, { env }),
    /** Opens a link without waiting for the program's end, because it can become the application. */
    openLink: (link: string) =>
      void spawn('xdg-open', [link], {
        env: { ...env, DISPLAY: ':none', XDG_CURRENT_DESKTOP: 'GNOME' },
        stdio: 'ignore',
      }),
    start: (words: readonly string[] = []) => {
      const launcher = spawn(join(home, '.local/bin/vedovud'), words, { env, stdio: 'ignore' })
      const ended = once(launcher, 'exit')
      afterUse(() => launcher.kill())
      return { ended, quit: () => void launcher.kill() }
    },
  }
}

/** Kills a process. It may have ended already, because one can end with another. */
const killProgram = (processId: number): void => {
  try {
    process.kill(processId, 'SIGKILL')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ESRCH') throw error
  }
}

/** Returns the program of a process, or an empty text if it has ended or belongs to another user. */
const readProgram = (link: string): string => {
  try {
    return readlinkSync(link)
  } catch {
    return ''
  }
}
