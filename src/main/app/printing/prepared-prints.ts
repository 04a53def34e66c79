// Keeps mails that are ready to be printed. The preview, the printer and the saved file use the same PDF.

import { randomUUID } from 'node:crypto'
import { getLogger } from '#main/foundation/logger.ts'
import { safeFileName } from '#main/foundation/safe-file-name.ts'
import type { PrintableDocument } from '#platform/printing/printable-document.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { EmailPrintArtifact, EmailPrintRequest } from '#shared/types/printing.ts'

export type PreparedPrint = Readonly<{
  document: PrintableDocument
  pdf: Uint8Array
  /** The name of the file when the PDF is saved. */
  fileName: string
  /** Aborted when the user signs out. */
  unwanted: AbortSignal
}>

type Owner = Pick<PlatformWindow, 'isClosed' | 'on'>
type Kept = PreparedPrint & Readonly<{ owner: Owner }>
type RenderPdf = (document: PrintableDocument) => Promise<Uint8Array>

/** Limits the memory if a window does not dispose of its prints. */
const MOST_KEPT = 5
/** Matches the pages, but not the page tree, whose type is "Pages". */
const PAGE_OBJECT = /\/Type\s*\/Page(?!\w)/g

const log = getLogger('main')

export class PreparedPrints {
  readonly #renderPdf: RenderPdf
  readonly #owners = new WeakSet<Owner>()
  #prints: ReadonlyMap<string, Kept> = new Map()
  /** Replaced at each sign-out. */
  #era = new AbortController()

  constructor(renderPdf: RenderPdf) {
    this.#renderPdf = renderPdf
  }

  /** Rejects when the PDF could not be created, and when it is no longer wanted. */
  async prepareEmailPrint(owner: Owner, request: EmailPrintRequest): Promise<EmailPrintArtifact> {
    const { html, title } = request
    const paper = request.pageSize === 'Letter' ? 'Letter' : 'A4'
    const fileName = nameFile(title)
    // Without a title, the PDF would be called "about:blank".
    const document = { html, title: title.trim() || fileName, paper } as const
    const era = this.#era
    log.info('[Print] canonical PDF load start', { htmlBytes: Buffer.byteLength(html), pageSize: paper })
    const pdf = await this.#renderPdf(document)
    log.info('[Print] canonical PDF ready', { bytes: pdf.byteLength })
    if (owner.isClosed() || era !== this.#era) throw new Error('The print is no longer wanted')

    const artifactId = randomUUID()
    const print = { document, pdf, fileName, owner, unwanted: era.signal }
    this.#prints = new Map([...this.#prints, [artifactId, print] as const].slice(-MOST_KEPT))
    this.#watch(owner)
    return { artifactId, pdfBase64: Buffer.from(pdf).toString('base64'), pageCount: countPages(pdf) }
  }

  find(artifactId: string): PreparedPrint | undefined {
    return this.#prints.get(artifactId)
  }

  /** Does nothing for an unknown id. */
  dispose(artifactId: string): void {
    this.#keep(([id]) => id !== artifactId)
  }

  /** Also cancels prints that are being prepared or printed. */
  disposeAll(): void {
    this.#era.abort()
    this.#era = new AbortController()
    this.#prints = new Map()
  }

  /** Watches the window once for all of its prints, because each change in the preview prepares a new one. */
  #watch(owner: Owner): void {
    if (this.#owners.has(owner)) return
    this.#owners.add(owner)
    owner.on('closed', () => this.#keep(([, print]) => print.owner !== owner))
  }

  #keep(isWanted: (entry: readonly [id: string, print: Kept]) => boolean): void {
    this.#prints = new Map([...this.#prints].filter(isWanted))
  }
}

const countPages = (pdf: Uint8Array): number =>
  Math.max(1, Buffer.from(pdf).toString('latin1').match(PAGE_OBJECT)?.length ?? 0)

/** Replaces slashes, so that a subject such as "Offer 10/26" keeps all of its words. */
const nameFile = (title: string): string => `${safeFileName(title.replace(/[/\\]/g, '_')) || 'email'}.pdf`
