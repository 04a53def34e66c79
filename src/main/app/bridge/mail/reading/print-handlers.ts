/*
 * Prepares a message for printing, then prints it, saves it as a PDF or disposes of it.
 * Preparation comes first, and the later calls name the prepared print by its artifactId. While
 * the system dialog is slow to open, the window that asked is sent a notice, which is always ended
 * again.
 */
import type { PreparedPrints } from '#main/app/printing/prepared-prints.ts'
import { saveEmailPdf } from '#main/app/printing/save-email-pdf.ts'
import { type PrintNeeds, printPreparedEmail } from '#main/app/printing/system-print.ts'
import type { FileDialogs } from '#platform/system/file-dialogs.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { textOf } from '#shared/outside-values.ts'
import type { PrintDialogWait } from '#shared/types/printing.ts'
import { answer } from '../../envelope.ts'
import { pushEvent } from '../../push-event.ts'
import type { HandlersOf } from '../../registrar.ts'
import { requireText } from '../mail-calls.ts'

export type PrintServices = Readonly<{
  preparedPrints: PreparedPrints
  printing: Omit<PrintNeeds, 'prints'>
  fileDialogs: FileDialogs
}>

/** If the dialog opens sooner, no notice is shown. */
const NOTICE_DELAY_MS = 1500

export const printHandlers = ({ preparedPrints: prints, printing, fileDialogs }: PrintServices) =>
  ({
    // Reading html first also guards the next two fields: requireText throws if the request is
    // missing.
    prepareEmailPrint: (window, request) =>
      answer(() =>
        prints.prepareEmailPrint(window, {
          html: requireText(request?.html),
          title: textOf(request.title),
          pageSize: textOf(request.pageSize),
        }),
      ),
    printEmail: (window, request) =>
      answer(async () => {
        const notice = announceSlowDialog(window, textOf(request?.jobId))
        try {
          return await printPreparedEmail({ ...printing, prints }, requireText(request?.artifactId), () =>
            notice.end('shown'),
          )
        } finally {
          // Covers a failure before the dialog opened. If it was shown, the notice has ended
          // already and this call does nothing.
          notice.end('settled')
        }
      }),
    saveEmailPdf: (window, request) =>
      answer(() => {
        const artifactId = textOf(request?.artifactId)
        if (!artifactId) throw new Error('saveEmailPdf: missing artifactId')
        return saveEmailPdf({ prints, fileDialogs }, window, artifactId)
      }),
    disposeEmailPrint: (_window, request) => answer(() => prints.dispose(textOf(request?.artifactId))),
  }) satisfies Partial<HandlersOf<'mail'>>

/**
 * Pushes the phases of one print job to its window. A dialog that opens after 2000 ms gives
 * "waiting" at 1500 and "shown" at 2000; one that opens after 500 ms gives no push.
 */
const announceSlowDialog = (window: PlatformWindow, jobId: string) => {
  let isAnnounced = false
  const push = (phase: PrintDialogWait['phase']) =>
    pushEvent([window], 'mail', 'onPrintDialogWait', { jobId, phase })
  const timer = setTimeout(() => {
    isAnnounced = true
    push('waiting')
  }, NOTICE_DELAY_MS)
  return {
    /** Only the first call counts. */
    end(phase: 'shown' | 'settled'): void {
      clearTimeout(timer)
      // An end without a "waiting" before it would mean nothing to the window, so it is not sent.
      if (isAnnounced) push(phase)
      isAnnounced = false
    },
  }
}
