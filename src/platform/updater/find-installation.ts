import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { appFacts } from '../process/app-facts.ts'
import { findLauncher, installationFolderOf, VERSION_FOLDER } from '../process/installation.ts'
import type { FindInstallation } from './updater-types.ts'

/**
 * Finds the installation that is updated. A run from source has none: for developers, its updates go to where a user's
 * would.
 */
export const findInstallation: FindInstallation = isDevelopment => {
  const { config } = JSON.parse(readFileSync(join(import.meta.dirname, '../../../package.json'), 'utf8'))
  const updateKey = config?.updateKey ?? ''
  if (appFacts.isPackaged && findLauncher()?.isInstalled)
    return { folder: dirname(dirname(VERSION_FOLDER)), updateKey }
  return isDevelopment && !appFacts.isPackaged
    ? { folder: installationFolderOf(appFacts.homeFolder), updateKey }
    : undefined
}
