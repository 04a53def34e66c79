// Serves the pictures inside mails and the documents of the PDF preview: from the disk cache if they are there, or else
// from the server. The runtime marks every response as `no-store`.

import { open } from 'node:fs/promises'
import { getLogger } from '#main/foundation/logger.ts'
import type { AttachmentDiskCache } from '#main/mail/sync/cache/attachment-cache.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import type { ContentAnswer, ContentHandler } from '#platform/window-types.ts'
import { ATTACHMENT_SCHEME } from '#shared/bridge/own-schemes.ts'
import {
  type InlineAttachmentAddress,
  type PreviewAttachmentAddress,
  parseInlineAttachmentUrl,
  parsePreviewAttachmentUrl,
  UNNAMED_ATTACHMENT,
} from '#shared/mail/attachment-url.ts'
import type { FindGroupPost } from '../files/attachment-bytes.ts'

type SchemeNeeds = Readonly<{
  attachmentCache: Pick<AttachmentDiskCache, 'entryPathIfExists' | 'put'>
  emailApi: Pick<EmailApiService, 'downloadAttachment'>
  /** Null for an unknown account. */
  getAccountPlatform: (accountId: string) => string | null
  findGroupPost: FindGroupPost
}>

type Part = Parameters<EmailApiService['downloadAttachment']>[0] & Readonly<{ accountId: string }>
type Content = Readonly<{ body: NonNullable<ContentAnswer['body']>; size: number; isPdf: boolean }>

const TAG = '[AttachmentScheme]'
const LONGEST_FILE_NAME = 255
/** How many bytes the browser's viewer searches for the beginning of a PDF. */
const PDF_START_BYTES = 1024
const NOT_FOUND: ContentAnswer = { status: 404, headers: {}, body: null }

const PREVIEW_ERROR_PAGE = `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'">
<style>body { display: grid; place-items: center; height: 100vh; margin: 0; font: 14px system-ui; color: gray }</style>
</head>
<body>
Preview unavailable
<script>parent.postMessage({ type: 'vedovud-attachment-preview-error' }, '*')</script>
</body>
</html>`

const log = getLogger('main')

/** Returns the scheme's entry for the table of the window runtime. */
export const installInlineAttachmentHandler = (needs: SchemeNeeds) => {
  const handler: ContentHandler = async ({ url }) => {
    const preview = parsePreviewAttachmentUrl(url)
    if (preview) return answerPreview(needs, preview)
    const inline = parseInlineAttachmentUrl(url)
    if (inline) return answerInline(needs, inline)
    log.warn(`${TAG} 404 reason:bad_url`, { url: url.slice(0, 200) })
    return NOT_FOUND
  }
  log.info(`${TAG} handler installed`, { scheme: ATTACHMENT_SCHEME })
  return { [ATTACHMENT_SCHEME]: handler }
}

/** Writes the name as RFC 6266 demands: first in ASCII for old readers, and then completely. */
export const buildPreviewContentDisposition = (filename: string): string => {
  const harmless = (filename || UNNAMED_ATTACHMENT).replace(/[\p{Surrogate}\r\n"\\]/gu, '_')
  const name = [...harmless].slice(0, LONGEST_FILE_NAME).join('')
  const encoded = encodeURIComponent(name).replace(
    /['()*]/g,
    sign => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`,
  )
  return `inline; filename="${name.replace(/[^ -~]/g, '_')}"; filename*=UTF-8''${encoded}`
}

/** Returns a page that informs its parent about the failure, because a window cannot read the status of a frame. */
export const previewErrorResponse = (): ContentAnswer => ({
  status: 200,
  headers: { 'Content-Type': 'text/html; charset=utf-8' },
  body: Buffer.from(PREVIEW_ERROR_PAGE),
})

const answerPreview = async (
  needs: SchemeNeeds,
  address: PreviewAttachmentAddress,
): Promise<ContentAnswer> => {
  const platform = needs.getAccountPlatform(address.accountId)
  if (!platform) {
    log.warn(`${TAG} 404 reason:unknown_account_preview`, { accountId: address.accountId })
    return previewErrorResponse()
  }
  const group = await needs.findGroupPost(address.messageId, address.attachmentId)
  const part = { ...address, ...group, platform }
  const content =
    (await streamCached(needs, part, 'preview stream open failed')) ??
    (await download(needs, part, 'preview_fetch_failed'))
  if (!content) return previewErrorResponse()
  if (!content.isPdf) {
    // The viewer would show its own error, without a way to save the file.
    log.warn(`${TAG} preview refused reason:no_pdf`, { attId: address.attachmentId.slice(0, 24) })
    if (content.body instanceof ReadableStream) await content.body.cancel()
    return previewErrorResponse()
  }
  return toAnswer(content, {
    'Content-Type': 'application/pdf',
    'Content-Disposition': buildPreviewContentDisposition(address.filename),
  })
}

/** Sends no content type, because the browser recognises pictures by their bytes. */
const answerInline = async (
  needs: SchemeNeeds,
  { group, ...ids }: InlineAttachmentAddress,
): Promise<ContentAnswer> => {
  const platform = needs.getAccountPlatform(ids.accountId)
  if (!platform) {
    log.warn(`${TAG} 404 reason:unknown_account`, { accountId: ids.accountId })
    return NOT_FOUND
  }
  const part = { ...ids, ...group, platform, filename: 'inline' }
  const content =
    (await streamCached(needs, part, 'stream open failed')) ?? (await download(needs, part, 'fetch_failed'))
  return content ? toAnswer(content) : NOT_FOUND
}

const toAnswer = ({ body, size }: Content, headers: ContentAnswer['headers'] = {}): ContentAnswer => ({
  status: 200,
  headers: { ...headers, 'Content-Length': String(size) },
  body,
})

const streamCached = async (
  { attachmentCache }: SchemeNeeds,
  { accountId, messageId, attachmentId }: Part,
  failureWords: string,
): Promise<Content | null> => {
  const path = await attachmentCache.entryPathIfExists(accountId, messageId, attachmentId)
  if (!path) return null
  return openAsStream(path).catch((error: unknown) => {
    log.warn(`${TAG} ${failureWords}`, { path }, error)
    return null
  })
}

/** Reads the size from the open file, because the cached file can be replaced at any time. */
const openAsStream = async (path: string): Promise<Content> => {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    // With an explicit position, this read does not move that of the stream.
    const { buffer: start } = await file.read(Buffer.alloc(PDF_START_BYTES), { position: 0 })
    const body = file.readableWebStream({ autoClose: true }) as ReadableStream<Uint8Array>
    return { body, size, isPdf: startsPdf(start) }
  } catch (error) {
    await file.close()
    throw error
  }
}

const download = async (needs: SchemeNeeds, part: Part, failureReason: string): Promise<Content | null> => {
  const { accountId, messageId, attachmentId } = part
  try {
    const bytes = await needs.emailApi.downloadAttachment(part)
    // After a sign-out during the download, the cache may belong to the next user.
    if (needs.getAccountPlatform(accountId))
      void needs.attachmentCache.put(accountId, messageId, attachmentId, bytes)
    return { body: bytes, size: bytes.byteLength, isPdf: startsPdf(bytes) }
  } catch (error) {
    log.warn(`${TAG} 404`, { reason: failureReason, accountId, attId: attachmentId.slice(0, 24) }, error)
    return null
  }
}

const startsPdf = (bytes: Uint8Array): boolean =>
  Buffer.from(bytes.subarray(0, PDF_START_BYTES)).includes('%PDF-')
