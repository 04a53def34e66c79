import type { PDFDocumentLoadingTask, PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist'
import workerAddress from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url'

/** Opens a PDF. Release it with `releasePdf`. */
export const openPdf = async (data: Uint8Array): Promise<PDFDocumentProxy> => {
  // The usual build needs a newer browser than the oldest that may draw the windows, where each page would stay white.
  const { getDocument, GlobalWorkerOptions } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  GlobalWorkerOptions.workerSrc = workerAddress
  const task = getDocument({ data, BinaryDataFactory })
  try {
    return await task.promise
  } catch (error) {
    endTask(task)
    throw error
  }
}

/** Ends the worker of a document. Each document has one, also when it could not be opened. */
const endTask = (task: PDFDocumentLoadingTask): void => {
  task.destroy().catch(() => {})
}

/** Loads fonts and the like when a document asks for them, as few do. */
class BinaryDataFactory {
  async fetch({ filename }: Readonly<{ filename: string }>): Promise<Uint8Array> {
    const { readPdfData } = await import('./pdf-data.ts')
    return readPdfData(filename)
  }
}

export const releasePdf = (pdf: PDFDocumentProxy | null): void => {
  if (pdf) endTask(pdf.loadingTask)
}

type Sheet = Readonly<{
  displayWidth: number
  /** The limit of its size. A larger page is drawn coarser, before the window runs out of memory. */
  mostPixels: number
}>

/** Draws a page as sharp as the display. The styles of the canvas make it as wide as it is shown. */
export const drawPdfPage = async (
  page: PDFPageProxy,
  canvas: HTMLCanvasElement,
  { displayWidth, mostPixels }: Sheet,
): Promise<void> => {
  const { width, height } = page.getViewport({ scale: 1 })
  const displayedPixels = displayWidth ** 2 * (height / width)
  const pixelRatio = Math.min(window.devicePixelRatio || 1, Math.sqrt(mostPixels / displayedPixels))
  const viewport = page.getViewport({ scale: (displayWidth / width) * pixelRatio })
  canvas.width = Math.ceil(viewport.width)
  canvas.height = Math.ceil(viewport.height)
  canvas.style.aspectRatio = `${width} / ${height}`
  const context = canvas.getContext('2d', { alpha: false })
  if (!context) throw new Error('No room to draw')
  // Without transparency an empty canvas is black.
  context.fillStyle = '#ffffff'
  context.fillRect(0, 0, canvas.width, canvas.height)
  await page.render({ canvas, canvasContext: context, viewport }).promise
}
