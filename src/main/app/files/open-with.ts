// Opens files with the program that the user has chosen for their type. Only Windows and macOS have this choice;
// elsewhere the system decides.

import { parse, resolve } from 'node:path'
import type { OpenDialogOptions } from '#platform/system/file-dialogs.ts'
import type { ProgramRunner } from '#platform/system/run-program.ts'
import type { OpenWithChoice } from '#shared/types/attachment-requests.ts'
import type { OpenWithApp } from '#shared/types/user-config.ts'

type IsInstalled = (appPath: string) => boolean

export type LaunchPlan =
  | Readonly<{ via: 'remembered'; app: OpenWithApp }>
  /** `staleApp` is the chosen program if it does not exist any more. */
  | Readonly<{ via: 'system_default'; staleApp: string | null }>

export const supportsOpenWith = (platform: NodeJS.Platform): boolean =>
  platform === 'win32' || platform === 'darwin'

/** Returns the program with the name that its user knows: without the folder and the extension. */
export const describeApp = (path: string): OpenWithApp => ({
  path,
  name: parse(path.replaceAll('\\', '/')).name,
})

export const resolveLaunchPlan = (
  platform: NodeJS.Platform,
  boundPath: string | undefined,
  isInstalled: IsInstalled,
): LaunchPlan => {
  if (!boundPath || !supportsOpenWith(platform)) return { via: 'system_default', staleApp: null }
  if (isInstalled(boundPath)) return { via: 'remembered', app: describeApp(boundPath) }
  return { via: 'system_default', staleApp: boundPath }
}

export const appPickerOptions = (
  platform: NodeJS.Platform,
  filterLabel: string,
): Pick<OpenDialogOptions, 'startFolder' | 'filter'> =>
  platform === 'win32'
    ? {
        startFolder: process.env.ProgramFiles || 'C:\\Program Files',
        filter: { name: filterLabel, extensions: ['exe'] },
      }
    : { startFolder: '/Applications', filter: { name: filterLabel, extensions: ['app'] } }

/** Resolves when the program has started. */
export const launchWithApp = async (
  platform: NodeJS.Platform,
  appPath: string,
  filePath: string,
  programs: ProgramRunner,
): Promise<void> => {
  // A full path is never mistaken for an option.
  const file = resolve(filePath)
  if (platform === 'darwin') await programs.run('open', ['-a', appPath, file])
  else await programs.start(appPath, [file])
}

/** Returns the programs for the menu, including the one for this type of file. */
export const buildMenuApps = (
  remembered: readonly OpenWithApp[],
  boundPath: string | undefined,
  isInstalled: IsInstalled,
): readonly OpenWithChoice[] => {
  const installed = remembered.filter(({ path }) => isInstalled(path))
  const isMissing = boundPath && !installed.some(({ path }) => path === boundPath) && isInstalled(boundPath)
  const apps = isMissing ? [describeApp(boundPath), ...installed] : installed
  return apps.map(({ path, name }) => ({ path, name, preferred: path === boundPath }))
}
