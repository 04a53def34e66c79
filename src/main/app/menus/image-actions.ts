// Saves and copies pictures from the context menu. Failures are only logged.

import { sendRequest } from '#main/foundation/http/transport.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { t } from '#main/foundation/translations.ts'
import type { FileDialogs } from '#platform/system/file-dialogs.ts'
import type { MenuRequest, PlatformWindow } from '#platform/window-types.ts'
import { ATTACHMENT_SCHEME } from '#shared/bridge/own-schemes.ts'
import { decodePercent, parseInlineAttachmentUrl } from '#shared/mail/attachment-url.ts'
import { type AttachmentSources, readThroughCache } from '../files/attachment-bytes.ts'
import { readBodyWithCap, readMimeType } from '../files/image-fetch.ts'
import { writeWholeFile } from '../files/write-whole-file.ts'

/**
 * Saving needs the dialog on top of the attachment sources. Copying takes AttachmentSources alone.
 */
export type ImageSources = AttachmentSources & Readonly<{ fileDialogs: Pick<FileDialogs, 'chooseSavePath'> }>

export type ResolvedImage = Readonly<{
  bytes: Uint8Array
  /** The extension, with its dot. */
  ext: string
  /**
   * Tells which reader supplied the bytes. It is not the scheme of the address: a failed http
   * picture can end up as 'page'.
   */
  scheme: 'attachment' | 'data' | 'remote' | 'page'
}>

const TAG = '[BodyMenu]'
const REMOTE_LIMIT_MS = 30_000
/**
 * 64 × 1,048,576 = 67,108,864 bytes. Only remote bodies are held to this limit.
 */
const LARGEST_REMOTE_BYTES = 64 * 2 ** 20

const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/apng': '.png',
  'image/avif': '.avif',
  'image/bmp': '.bmp',
  'image/gif': '.gif',
  'image/heic': '.heic',
  'image/jpeg': '.jpg',
  'image/png': '.png',
  'image/svg+xml': '.svg',
  'image/tiff': '.tiff',
  'image/vnd.microsoft.icon': '.ico',
  'image/webp': '.webp',
  'image/x-icon': '.ico',
}
/**
 * The two additions are other spellings that the table does not produce, so a path ending in .jpeg
 * keeps its own ending instead of becoming .jpg.
 */
const KNOWN_EXTENSIONS: ReadonlySet<string> = new Set([...Object.values(EXTENSIONS), '.jpeg', '.tif'])

const log = getLogger('main')

/**
 * Finds the bytes before it opens the dialog, because the suggested file name needs their
 * extension. It never rejects for a failed load or write, so the caller learns nothing of the
 * outcome.
 */
export const saveBodyImage = async (
  window: PlatformWindow,
  request: Pick<MenuRequest, 'readPicture'>,
  address: string,
  sources: ImageSources,
): Promise<void> => {
  const scheme = schemeOf(address)
  try {
    // An error while loading counts as not found, so the page is still asked for its picture.
    const found = await resolveImageBytes(address, sources).catch(() => null)
    const image = found ?? (await readShownImage(request))
    if (!image) return log.warn(`${TAG} save skipped reason:unresolved`, { scheme })
    const dialog = { title: t('main.contextMenu.saveImage'), fileName: `image${image.ext}` }
    const path = await sources.fileDialogs.chooseSavePath(dialog, window)
    // The user has closed the dialog, which is neither logged nor tracked.
    if (!path) return
    await writeWholeFile(path, image.bytes)
    trackEvent('mail_body_image_saved', { scheme: image.scheme })
  } catch (error) {
    log.warn(`${TAG} save failed`, { scheme }, error)
  }
}

/**
 * Tries the bytes behind the address first and the page's own picture second. Unlike saving, a
 * failed write also leads to the second try, because copyBytes both loads and writes.
 */
export const copyBodyImage = async (
  window: PlatformWindow,
  request: Pick<MenuRequest, 'readPicture'>,
  address: string,
  sources: AttachmentSources,
): Promise<void> => {
  const scheme = schemeOf(address)
  const copied = await copyBytes(window, address, sources).catch((error: unknown) => {
    log.warn(`${TAG} copy via bytes failed`, { scheme }, error)
    return false
  })
  try {
    // If the page cannot give the picture or the second write fails, the event below is skipped
    // and the failure is logged.
    if (!copied) await window.writeClipboard(await request.readPicture())
    trackEvent('mail_body_image_copied', { scheme })
  } catch (error) {
    log.warn(`${TAG} copy failed`, { scheme }, error)
  }
}

/**
 * Reads the picture from the page, which has it without a network too. Some pictures can be loaded only by the page.
 */
const readShownImage = async ({
  readPicture,
}: Pick<MenuRequest, 'readPicture'>): Promise<ResolvedImage | null> => {
  // The function is called apart from its request, so it must not depend on `this`.
  const shown = await readPicture().catch(() => null)
  if (!shown) return null
  // A missing or unknown type is not in the table, and the bytes then decide the extension.
  const { picture: bytes, type = '' } = shown
  return { bytes, ext: EXTENSIONS[type] ?? sniffImageExt(bytes), scheme: 'page' }
}

/**
 * False means that there was nothing to write. A failed load or write rejects instead, and
 * copyBodyImage turns that into false as well.
 */
