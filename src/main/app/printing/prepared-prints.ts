// Mails that are ready for paper. The preview shows, the printer gets and the disk stores the same PDF.

import { randomUUID } from 'node:crypto'
import { getLogger } from '#main/foundation/logger.ts'
import { safeFileName } from '#main/foundation/safe-file-name.ts'
import type { PrintableDocument } from '#platform/printing/printable-document.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { EmailPrintArtifact, EmailPrintRequest } from '#shared/types/printing.ts'

export type PreparedPrint = Readonly<{
  document: PrintableDocument
  pdf: Uint8Array
  /** For the file that it is saved in. */
  fileName: string
  /** Its user signs out. */
  unwanted: AbortSignal
}>

type Owner = Pick<PlatformWindow, 'isClosed' | 'on'>
type Kept = PreparedPrint & Readonly<{ owner: Owner }>
type RenderPdf = (document: PrintableDocument) => Promise<Uint8Array>

/** A window that forgets to drop its prints fills no memory. */
const MOST_KEPT = 5
/** Not the object of the page tree, whose type is "Pages". */
const PAGE_OBJECT = /\/Type\s*\/Page(?!\w)/g

const log = getLogger('main')

export class PreparedPrints {
  readonly #renderPdf: RenderPdf
  readonly #owners = new WeakSet<Owner>()
  #prints: ReadonlyMap<string, Kept> = new Map()
  /** Each sign-out begins a new one. */
  #era = new AbortController()

  constructor(renderPdf: RenderPdf) {
    this.#renderPdf = renderPdf
  }

  /** Rejects when there is no PDF, and when nobody waits for it any more. */
  async prepareEmailPrint(owner: Owner, request: EmailPrintRequest): Promise<EmailPrintArtifact> {
    const { html, title } = request
    const paper = request.pageSize === 'Letter' ? 'Letter' : 'A4'
    const fileName = nameFile(title)
    // A PDF without a title would be called "about:blank".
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

  /** One that is unknown is no error. */
  dispose(artifactId: string): void {
    this.#keep(([id]) => id !== artifactId)
  }

  /** Also drops what is still being prepared, and ends what is being printed. */
  disposeAll(): void {
    this.#era.abort()
    this.#era = new AbortController()
    this.#prints = new Map()
  }

  /** Once for all of its prints: each change of the preview prepares another one. */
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

/** A subject is no path: "Offer 10/26" keeps all of its words. */
const nameFile = (title: string): string => `${safeFileName(title.replace(/[/\\]/g, '_')) || 'email'}.pdf`
