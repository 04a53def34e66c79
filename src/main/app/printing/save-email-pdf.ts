/*
 * Asks the user for a path and writes the PDF of a prepared print there. The print is looked up by
 * its id before the dialog and again after it, and is disposed of at the end, so an id serves for
 * one attempt.
 */
import { getLogger } from '#main/foundation/logger.ts'
import { t } from '#main/foundation/translations.ts'
import type { DialogParent, FileDialogs } from '#platform/system/file-dialogs.ts'
import type { PdfSaveResult } from '#shared/types/printing.ts'
import { writeWholeFile } from '../files/write-whole-file.ts'
import type { PreparedPrints } from './prepared-prints.ts'

export type PdfSaveNeeds = Readonly<{
  prints: Pick<PreparedPrints, 'find' | 'dispose'>
  fileDialogs: Pick<FileDialogs, 'chooseSavePath'>
}>

const log = getLogger('main')

/** Saves a print, and removes it in every case. */
export const saveEmailPdf = async (
  { prints, fileDialogs }: PdfSaveNeeds,
  window: DialogParent,
  artifactId: string,
): Promise<PdfSaveResult> => {
  // Looks the print up at each call, so a removal in the meantime is noticed and ends in an error
  // instead of a file.
  const requirePrint = () => {
    const print = prints.find(artifactId)
    if (!print) throw new Error('saveEmailPdf: artifact not found')
    return print
  }
  try {
    const { fileName } = requirePrint()
    const filter = { name: t('main.dialog.filterPdf'), extensions: ['pdf'] }
    const path = await fileDialogs.chooseSavePath(
      { title: t('main.dialog.saveEmailPdf'), fileName, filter },
      window,
    )
    // Cancelling is a normal result, not an error, but `finally` still removes the print.
    if (path === null) return { saved: false, canceled: true }
    // The user may have signed out while the dialog was open.
    await writeWholeFile(path, requirePrint().pdf)
    return { saved: true }
  } catch (error) {
    log.error('[Print] saveEmailPdf failed', error)
    throw error
  } finally {
    prints.dispose(artifactId)
  }
}
