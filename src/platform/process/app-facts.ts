// What the application knows about itself and its machine before anything else runs.

import { existsSync, readFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { readSystemLocale, type SystemLocale } from '../system/system-locale.ts'

export type AppFacts = Readonly<{
  /** Whether this is a build for users, whose manifest contains the time of the build, and not a run from source. */
  isPackaged: boolean
  homeFolder: string
  userDataFolder: string
  logsFolder: string
  temporaryFolder: string
  runtimeVersion: string
  /** The version of the browser that draws the windows. Empty at the very first start until it runs. */
  browserVersion: string
  systemLocale: SystemLocale
  /** The arguments after the application's own path on the command line. */
  arguments: readonly string[]
}>

export type ChangeableAppFacts = AppFacts &
  Readonly<{
    /** Changes the folders. Has to be called before anything reads them. */
    moveFolders(folders: Pick<AppFacts, 'userDataFolder' | 'logsFolder'>): void
    /** Stores the version as the browser reports it, such as "Chrome/156.0.8078.159". */
    noteBrowserVersion(version: string): void
  }>

export type Machine = Readonly<{
  platform: NodeJS.Platform
  variables: Readonly<Record<string, string | undefined>>
  homeFolder: string
  manifestFile: string
}>

/** The name by which the desktop finds the entry of a window. */
export const WINDOW_CLASS = 'Vedovud'

export const ICON_FILE = join(import.meta.dirname, '../../../build/ui/icon.svg')

const thisMachine: Machine = {
  platform: process.platform,
  variables: process.env,
  homeFolder: homedir(),
  manifestFile: join(import.meta.dirname, '../../../package.json'),
}

export const createAppFacts = (machine: Machine = thisMachine): ChangeableAppFacts => {
  const manifest = readManifest(machine.manifestFile)
  let folders = usualFolders(machine, manifest.name)
  let browserVersion = ''
  let systemLocale: SystemLocale | undefined
  return {
    isPackaged: manifest.isPackaged,
    homeFolder: machine.homeFolder,
    temporaryFolder: tmpdir(),
    runtimeVersion: process.versions.node,
    arguments: process.argv.slice(2),
    get userDataFolder() {
      return folders.userDataFolder
    },
    get logsFolder() {
      return folders.logsFolder
    },
    get browserVersion() {
      browserVersion ||= readLastBrowserVersion(folders.userDataFolder)
      return browserVersion
    },
    get systemLocale() {
      systemLocale ??= readSystemLocale()
      return systemLocale
    },
    moveFolders: ({ userDataFolder, logsFolder }) => {
      folders = { userDataFolder, logsFolder }
    },
    noteBrowserVersion: version => {
      browserVersion = version.slice(version.indexOf('/') + 1)
    },
  }
}

const usualFolders = ({ platform, variables, homeFolder }: Machine, name: string) => {
  if (platform === 'darwin')
    return {
      userDataFolder: join(homeFolder, 'Library/Application Support', name),
      logsFolder: join(homeFolder, 'Library/Logs', name),
    }
  const settings =
    platform === 'win32'
      ? variables.APPDATA || join(homeFolder, 'AppData/Roaming')
      : variables.XDG_CONFIG_HOME || join(homeFolder, '.config')
  return { userDataFolder: join(settings, name), logsFolder: join(settings, name, 'logs') }
}

/** Reads the version that the browser has left in its folder. */
const readLastBrowserVersion = (userDataFolder: string): string => {
  const file = join(userDataFolder, 'browser', 'Last Version')
  return existsSync(file) ? readFileSync(file, 'utf8').trim() : ''
}

const readManifest = (file: string): Readonly<{ name: string; isPackaged: boolean }> => {
  const manifest = JSON.parse(readFileSync(file, 'utf8'))
  return { name: manifest.productName ?? manifest.name, isPackaged: Number(manifest.config?.buildTime) > 0 }
}

export const appFacts = createAppFacts()
