// Sends the document that the reading pane has prepared to the printer, or saves it to a file where there is no
// printer. A success is not reported: the system does not tell whether the job has reached the printer.

import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { PrintDialogWait } from '#shared/types/printing.ts'
import type { WorkspaceContext } from '../workspace-context.ts'

export const createPrintAction = ({ log }: WorkspaceContext) => {
  const user = useUserScope()
  const { toasts, dismiss } = useAppToast()

  const showWaiting = (): string => {
    const logKey = 'mail.toast.printWaiting'
    return user.showToast({ text: i18n.global.t(logKey), logKey, duration: 0 })
  }

  /** Shows a notice while the system's print dialog is slow to open. */
  const announceWaiting = (jobId: string): (() => void) => {
    let noticeId = ''
    const end = () => dismiss(noticeId)
    const onWait = (wait: PrintDialogWait): void => {
      if (wait.jobId !== jobId) return
      if (wait.phase !== 'waiting') end()
      else if (!toasts.value.some(({ id }) => id === noticeId)) noticeId = showWaiting()
    }
    const stop = user.listen(main => main.mail?.onPrintDialogWait(onWait))
    return () => {
      stop()
      end()
    }
  }

  /** Returns the reason of a failure. Undefined after a success, and when the user has closed a dialog. */
  const printOrSave = async (artifactId: string, jobId: string): Promise<string | undefined> => {
    const printing = await callMain(main => main.mail?.printEmail({ artifactId, jobId }))
    if (!printing.success) return printing.error.message
    const { printed, canceled, reason } = printing.data
    if (reason !== 'no-printers') return printed || canceled ? undefined : (reason ?? 'unknown')
    const saving = await callMain(main => main.mail?.saveEmailPdf({ artifactId }))
    return saving.success ? undefined : saving.error.message
  }

  return {
    async onPrintEmail(artifactId: string): Promise<void> {
      if (!artifactId) return
      const isSameUser = user.fence()
      const tellFailure = user.prepareFailure()
      const jobId = `print-${Date.now()}-${Math.random().toString(36).slice(2, 10)}`
      const endWaiting = announceWaiting(jobId)
      const failure = await printOrSave(artifactId, jobId)
      endWaiting()
      if (failure === undefined || !isSameUser()) return
      log.error(`print failed: ${failure}`)
      tellFailure('mail.toast.printFailed')
    },
  }
}
