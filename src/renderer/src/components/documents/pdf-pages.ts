import type { PDFDocumentLoadingTask, PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist'
import workerAddress from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url'

/** Release it with `releasePdf`. */
export const openPdf = async (data: Uint8Array): Promise<PDFDocumentProxy> => {
  // The other build needs a browser newer than the oldest that may draw the windows, and would leave each page white there.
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

/** Each document has a thread of its own, also one that could not be opened. */
const endTask = (task: PDFDocumentLoadingTask): void => {
  task.destroy().catch(() => {})
}

/** Few documents need such data, so it is loaded when one asks for it. */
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
  /** Beyond it the page gets coarser, before the window runs out of memory. */
  mostPixels: number
}>

/** As sharp as the display. The styles of the canvas make it as wide as it is shown. */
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
