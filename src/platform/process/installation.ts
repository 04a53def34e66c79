// A build for users lies in a folder of its own: `app/` with the program, and the launcher beside it. Installed, that folder
// is one of `versions/`, and the link `current` beside these leads to the one that starts next.

import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

export type Launcher = Readonly<{
  path: string
  /** Such a path stays the same when another version is installed. */
  isInstalled: boolean
}>

export const VERSION_FOLDER = join(import.meta.dirname, '../../../..')

export const installationFolderOf = (homeFolder: string): string => join(dataHomeOf(homeFolder), 'vedovud')

/** Where the programs of a Linux user keep what belongs to them. */
export const dataHomeOf = (homeFolder: string): string =>
  process.env.XDG_DATA_HOME || join(homeFolder, '.local/share')

/** What starts this build. A run from source has none. */
export const findLauncher = (): Launcher | undefined => {
  const versions = dirname(VERSION_FOLDER)
  const installed = join(dirname(versions), 'current/vedovud')
  if (basename(versions) === 'versions' && existsSync(installed))
    return { path: installed, isInstalled: true }
  const path = join(VERSION_FOLDER, 'vedovud')
  return existsSync(path) ? { path, isInstalled: false } : undefined
}
