import { existsSync } from 'node:fs'
import { fileExtension } from '#main/foundation/safe-file-name.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { t } from '#main/foundation/translations.ts'
import type { DialogParent, FileDialogs } from '#platform/system/file-dialogs.ts'
import type { OpenWithChoice } from '#shared/types/attachment-requests.ts'
import type { OpenWithApp } from '#shared/types/user-config.ts'
import type { LaunchNeeds } from './launch-file.ts'
import { appPickerOptions, describeApp, launchWithApp, supportsOpenWith } from './open-with.ts'

type OpenNeeds = LaunchNeeds & Readonly<{ fileDialogs: Pick<FileDialogs, 'chooseFile'> }>

/** Without a program, the system's is taken from now on. */
type Wish = Readonly<{ choose: boolean; appPath: string | undefined }>

export type OpenedFile = Readonly<{ path: string; app: OpenWithChoice | null }>

/** `stage` writes the file and answers its path. Null when the user picks no program. */
export const openAttachmentWith = async (
  needs: OpenNeeds,
  window: DialogParent,
  wish: Wish,
  stage: () => Promise<string>,
): Promise<OpenedFile | null> => {
  const { platform, config, shell, programs } = needs
  if (!supportsOpenWith(platform)) throw new Error('openWith: unsupported platform')
  const app = wish.choose ? await pickApp(needs, window) : findApp(needs, wish.appPath)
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
  noteUse(wish.choose ? 'chosen' : 'remembered')
  return { path, app: { ...app, preferred: extension !== '' } }
}

const pickApp = async ({ platform, fileDialogs }: OpenNeeds, window: DialogParent) => {
  const filterKey = platform === 'win32' ? 'filterPrograms' : 'filterApplications'
  const path = await fileDialogs.chooseFile(
    {
      title: t('main.dialog.chooseApplication'),
      confirmLabel: t('main.dialog.chooseApplicationConfirm'),
      ...appPickerOptions(platform, t(`main.dialog.${filterKey}`)),
    },
    window,
  )
  return path === null ? null : describeApp(path)
}

const findApp = ({ config }: OpenNeeds, appPath: string | undefined): OpenWithApp | undefined => {
  if (!appPath) return undefined
  if (existsSync(appPath)) return describeApp(appPath)
  config.forgetOpenWithApp(appPath)
  throw new Error('openWith: application no longer installed')
}
