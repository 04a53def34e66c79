// Finds the installation. A build for users is a folder with the program in `app/` and the launcher beside it. When it
// is installed, that folder is one of `versions/`, and the link `current` beside these leads to the one that starts
// next.

import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

export type Launcher = Readonly<{
  path: string
  /** Whether the build is installed. The path then stays the same for other versions. */
  isInstalled: boolean
}>

export const VERSION_FOLDER = join(import.meta.dirname, '../../../..')

export const installationFolderOf = (homeFolder: string): string => join(dataHomeOf(homeFolder), 'vedovud')

/** Returns the folder in which the programs of a Linux user keep their data. */
export const dataHomeOf = (homeFolder: string): string =>
  process.env.XDG_DATA_HOME || join(homeFolder, '.local/share')

/** Returns the launcher of this build. A run from source has none. */
export const findLauncher = (): Launcher | undefined => {
  const versions = dirname(VERSION_FOLDER)
  const installed = join(dirname(versions), 'current/vedovud')
  if (basename(versions) === 'versions' && existsSync(installed))
    return { path: installed, isInstalled: true }
  const path = join(VERSION_FOLDER, 'vedovud')
  return existsSync(path) ? { path, isInstalled: false } : undefined
}
