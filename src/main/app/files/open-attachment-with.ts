import { existsSync } from 'node:fs'
import { fileExtension } from '#main/foundation/safe-file-name.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { t } from '#main/foundation/translations.ts'
import type { DialogParent, FileDialogs } from '#platform/system/file-dialogs.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { OpenWithChoice } from '#shared/types/attachment-requests.ts'
import type { OpenWithApp } from '#shared/types/user-config.ts'
import type { LaunchNeeds } from './launch-file.ts'
import { appPickerOptions, describeApp, launchWithApp, supportsOpenWith } from './open-with.ts'

type OpenNeeds = LaunchNeeds & Readonly<{ fileDialogs: Pick<FileDialogs, 'chooseFile'> }>

/** Without a program, the system's is used from now on. */
type AppChoice = Readonly<{ choose: boolean; appPath: string | undefined }>

export type OpenedFile = Readonly<{ path: string; app: OpenWithChoice | null }>

const BUNDLE_PICKER = `on run {promptText, startPath}
  set chosen to choose file with prompt promptText of type {"com.apple.application-bundle"} default location (POSIX file startPath)
  return POSIX path of chosen
end run`
const CANCELLED_BY_USER = '(-128)'

/** `stage` writes the file and returns its path. Null when the user chooses no program. */
export const openAttachmentWith = async (
  needs: OpenNeeds,
  window: DialogParent,
  choice: AppChoice,
  stage: () => Promise<string>,
): Promise<OpenedFile | null> => {
  const { platform, config, shell, programs } = needs
  if (!supportsOpenWith(platform)) throw new Error('openWith: unsupported platform')
  const app = choice.choose ? await pickApp(needs, window) : findApp(needs, choice.appPath)
  if (app === null) return null

  const path = await stage()
  const extension = fileExtension(path)
  const noteUse = (mode: string) =>
    trackEvent('attachment_open_with_used', { mode, file_ext: extension || 'none' })
  if (!app) {
    config.clearOpenWithForExtension(extension)
    await shell.openFile(path)
    noteUse('system_default')
    return { path, app: null }
  }
  await launchWithApp(platform, app.path, path, programs)
  config.rememberOpenWithApp(extension, app)
  noteUse(choice.choose ? 'chosen' : 'remembered')
  return { path, app: { ...app, preferred: extension !== '' } }
}

const pickApp = async (
  { platform, programs, fileDialogs }: OpenNeeds,
  window: DialogParent,
): Promise<OpenWithApp | null> => {
  const isWindows = platform === 'win32'
  const label = t(isWindows ? 'main.dialog.filterPrograms' : 'main.dialog.filterApplications')
  const title = t('main.dialog.chooseApplication')
  const options = appPickerOptions(platform, label)
  const confirmLabel = t('main.dialog.chooseApplicationConfirm')
  const path = isWindows
    ? await fileDialogs.chooseFile({ title, confirmLabel, ...options }, window)
    : await pickBundle(programs, title, options.startFolder)
  return path === null ? null : describeApp(path)
}

/**
 * Uses the system's own dialog, because a program on macOS is a folder, which a browser would accept only as an
 * archive.
 */
const pickBundle = async (
  programs: LaunchNeeds['programs'],
  title: string,
  startFolder: string,
): Promise<string | null> => {
  try {
    const path = await programs.run('osascript', ['-e', BUNDLE_PICKER, title, startFolder])
    return path.trim().replace(/\/$/, '')
  } catch (error) {
    if (messageOf(error).includes(CANCELLED_BY_USER)) return null
    throw error
  }
}

const findApp = ({ config }: OpenNeeds, appPath: string | undefined): OpenWithApp | undefined => {
  if (!appPath) return undefined
  if (existsSync(appPath)) return describeApp(appPath)
  config.forgetOpenWithApp(appPath)
  throw new Error('openWith: application no longer installed')
}
