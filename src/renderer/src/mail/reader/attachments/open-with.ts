// The applications that a file can be opened with. What was used last for a kind of file is remembered by the main
// process, for all windows.

import { ref, shallowRef } from 'vue'
import { callMain, IPC_UNAVAILABLE, readFromMain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'
import type { AttachmentRequest, OpenWithChoice } from '#shared/types/attachment-requests.ts'

/** An application's path; null for the system's default. */
export type OpenWithPick = string | null

const log = getLogger('AttachmentOpenWith')

export const useAttachmentOpenWith = () => {
  const apps = shallowRef<readonly OpenWithChoice[]>([])
  const supported = ref(['darwin', 'win32'].includes(readFromMain(main => main.platform) ?? ''))
  const isBusy = ref(false)
  /** Empty also after the user has closed the choice of applications. */
  const lastError = ref('')
  /** The file name that `apps` holds for. */
  const loadedFor = ref('')
  let lastLoad = 0
  let lastAsked = ''

  const load = async (filename: string): Promise<void> => {
    const ownLoad = ++lastLoad
    lastAsked = filename
    const answer = await callMain(main => main.mail?.listOpenWithApps({ filename }))
    if (ownLoad !== lastLoad) return
    if (!answer.success && answer.error.code !== IPC_UNAVAILABLE)
      log.error('[AttachmentOpenWith] listOpenWithApps failed', answer.error)
    apps.value = answer.success ? answer.data.apps : []
    supported.value = answer.success && answer.data.supported
    loadedFor.value = filename
  }

  /** With `choose` the user picks an application from the disk. Returns whether the file was opened. */
  const openWith = async (
    target: AttachmentRequest,
    appPath: OpenWithPick,
    choose: boolean,
  ): Promise<boolean> => {
    if (isBusy.value) return false
    isBusy.value = true
    lastError.value = ''
    const answer = await callMain(main => main.mail?.openAttachmentWith({ ...target, appPath, choose }))
    if (answer.success) {
      // The user may be at another file by now.
      if (target.filename === lastAsked) await load(target.filename)
    } else if (answer.error.message !== 'cancelled' && answer.error.code !== IPC_UNAVAILABLE) {
      log.error('[AttachmentOpenWith] openAttachmentWith failed', answer.error)
      lastError.value = answer.error.message || 'open_failed'
    }
    isBusy.value = false
    return answer.success
  }

  return { apps, supported, isBusy, lastError, loadedFor, load, openWith }
}
