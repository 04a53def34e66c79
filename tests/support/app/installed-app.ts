// The application as a user installs it, for a home folder and a desktop of the test's own.

import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { globSync, mkdirSync, readlinkSync } from 'node:fs'
import { join, relative } from 'node:path'
import { promisify } from 'node:util'
import { createPackageFolder } from '../../../dev/package/package-folder.ts'
import { afterUse } from '../after-use.ts'
import { startPrivateBus } from '../desktop/private-bus.ts'
import { startSecretService } from '../desktop/secret-service.ts'
import { createUserBrowser } from '../desktop/user-desktop.ts'
import { freePort } from '../free-port.ts'
import { temporaryFolder } from '../temporary-folder.ts'

/** Answers the folder that a user would unpack. */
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

/** The application gets `variables` too. On a display it shows its windows there, and nothing can connect to them. */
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
    globSync('/proc/[0-9]*/exe')
      .map(link => ({ processId: Number(link.split('/')[2]), path: readProgram(link) }))
      .filter(({ path }) => path.startsWith(installation))
  // Links and updates start it on their own.
  afterUse(() => {
    for (const { processId } of listPrograms()) killProgram(processId)
  })
  return {
    home,
    installation,
    browser,
    debugPort,
    /** Such as "1.0.0" for a process that runs with that version's own Node. */
    runningVersions: () =>
      listPrograms().map(({ path }) => relative(join(installation, 'versions'), path).split('/')[0]),
    run: (program: string, words: readonly string[] = []) => promisify(execFile)(program, words, { env }),
    /** Nobody waits for its end: it may be that of the application. */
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

/** One of them can end because another one has. */
const killProgram = (processId: number): void => {
  try {
    process.kill(processId, 'SIGKILL')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ESRCH') throw error
  }
}

/** Empty for a process that has ended, or is another user's. */
const readProgram = (link: string): string => {
  try {
    return readlinkSync(link)
  } catch {
    return ''
  }
}
