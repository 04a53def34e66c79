// Makes the application the one that the system starts for links of its schemes. On Linux the same desktop entry
// gives its windows their name and icon in docks.

import { execFile } from 'node:child_process'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Log } from '#shared/types/log.ts'
import { type AppFacts, ICON_FILE, WINDOW_CLASS } from '../process/app-facts.ts'

export type LinkRegistration = Readonly<{
  applicationName: string
  schemes: readonly string[]
  /** Program and arguments that start the application; the link comes last. */
  command: readonly [program: string, ...words: string[]]
  /** What that start needs to find the same data and servers; see `variablesOfRun`. */
  variables: Readonly<Record<string, string>>
  facts: Pick<AppFacts, 'homeFolder' | 'userDataFolder'>
}>

const run = promisify(execFile)

/** Answers whether the system will bring the links. */
export const registerLinks = async (registration: LinkRegistration, log: Log): Promise<boolean> => {
  try {
    if (process.platform === 'linux') await registerOnLinux(registration)
    else if (process.platform === 'win32')
      for (const words of registryCommands(registration)) await run('reg', words)
    // On macOS the schemes stand in the application's bundle.
    return process.platform !== 'darwin'
  } catch (error) {
    log.warn('[Links] The system did not take the registration', error)
    return false
  }
}

/**
 * The variables of a development run. Without them a link to an application that has ended would start another one,
 * with other data and other servers. A session that was handed in stays out: the registration lies open on the disk.
 */
export const variablesOfRun = (
  variables: Readonly<Record<string, string | undefined>>,
): Record<string, string> =>
  Object.fromEntries(
    Object.entries(variables).filter(
      (entry): entry is [string, string] =>
        entry[1] !== undefined &&
        /^(APP_ENV|APP_LOGIN_ENDPOINT|VEDOVUD_(?!\w*SESSION_ID)\w+)$/.test(entry[0]),
    ),
  )

const registerOnLinux = async ({
  applicationName,
  schemes,
  facts,
  ...start
}: LinkRegistration): Promise<void> => {
  const launcher = join(facts.userDataFolder, 'open-link')
  const applications = join(
    process.env.XDG_DATA_HOME || join(facts.homeFolder, '.local/share'),
    'applications',
  )
  const entryName = `${applicationName.toLowerCase()}.desktop`
  const types = schemes.map(scheme => `x-scheme-handler/${scheme}`)
  await mkdir(facts.userDataFolder, { recursive: true, mode: 0o700 })
  await mkdir(applications, { recursive: true })
  await writeFile(launcher, launcherScript(start), { mode: 0o700 })
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${applicationName}`,
    `Exec=${execWord(launcher)} %u`,
    `Icon=${ICON_FILE.replaceAll('\\', '\\\\')}`,
    `StartupWMClass=${WINDOW_CLASS}`,
    `MimeType=${types.join(';')};`,
    'NoDisplay=true',
  ]
  await writeFile(join(applications, entryName), `${entry.join('\n')}\n`)
  await run('xdg-mime', ['default', entryName, ...types])
  // It only renews a cache for "Open with": the line above has decided who gets the links.
  await run('update-desktop-database', [applications]).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') throw error
  })
}

/** Desktops read quotes in an entry differently, or not at all; a shell reads them the same everywhere. */
const launcherScript = ({ command, variables }: Pick<LinkRegistration, 'command' | 'variables'>): string => {
  const words = [...Object.entries(variables).map(([name, value]) => `${name}=${value}`), ...command]
  const quoted = words.map(word => `'${word.replaceAll("'", `'\\''`)}'`)
  return `#!/bin/sh\nexec env ${quoted.join(' ')} "$@"\n`
}

const execWord = (path: string): string => {
  if (/^[\w/.+-]+$/.test(path)) return path
  const quoted = path
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')
  return `"${quoted}"`
}

export const registryCommands = ({ schemes, command }: Pick<LinkRegistration, 'schemes' | 'command'>) =>
  schemes.flatMap(scheme => {
    const key = `HKCU\\Software\\Classes\\${scheme}`
    const open = [...command, '%1'].map(word => `"${word}"`).join(' ')
    return [
      ['add', key, '/ve', '/d', `URL:${scheme}`, '/f'],
      ['add', key, '/v', 'URL Protocol', '/d', '', '/f'],
      ['add', `${key}\\shell\\open\\command`, '/ve', '/d', open, '/f'],
    ]
  })
