// Installs the unpacked application for one user, or takes it away again. Nothing of it needs root.

import {
  constants,
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmdirSync,
  rmSync,
  symlinkSync,
} from 'node:fs'
import { basename, delimiter, dirname, join } from 'node:path'
import { parseArgs } from 'node:util'
import { envProvider } from '#main/foundation/env-provider.ts'
import { findBrowser } from '#platform/browser/find-browser.ts'
import { registerLinks, unregisterLinks } from '#platform/links/link-registration.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import { installationFolderOf, VERSION_FOLDER } from '#platform/process/installation.ts'
import { listProcessIds } from '#platform/process/process-ids.ts'
import { handOverToRunning } from '#platform/process/single-instance.ts'
import {
  allowChanges,
  createStagingFolder,
  makeCurrent,
  placeVersion,
  versionFolderOf,
} from '#platform/process/version-folders.ts'
import { messageOf } from '#shared/outside-values.ts'

/**
 * What is copied from the unpacked folder into a version folder. `isRunning` relies on the name
 * `node` in it.
 */
const PARTS = ['node', 'install', 'vedovud', 'app']
/**
 * Thrown by both installing and removing.
 */
const OPEN = 'Vedovud is open. Quit it first, and run this again.'

const { appName: applicationName, appVersion: version, deepLinkScheme, emailDeepLinkScheme } = envProvider
const schemes = [deepLinkScheme, emailDeepLinkScheme]
const installation = installationFolderOf(appFacts.homeFolder)
const [versions, current] = [join(installation, 'versions'), join(installation, 'current')]
/**
 * The path goes through `current` and names no version, so the command and the registered links
 * stay valid when another version becomes current.
 */
const launcher = join(current, 'vedovud')
/** The browser keeps the cache of a profile there, and not in the profile. */
const browserCache = join(
  process.env.XDG_CACHE_HOME || join(appFacts.homeFolder, '.cache'),
  basename(appFacts.userDataFolder),
)
const commandsFolder = join(appFacts.homeFolder, '.local/bin')
const command = join(commandsFolder, 'vedovud')

/**
 * Copies the version, makes it current, then sets up the command and the links. Missing links or a
 * missing browser only print advice, since the installation itself is complete by then.
 */
const install = async (): Promise<void> => {
  const target = versionFolderOf(installation, version)
  // When this already runs from the installed folder there is nothing to copy, and only the steps
  // below are repeated.
  if (VERSION_FOLDER !== target) {
    if (isRunning(target)) throw new Error(OPEN)
    await copyVersion(target)
  }
  // Comes after the copy, so a copy that fails leaves the current version as it was.
  makeCurrent(installation, version)
  // A file or link of someone else under this name is left alone. The user is then told the full
  // path of the launcher instead.
  const isCommandOurs = !isThere(command) || isOurCommand()
  if (isCommandOurs) {
    mkdirSync(commandsFolder, { recursive: true })
    replaceLink(launcher, command)
  }
  const registration = {
    applicationName,
    schemes,
    command: [launcher],
    variables: {},
    facts: appFacts,
  } as const
  const isRegistered = await registerLinks({ ...registration, isInstalled: true }, console)

  const isOnPath = (process.env.PATH ?? '').split(delimiter).includes(commandsFolder)
  // The short name works only if the folder is on the PATH. A path with a space is printed in
  // quotes, so that it can be pasted into a shell.
  const words = isCommandOurs ? (isOnPath ? 'vedovud' : command) : launcher
  console.log(
    `Vedovud ${version} is installed. Start it from the menu, or with: ${words.includes(' ') ? `"${words}"` : words}`,
  )
  if (!isRegistered)
    console.log('Its links will not work: install xdg-utils, and run this again. See the output above.')
  if (!findBrowser())
    console.log(
      'Vedovud cannot open a window yet: install a current Chromium, Chrome or Edge, but not as a snap. On Debian: sudo apt-get install chromium',
    )
}

