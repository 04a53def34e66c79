// Lists the applications for a file, and opens it with one. The main process remembers the last choice for each type.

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
  /** The last error. Empty also after the user has cancelled the choice of an application. */
  const lastError = ref('')
  /** The file name that `apps` belongs to. */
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

  /** Opens a file, and returns whether it was opened. With `choose` the user picks an application from the disk. */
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
      // The user may have gone on to another file by now.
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
