// Prints a prepared mail, with a dialog in which the user chooses the printer.

import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { getLogger } from '#main/foundation/logger.ts'
import type { PrintDocument, PrintOutcome } from '#platform/printing/print-window.ts'
import type { ProgramRunner } from '#platform/system/run-program.ts'
import type { PrintResult } from '#shared/types/printing.ts'
import type { PreparedPrint, PreparedPrints } from './prepared-prints.ts'

export type PrintNeeds = Readonly<{
  prints: Pick<PreparedPrints, 'find' | 'dispose'>
  /** Prints with the browser's preview. On macOS the system prints the PDF itself. */
  print: PrintDocument
  programs: Pick<ProgramRunner, 'run'>
  platform: NodeJS.Platform
}>

const PRINTER_LIST_LIMIT_MS = 5000

/** Returns "canceled" when the user has cancelled the dialog, and writes to its error output when the dialog opens. */
const PDF_PRINT_SCRIPT = `
ObjC.import('AppKit')
ObjC.import('Quartz')
function run([path]) {
  const app = $.NSApplication.sharedApplication
  app.setActivationPolicy($.NSApplicationActivationPolicyAccessory)
  const pdf = $.PDFDocument.alloc.initWithURL($.NSURL.fileURLWithPath(path))
  if (pdf.isNil()) throw new Error('The PDF cannot be read')
  const job = pdf.printOperationForPrintInfoScalingModeAutoRotate($.NSPrintInfo.sharedPrintInfo, $.kPDFPrintPageScaleNone, true)
  job.showsPrintPanel = true
  app.activateIgnoringOtherApps(true)
  console.log('dialog')
  return job.runOperation ? 'printed' : 'canceled'
}`

const log = getLogger('main')

/** Never rejects. Removes the print in every case, except when there is no printer: then it can still be saved. */
export const printPreparedEmail = async (
  { prints, print, programs, platform }: PrintNeeds,
  artifactId: string,
  dialogShown: () => void,
): Promise<PrintResult> => {
  const prepared = prints.find(artifactId)
  if (!prepared) return { printed: false, canceled: false }
  if (platform === 'linux' && !(await hasPrinter(programs))) {
    return { printed: false, canceled: false, reason: 'no-printers' }
  }
  try {
    const outcome =
      platform === 'darwin'
        ? await printAsFile(programs, prepared, dialogShown)
        : await print(prepared.document, dialogShown, prepared.unwanted)
    return { printed: outcome === 'printed', canceled: outcome === 'canceled' }
  } catch (error) {
    log.error('[Print] prepared PDF print failed', error)
    return { printed: false, canceled: false, reason: 'print-failed' }
  } finally {
    prints.dispose(artifactId)
  }
}

/** The command also fails when no print service is installed. */
const hasPrinter = async (programs: PrintNeeds['programs']): Promise<boolean> => {
  const list = programs.run('lpstat', ['-e'], { timeoutMs: PRINTER_LIST_LIMIT_MS })
  return (await list.catch(() => '')).trim() !== ''
}

const printAsFile = async (
  programs: PrintNeeds['programs'],
  { pdf, fileName }: PreparedPrint,
  dialogShown: () => void,
): Promise<PrintOutcome> => {
  const folder = await mkdtemp(join(tmpdir(), 'vedovud-print-'))
  try {
    const path = join(folder, fileName)
    await writeFile(path, pdf, { mode: 0o600 })
    return await printPdfWithSystemDialog(programs, path, dialogShown)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

const printPdfWithSystemDialog = async (
  programs: PrintNeeds['programs'],
  path: string,
  dialogShown: () => void,
): Promise<PrintOutcome> => {
  const words = ['-l', 'JavaScript', '-e', PDF_PRINT_SCRIPT, '--', path]
  const printed = await programs.run('/usr/bin/osascript', words, { onErrorOutput: dialogShown })
  return printed.trim() === 'canceled' ? 'canceled' : 'printed'
}
