/*
 * Drives onPrintEmail of an opened workspace while the calls to the main process are intercepted,
 * and judges it by the toasts shown and the calls recorded. The first test walks through a table
 * of answers to printing and saving. The second holds one print job open and pushes wait events at
 * it, to see which of them show or remove the notice.
 */
import { expect, test } from 'vitest'
import { dismissAllToasts } from '#renderer/core/toasts.ts'
import type { PdfSaveResult, PrintResult } from '#shared/types/printing.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'

const FAILED = ['The message could not be printed.']
const ok = <Data>(data: Data) => ({ success: true, data })
const refused = { success: false, error: { message: 'No such artifact' } }
const noPrinter: PrintResult = { printed: false, canceled: false, reason: 'no-printers' }
const [saved, notSaved]: PdfSaveResult[] = [{ saved: true }, { saved: false, canceled: true }]

test('only a certain failure is reported, and without a printer the message is saved', async () => {
  const { main, workspace } = await openWorkspace()
  // Each row holds the answer to printEmail, the answer to saveEmailPdf and the expected toasts. A
  // row without a saving answer also demands that no save is asked for.
  for (const [printing, saving, texts] of [
    [ok({ printed: true, canceled: false })],
    [ok({ printed: false, canceled: true })],
    [ok({ printed: false, canceled: false, reason: 'print-failed' }), undefined, FAILED],
    [refused, undefined, FAILED],
    [ok(noPrinter), ok(saved)],
    [ok(noPrinter), ok(notSaved)],
    [ok(noPrinter), refused, FAILED],
  ] as const) {
    // Recorded calls pile up over the rows, so only those after this count belong to the current
    // one.
    const savesBefore = main.callsOf('saveEmailPdf').length
    main.intercept('printEmail', () => printing)
    main.intercept('saveEmailPdf', () => saving)
    await workspace.onPrintEmail('a1')
    expect(main.toastTexts(), JSON.stringify([printing, saving])).toEqual(texts ?? [])
    expect(main.callsOf('saveEmailPdf').slice(savesBefore)).toEqual(saving ? [{ artifactId: 'a1' }] : [])
    dismissAllToasts()
  }
})

test('a notice is shown while the print dialog is slow, and only for its own job', async () => {
  const { main, workspace } = await openWorkspace()
  // Keeps printEmail unanswered, so that the job is still running while the events are pushed.
  const ending = Promise.withResolvers<void>()
  main.intercept('printEmail', async () => {
    await ending.promise
    return ok({ printed: false, canceled: true })
  })
  const printing = workspace.onPrintEmail('a1')
  // The job id is made inside onPrintEmail and can only be read from the recorded call.
  await expect.poll(() => main.callsOf('printEmail')).toHaveLength(1)
  const [{ jobId }] = main.callsOf('printEmail') as [{ jobId: string }]
  // Job, phase and the number of notices expected afterwards. A repeated wait adds no second
  // notice, and another job's event changes nothing. The last step leaves a notice up, which the
  // end of the job must remove.
  const steps = [
    ['another', 'waiting', 0],
    [jobId, 'waiting', 1],
    [jobId, 'waiting', 1],
    ['another', 'shown', 1],
    [jobId, 'shown', 0],
    [jobId, 'waiting', 1],
  ] as const
  for (const [job, phase, notices] of steps) {
    main.push('onPrintDialogWait', { jobId: job, phase })
    expect(main.toastTexts()).toHaveLength(notices)
  }
  ending.resolve()
  await printing
  expect(main.toastTexts()).toEqual([])
})
