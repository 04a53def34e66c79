// Makes the application the one that the system starts for links of its schemes. On Linux the same desktop entry
// gives its windows their name and icon in docks.

import { execFile } from 'node:child_process'
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import type { Log } from '#shared/types/log.ts'
import { type AppFacts, ICON_FILE, WINDOW_CLASS } from '../process/app-facts.ts'
import { dataHomeOf } from '../process/installation.ts'
import { findWindowSystem } from '../system/window-system.ts'

export type LinkRegistration = Readonly<{
  applicationName: string
  schemes: readonly string[]
  /** Program and arguments that start the application; the link comes last. */
  command: readonly [program: string, ...words: string[]]
  /** The variables with which that start finds the same data and servers; see `variablesOfRun`. */
  variables: Readonly<Record<string, string>>
  /** Set if the command is the launcher of the installed application, which is also in the menu. */
  isInstalled?: boolean
  facts: Pick<AppFacts, 'homeFolder' | 'userDataFolder'>
}>

const run = promisify(execFile)

/** The name that the browser gives to windows on Wayland. It makes it from their first address. */
const WAYLAND_WINDOW_CLASS = 'chrome-interface.vedovud.localhost__begin-Default'

/** The line that hides an entry from the menu, if it only opens links. */
const HIDDEN = 'NoDisplay=true'

/** Registers the application for its links. Returns whether the system will open them with it. */
export const registerLinks = async (registration: LinkRegistration, log: Log): Promise<boolean> => {
  try {
    if (process.platform === 'linux') await registerOnLinux(registration)
    else if (process.platform === 'win32')
      for (const words of registryCommands(registration)) await run('reg', words)
    // On macOS the application's bundle names the schemes.
    return process.platform !== 'darwin'
  } catch (error) {
    log.warn('[Links] The system did not take the registration', error)
    return false
  }
}

/**
 * Selects the variables of a development run. Without them a link to an application that has ended would start another
 * one, with other data and other servers. A session that was passed in is left out, and so is the local backend's model
 * with its key: anybody can read the registration on the disk.
 */
export const variablesOfRun = (
  variables: Readonly<Record<string, string | undefined>>,
): Record<string, string> =>
  Object.fromEntries(
    Object.entries(variables).filter(
      (entry): entry is [string, string] =>
        entry[1] !== undefined &&
        /^(APP_ENV|APP_LOGIN_ENDPOINT|VEDOVUD_(?!MODEL_|\w*SESSION_ID)\w+)$/.test(entry[0]),
    ),
  )

const registerOnLinux = async ({
  applicationName,
  schemes,
  isInstalled = false,
  facts,
  ...start
}: LinkRegistration): Promise<void> => {
  const applications = applicationsFolderOf(facts)
  const types = schemes.map(scheme => `x-scheme-handler/${scheme}`)
  await mkdir(applications, { recursive: true })
  const [launcher] = start.command
  const program = isInstalled ? launcher : await writeStartScript(facts.userDataFolder, start)
  const icon = isInstalled ? join(dirname(launcher), 'app/build/ui/icon.svg') : ICON_FILE
  const entryName = await chooseEntryName(applications, applicationName, isInstalled)
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${applicationName}`,
    `Exec=${execWord(program)} %u`,
    `Icon=${icon.replaceAll('\\', '\\\\')}`,
    `StartupWMClass=${(await findWindowSystem()) === 'wayland' ? WAYLAND_WINDOW_CLASS : WINDOW_CLASS}`,
    `MimeType=${types.join(';')};`,
    isInstalled ? 'Categories=Network;Email;' : HIDDEN,
  ]
  await replaceFile(join(applications, entryName), `${entry.join('\n')}\n`)
  await run('xdg-mime', ['default', entryName, ...types])
  await renewEntryCache(applications)
}

/** Removes the menu entry of the installed application, and the user's choice of it for its links. */
export const unregisterLinks = async ({
  applicationName,
  schemes,
  facts,
}: Pick<LinkRegistration, 'applicationName' | 'schemes' | 'facts'>): Promise<void> => {
  const applications = applicationsFolderOf(facts)
  const entryName = entryNameOf(applicationName)
  await rm(join(applications, entryName), { force: true })
  await renewEntryCache(applications)
  const choices = join(process.env.XDG_CONFIG_HOME || join(facts.homeFolder, '.config'), 'mimeapps.list')
  const lines = (await readIfThere(choices)).split('\n')
  const ours = schemes.map(scheme => `x-scheme-handler/${scheme}=${entryName}`)
  const others = lines.filter(line => !ours.includes(line.replace(/;$/, '')))
  if (others.length < lines.length) await replaceFile(choices, others.join('\n'))
}

const applicationsFolderOf = ({ homeFolder }: Pick<AppFacts, 'homeFolder'>): string =>
  join(dataHomeOf(homeFolder), 'applications')

const entryNameOf = (applicationName: string): string => `${applicationName.toLowerCase()}.desktop`

/** Chooses the name of the entry. A run from source must not replace the menu entry of an installed application. */
const chooseEntryName = async (
  applications: string,
  applicationName: string,
  isInstalled: boolean,
): Promise<string> => {
  const name = entryNameOf(applicationName)
  const standing = await readIfThere(join(applications, name))
  return isInstalled || !standing || standing.includes(HIDDEN) ? name : `source-${name}`
}

const readIfThere = (file: string): Promise<string> =>
  readFile(file, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return ''
    throw error
  })

/**
 * Updates the cache of the entries. It only helps "Open with": the user's choices decide which application opens the
 * links. So failures are ignored, such as a full disk or a missing folder.
 */
const renewEntryCache = async (applications: string): Promise<void> => {
  await run('update-desktop-database', [applications]).catch(() => undefined)
}

const writeStartScript = async (
  userDataFolder: string,
  start: Pick<LinkRegistration, 'command' | 'variables'>,
): Promise<string> => {
  const script = join(userDataFolder, 'open-link')
  await mkdir(userDataFolder, { recursive: true, mode: 0o700 })
  await replaceFile(script, startScript(start), 0o700)
  return script
}

/**
 * Replaces a file in one step. A link can be opened at any moment, and half a registration would lose it. So would half
 * a list of choices.
 */
const replaceFile = async (path: string, text: string, mode = 0o666): Promise<void> => {
  const temporary = `${path}.${process.pid}.new`
  await writeFile(temporary, text, { mode })
  await rename(temporary, path)
}

/**
 * Returns the script that starts the application. Desktops read quotes in an entry differently, or not at all; a shell
 * reads them the same everywhere.
 */
const startScript = ({ command, variables }: Pick<LinkRegistration, 'command' | 'variables'>): string => {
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
