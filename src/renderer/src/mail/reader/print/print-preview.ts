// Prepares the message for printing. The main process makes one PDF, which is previewed, printed or saved.

import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { getDocumentPart } from '#renderer/core/html/dom-access.ts'
import { getEmailThemeColors } from '#renderer/core/html/email-colors.ts'
import { getDateTimeFormat, i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { showToast } from '#renderer/core/toasts.ts'
import { parseContact } from '#shared/mail/recipients.ts'
import type { EmailPrintArtifact } from '#shared/types/printing.ts'
import { findBodyRoot } from '../body/frame-listeners.ts'
import type { OpenEmail } from '../detail-types.ts'
import { buildPrintDocument, type PageSize, type PrintHeaderRow } from './print-document.ts'

type PrintedMessage = Readonly<{
  detail: OpenEmail
  /** The document of the reading frame. */
  getDocument: () => Document | null
}>

type PreviewHost = Readonly<{
  close(): void
  /** Prints the document. The host has to dispose of it. */
  print(artifactId: string): void
}>

const log = getLogger('MailDetailPanel')
const { t } = i18n.global

/** Closing the preview ends its scope, and disposes of the prepared document. */
export const usePrintPreview = (message: PrintedMessage, host: PreviewHost) => {
  const printPageSize = ref<PageSize>('A4')
  const includeHeaderInPrint = ref(true)
  const printPreviewLoading = ref(false)
  const hasFailed = ref(false)
  const artifact = shallowRef<EmailPrintArtifact | null>(null)
  const printSaving = ref(false)
  /** Rises with every preparation, so that a late answer is recognised. */
  let printPrepareToken = 0

  const takeArtifact = (): string | undefined => {
    const artifactId = artifact.value?.artifactId
    artifact.value = null
    return artifactId
  }

  const preparePrintPreview = async (): Promise<void> => {
    const token = ++printPrepareToken
    dispose(takeArtifact())
    while (isStillLoading(message.getDocument())) {
      printPreviewLoading.value = true
      await new Promise(requestAnimationFrame)
      if (token !== printPrepareToken) return
    }
    const pageSize = printPageSize.value
    const html = buildRenderedPrintHtml(message, { pageSize, includeHeader: includeHeaderInPrint.value })
    printPreviewLoading.value = html !== ''
    hasFailed.value = html === ''
    if (!html) return
    const request = { html, title: message.detail.subject, pageSize }
    const preparation = await callMain(main => main.mail?.prepareEmailPrint(request))
    if (token !== printPrepareToken) {
      if (preparation.success) dispose(preparation.data.artifactId)
      return
    }
    printPreviewLoading.value = false
    if (preparation.success) artifact.value = preparation.data
    else {
      hasFailed.value = true
      log.error('[MailDetailPanel] print preview failed', preparation.error)
    }
  }

  const confirmPrint = (): void => {
    if (printSaving.value) return
    const artifactId = takeArtifact()
    if (!artifactId) return
    host.close()
    host.print(artifactId)
  }

  const savePrintPdf = async (): Promise<void> => {
    const artifactId = artifact.value?.artifactId
    if (!artifactId || printSaving.value) return
    printSaving.value = true
    const logKey = 'mail.print.saveFailed'
    const saving = await callMain(main => main.mail?.saveEmailPdf({ artifactId }))
    host.close()
    if (!saving.success) {
      log.error('[MailDetailPanel] save as PDF failed', saving.error)
      showToast({ tone: 'error', text: t(logKey), logKey })
    } else if (saving.data.saved)
      showToast({ tone: 'success', text: t('mail.print.savedPdf'), logKey: 'mail.print.savedPdf' })
  }

  watch([printPageSize, includeHeaderInPrint], preparePrintPreview, { immediate: true })
  onScopeDispose(() => {
    printPrepareToken++
    // A document that is being saved is dropped by the main process afterwards.
    if (!printSaving.value) dispose(takeArtifact())
  })

  return {
    printPageSize,
    includeHeaderInPrint,
    printPreviewLoading,
    hasFailed,
    artifact,
    printSaving,
    preparePrintPreview,
    confirmPrint,
    savePrintPdf,
  }
}

const dispose = (artifactId: string | undefined): void => {
  if (artifactId) void callMain(main => main.mail?.disposeEmailPrint({ artifactId }))
}

/** Whether the frame is still loading. It gets the whole message at once, after that. */
const isStillLoading = (shown: Document | null): boolean => shown !== null && !findBodyRoot(shown)

/** Builds the printed HTML. Empty while the frame has no message. */
const buildRenderedPrintHtml = (
  { detail, getDocument }: PrintedMessage,
  options: Readonly<{ pageSize: PageSize; includeHeader: boolean }>,
): string => {
  const shown = getDocument()
  if (!shown || !findBodyRoot(shown)) return ''
  const root = getDocumentPart(shown, 'documentElement')
  return buildPrintDocument({
    ...options,
    subject: detail.subject,
    renderedBodyDoc: root.outerHTML,
    headerRows: buildPrintHeaderRows(detail),
    dateText: formatPrintDate(detail.date),
    dateLabel: t('mail.print.date'),
    surfaceColor: getEmailThemeColors(root.dataset.theme === 'dark').surface,
  })
}

/** The header of the printed message. Without Bcc, as others may read the paper. */
const buildPrintHeaderRows = ({ from, to, cc }: OpenEmail): readonly PrintHeaderRow[] => [
  { label: t('mail.print.from'), contacts: from?.trim() ? [parseContact(from)] : [], isFrom: true },
  { label: t('mail.print.to'), contacts: (to ?? []).map(parseContact), isFrom: false },
  { label: t('mail.print.cc'), contacts: (cc ?? []).map(parseContact), isFrom: false },
]

const formatPrintDate = (date: string): string => {
  const time = Date.parse(date)
  if (Number.isNaN(time)) return ''
  return getDateTimeFormat(uiLocale(), {
    weekday: 'long',
    day: 'numeric',
    month: 'long',
    year: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  }).format(time)
}
