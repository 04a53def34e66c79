// Puts pictures into the body: as a placeholder while they upload, or with HTML that is pasted or inserted.

import { parseCanonicalHtml } from '#renderer/core/html/canonical-parse.ts'
import { isUploadedFileUrl } from '#renderer/core/uploaded-files.ts'
import { ATTACHMENT_SCHEME } from '#shared/bridge/own-schemes.ts'
import { escapeHtml } from '#shared/mail/plain-html.ts'
import { isInsideAiWriteAnchor } from '../ai-write/marks.ts'
import { newClientId } from '../attachments/client-id.ts'
import { writeFontAt } from '../editor/inserted-font.ts'
import {
  CID_ATTRIBUTE,
  FILE_URL_ATTRIBUTE,
  INLINE_IMAGE_CLASS,
  PENDING_ID_ATTRIBUTE,
  UPLOADING_CLASS,
} from './image-marks.ts'

export type PlaceholderOptions = Readonly<{
  pendingId: string
  filename: string
  src?: string | undefined
  width?: number | undefined
  height?: number | undefined
  maxWidth?: number | undefined
}>

export type AdoptionPlan = Readonly<{
  /**
   * "register" when the backend already has the picture, "fetch" when its bytes are on this device and have to be
   * uploaded.
   */
  plan: 'register' | 'fetch' | 'none'
  cid: string | null
  pendingId: string | null
  fwUrl: string | null
  src: string
}>

/** A picture and the Content-ID that it cites, as it is written. */
export type CitedImage = Readonly<{ el: HTMLImageElement; cid: string }>

export const DEFAULT_IMG_MAX_WIDTH = 480
export const TRANSPARENT_PIXEL =
  'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

const READABLE_SOURCE = new RegExp(String.raw`^\s*(?:blob:|data:image/|${ATTACHMENT_SCHEME}://)`, 'i')

const IMAGE_TYPES = new Map([
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['bmp', 'image/bmp'],
  ['svg', 'image/svg+xml'],
  ['heic', 'image/heic'],
  ['avif', 'image/avif'],
  ['tif', 'image/tiff'],
  ['tiff', 'image/tiff'],
])

export const newPendingId = (): string => `pending-${newClientId()}`

type Editor = ParentNode | null

/** The pictures of an upload. There are several when the user has copied the picture meanwhile. */
export const findPendingImages = (editor: Editor, pendingId: string | null | undefined) =>
  findMarkedImages(editor, PENDING_ID_ATTRIBUTE, pendingId)

/** The pictures that cite a normalised Content-ID. */
export const findCitingImages = (editor: Editor, cid: string) => findMarkedImages(editor, CID_ATTRIBUTE, cid)

const findMarkedImages = (
  editor: Editor,
  attribute: string,
  value: string | null | undefined,
): readonly HTMLImageElement[] =>
  editor && value
    ? [...editor.querySelectorAll<HTMLImageElement>(`img[${attribute}="${CSS.escape(value)}"]`)]
    : []

export const buildPlaceholderImgHtml = (options: PlaceholderOptions): string => {
  const style = buildSizeStyle(options)
  const attributes = [
    `src="${escapeHtml(options.src || TRANSPARENT_PIXEL)}"`,
    `alt="${escapeHtml(options.filename)}"`,
    `class="${INLINE_IMAGE_CLASS} ${UPLOADING_CLASS}"`,
    `${PENDING_ID_ATTRIBUTE}="${escapeHtml(options.pendingId)}"`,
    ...(style ? [`style="${style}"`] : []),
  ]
  return `<img ${attributes.join(' ')}>`
}

/**
 * Inserts HTML at the caret, or at the end of the editor when the caret is elsewhere. The HTML enters the page as it
 * is: scrub it first.
 */
export const insertHtmlAtCaret = (editor: HTMLElement, html: string): void => {
  if (!html) return
  const selection = editor.ownerDocument.getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null
  const isInText =
    range && editor.contains(range.commonAncestorContainer) && !isInsideAiWriteAnchor(selection?.anchorNode)
  if (isInText) {
    // Undo knows only editing commands, and would mix up the text around any other change.
    const withFont = writeFontAt(range.startContainer, editor, html)
    if (editor.ownerDocument.execCommand('insertHTML', false, withFont)) return
  }
  const fragment = editor.ownerDocument.createDocumentFragment()
  fragment.append(...parseCanonicalHtml(html, editor.ownerDocument).childNodes)
  if (!isInText) {
    editor.append(fragment)
    return
  }
  const { lastChild } = fragment
  range.deleteContents()
  range.insertNode(fragment)
  if (!lastChild) return
  range.setStartAfter(lastChild)
  selection?.collapse(range.startContainer, range.startOffset)
}

export const adoptionPlanForImg = (image: HTMLImageElement): AdoptionPlan => {
  const marks = {
    cid: image.getAttribute(CID_ATTRIBUTE),
    pendingId: image.getAttribute(PENDING_ID_ATTRIBUTE),
    fwUrl: image.getAttribute(FILE_URL_ATTRIBUTE),
    src: image.getAttribute('src') ?? '',
  }
  if (marks.cid && isUploadedFileUrl(marks.fwUrl)) return { ...marks, plan: 'register' }
  return { ...marks, plan: READABLE_SOURCE.test(marks.src) ? 'fetch' : 'none' }
}

export const collectCidImagesInDom = (root: ParentNode): CitedImage[] =>
  [...root.querySelectorAll('img')].flatMap(el => {
    const source = el.getAttribute('src') ?? ''
    return /^cid:/i.test(source) ? [{ el, cid: source.slice('cid:'.length) }] : []
  })

/** The type by the extension. PNG when the name does not tell. */
export const mimeTypeFromFilename = (filename: string | null | undefined): string => {
  const extension = /\.([a-z\d]+)$/.exec(filename?.trim().toLowerCase() ?? '')?.[1]
  return IMAGE_TYPES.get(extension ?? '') ?? 'image/png'
}

/**
 * Makes a file name of the description of a picture from elsewhere. No program would open "Logo" once it is saved, and
 * mail servers refuse "www.example.com" as a program.
 */
export const filenameFromDescription = (description: string, mimeType = 'image/png'): string => {
  const name = description.replace(/\s+/g, ' ').trim() || 'image'
  if (/\.png$/i.test(name) || mimeTypeFromFilename(name) !== 'image/png') return name
  const [extension = 'png'] = IMAGE_TYPES.entries().find(([, type]) => type === mimeType) ?? []
  return `${name}.${extension}`
}

const buildSizeStyle = ({ width = 0, height = 0, maxWidth = 0 }: PlaceholderOptions): string => {
  const cap = maxWidth > 0 ? maxWidth : DEFAULT_IMG_MAX_WIDTH
  if (!(width > 0)) return height > 0 ? `height:${Math.min(height, cap)}px` : ''
  const shownWidth = Math.min(width, cap)
  if (!(height > 0)) return `width:${shownWidth}px`
  return `width:${shownWidth}px;height:${Math.round((height * shownWidth) / width)}px`
}
