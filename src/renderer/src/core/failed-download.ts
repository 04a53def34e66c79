import type { IpcResult } from '#shared/types/ipc-result.ts'
import { i18n } from './i18n/i18n.ts'
import { showToast } from './toasts.ts'

/** Tells the user when a download has failed. Closing the dialog that asks where to save the file is no failure. */
export const reportFailedDownload = async (download: Promise<IpcResult<unknown>>): Promise<void> => {
  const answer = await download
  if (answer.success || answer.error.message === 'cancelled') return
  const logKey = 'agent.qev.downloadFailed'
  showToast({ tone: 'error', text: i18n.global.t(logKey), logKey })
}