const copyBytes = async (
  window: PlatformWindow,
  address: string,
  sources: AttachmentSources,
): Promise<boolean> => {
  const image = await resolveImageBytes(address, sources)
  if (!image) return false
  // SVG is the only type that a page does not recognise by its bytes.
  const type = image.ext === '.svg' ? 'image/svg+xml' : ''
  await window.writeClipboard({ picture: image.bytes, type })
  return true
}

/** Null for an address that only its page can read, and for a picture that cannot be loaded. */
export const resolveImageBytes = async (
  address: string,
  sources: AttachmentSources,
): Promise<ResolvedImage | null> => {
  if (address.startsWith(`${ATTACHMENT_SCHEME}:`)) return readAttachment(address, sources)
  if (address.startsWith('data:')) return readDataAddress(address)
  // Other schemes, such as blob: and file:, are not read here and give null.
  return /^https?:\/\//i.test(address) ? fetchRemote(address) : null
}

const readAttachment = async (address: string, sources: AttachmentSources): Promise<ResolvedImage | null> => {
  const part = parseInlineAttachmentUrl(address)
  // An address that cannot be parsed and an account without a platform both stop here, before any
  // download.
  const platform = part && sources.getAccountPlatform(part.accountId)
  if (!platform) return null
  // The ids of the group are laid flat beside those of the message, as the download expects them.
  // Without a group, the spread adds nothing.
  const { group, ...ids } = part
  const bytes = await readThroughCache(
    sources,
    { ...ids, ...group, platform, filename: 'image' },
    'body_menu',
  )
  return { bytes, ext: sniffImageExt(bytes), scheme: 'attachment' }
}

const readDataAddress = (address: string): ResolvedImage | null => {
  const data = parseDataUrl(address)
  return (
    data && { bytes: data.bytes, ext: EXTENSIONS[data.mimeType] ?? sniffImageExt(data.bytes), scheme: 'data' }
  )
}

/**
 * Errors are passed on through resolveImageBytes. Both saving and copying then turn to the page's
 * picture.
 */
const fetchRemote = async (address: string): Promise<ResolvedImage | null> => {
  const answer = await sendRequest(address, { headers: {}, signal: AbortSignal.timeout(REMOTE_LIMIT_MS) })
  const mimeType = readMimeType(answer.headers.get('content-type'))
  // The server has sent a page instead, such as one that asks for a login.
  if (!answer.ok || mimeType.startsWith('text/')) {
    // The unwanted body is dropped unread. Nobody waits for the cancelling, so its own failure is
    // caught to avoid an unhandled rejection.
    void answer.body?.cancel().catch(() => undefined)
    return null
  }
  const body = await readBodyWithCap(answer, LARGEST_REMOTE_BYTES)
  if (!body.ok) return null
  const ext = EXTENSIONS[mimeType] ?? extensionInPath(address) ?? sniffImageExt(body.bytes)
  return { bytes: body.bytes, ext, scheme: 'remote' }
}

/**
 * Looks at the path alone, so /named.JPEG?x=.gif gives .jpeg. An ending that belongs to no
 * picture, such as .php, gives undefined and leaves the choice to the bytes.
 */
const extensionInPath = (address: string): string | undefined => {
  const [ending] = /\.[a-z]+$/.exec(URL.parse(address)?.pathname.toLowerCase() ?? '') ?? []
  return ending && KNOWN_EXTENSIONS.has(ending) ? ending : undefined
}

/**
 * The address must begin with 'data:', which is cut off by length without a check. Null means that
 * the comma is missing or the percent encoding is broken.
 */
export const parseDataUrl = (address: string): Readonly<{ bytes: Uint8Array; mimeType: string }> | null => {
  const comma = address.indexOf(',')
  if (comma === -1) return null
  const [metadata, payload] = [address.slice('data:'.length, comma), address.slice(comma + 1)]
  // The fallback is not in EXTENSIONS, so data without a type gets its extension from its bytes.
  const mimeType = readMimeType(metadata) || 'application/octet-stream'
  if (/;base64/i.test(metadata)) return { bytes: Buffer.from(payload, 'base64'), mimeType }
  // Without base64 the payload is percent-encoded text: %3Csvg/%3E becomes <svg/>, stored as
  // UTF-8.
  const text = decodePercent(payload)
  return text === null ? null : { bytes: Buffer.from(text), mimeType }
}

/**
 * Twelve bytes are enough for the longest test: RIFF, a size of four bytes, then WEBP. Read as
 * latin1, each byte is one character, so \xff compares with the byte 0xff. Unknown and empty input
 * gives .png.
 */
export const sniffImageExt = (bytes: Uint8Array): string => {
  const start = Buffer.from(bytes.subarray(0, 12)).toString('latin1')
  if (start.length >= 8 && start.startsWith('\x89PNG')) return '.png'
  if (start.startsWith('\xff\xd8\xff')) return '.jpg'
  if (start.length >= 6 && start.startsWith('GIF')) return '.gif'
  // The s flag lets the dot match a line break, which can occur among the size bytes.
  if (/^RIFF.{4}WEBP/s.test(start)) return '.webp'
  return start.startsWith('BM') ? '.bmp' : '.png'
}

const schemeOf = (address: string): string =>
  /^[a-z][\w+.-]*(?=:)/i.exec(address)?.[0].toLowerCase() ?? 'none'
