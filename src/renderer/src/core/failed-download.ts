import type { IpcResult } from '#shared/types/ipc-result.ts'
import { i18n } from './i18n/i18n.ts'
import { showToast, withdrawFailure } from './toasts.ts'

/**
 * The main process asks where to save the file. A dialog that the user closes is no failure. The notice about a file
 * stays when another one is saved.
 */
export const reportFailedDownload = async (
  fileId: string,
  download: Promise<IpcResult<unknown>>,
): Promise<void> => {
  const attempt = `download ${fileId}`
  withdrawFailure(attempt)
  const answer = await download
  if (answer.success || answer.error.message === 'cancelled') return
  const logKey = 'agent.qev.downloadFailed'
  showToast({ tone: 'error', text: i18n.global.t(logKey), logKey, attempt })
}