/** The same version is replaced, and a running one would lose its files. Another version lies beside it. */
const isRunning = (target: string): boolean => {
  if (!existsSync(target)) return false
  // The system reports the resolved path of a running program, so links in the target must be
  // resolved before comparing.
  const program = join(realpathSync(target), 'node')
  return listProcessIds().some(id => {
    try {
      return readlinkSync(`/proc/${id}/exe`) === program
    } catch {
      // It has ended, or belongs to another user.
      return false
    }
  })
}

/** Root through `sudo` and its like would install for root, or leave files in the user's home that only root can change. */
const isActingAsRoot = (): boolean => {
  // Both signs are needed: someone logged in directly as root has none of these variables and may
  // install for root.
  const { SUDO_UID, DOAS_USER, PKEXEC_UID } = process.env
  return process.getuid?.() === 0 && Boolean(SUDO_UID || DOAS_USER || PKEXEC_UID)
}

/** Whole under another name first: whatever stops it, `versions/` holds no half version. */
const copyVersion = async (target: string): Promise<void> => {
  const staging = createStagingFolder(installation)
  try {
    // Cloning shares the data blocks where the file system can do so, and otherwise makes a normal
    // copy.
    const fresh = join(staging, 'new')
    for (const part of PARTS)
      cpSync(join(VERSION_FOLDER, part), join(fresh, part), {
        recursive: true,
        mode: constants.COPYFILE_FICLONE,
      })
    await placeVersion(fresh, target, staging)
  } finally {
    // Runs after a failure too, so a partial copy does not stay behind.
    rmSync(staging, { recursive: true, force: true })
  }
}

/** In one step, so that there is no moment without it. */
const replaceLink = (target: string, link: string): void => {
  const fresh = `${link}.new`
  // Creating a link fails if its name exists, as it would after a run that stopped before the
  // rename.
  rmSync(fresh, { force: true })
  symlinkSync(target, fresh)
  renameSync(fresh, link)
}

/**
 * Looks at the link itself, so one whose target is missing still counts as there. `existsSync`
 * would follow it and report nothing.
 */
const isThere = (path: string): boolean => lstatSync(path, { throwIfNoEntry: false }) !== undefined

/**
 * Requires that the command exists, because `lstatSync` throws otherwise; callers check `isThere`
 * first. The link's text is compared unresolved, so it matches even when the launcher is gone.
 */
const isOurCommand = (): boolean => lstatSync(command).isSymbolicLink() && readlinkSync(command) === launcher

/**
 * Nothing is deleted until it is known that no instance is running. The user's data is not among
 * the deleted paths.
 */
const remove = async (): Promise<void> => {
  const { userDataFolder } = appFacts
  if (await handOverToRunning({ userDataFolder, arguments: [] })) throw new Error(OPEN)
  if (isThere(command) && isOurCommand()) rmSync(command)
  await unregisterLinks({ applicationName, schemes, facts: appFacts })
  if (existsSync(versions)) await allowChanges(versions)
  // With `force`, a path that is already missing is no error, so an interrupted removal can be
  // repeated.
  for (const path of [current, versions, browserCache]) rmSync(path, { recursive: true, force: true })
  // Deletes only an empty folder. If anything else lies in it, this throws, and the closing
  // message is not printed.
  if (existsSync(installation)) rmdirSync(installation)
  console.log(
    `Vedovud is removed. Your data stays in ${userDataFolder} and ${dirname(installation)}/vedovud-backend`,
  )
}

// Stands last because the functions above are constants, which cannot be used before their lines
// have run.
try {
  if (isActingAsRoot())
    throw new Error('Vedovud belongs to one user. Run this again as that user, without sudo.')
  // An unknown option throws here, before any file is changed.
  const { values } = parseArgs({ options: { remove: { type: 'boolean', default: false } } })
  await (values.remove ? remove() : install())
} catch (error) {
  // Shows the message without a stack, since most of these errors are advice to the user. Setting
  // the exit code instead of exiting lets pending output finish.
  console.error(messageOf(error))
  process.exitCode = 1
}
