// An e-mail that the assistant has drafted, as a file of its project. Once the user has saved, sent, scheduled or discarded
// the draft, the same file says so.

import { isStorageUrl, isTrustedFileWrapperUrl, PLATFORM_DOMAINS } from '#shared/config/platform-addresses.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import { decodeCharacters } from '#shared/text/html-characters.ts'
import { readElements, writeElement, writeHtmlElement } from './tagged-text.ts'

/**
 * A file of the draft. It has an address of its own, or names an attachment of the message that the draft
 * answers or forwards.
 */
export type VedovudAttachment = Readonly<{
  name: string
  /** Empty for an attachment of the original message. */
  url: string
  type: string | null
  /** The id by which the body embeds the picture. */
  contentId: string | null
  isInline: boolean
  /** Both origin ids are set, or neither. */
  originMessageId: string | null
  originAttachmentId: string | null
  /** Size in bytes. */
  size: number | null
  orvistoFileId: string | null
  orvistoPath: string | null
}>

export type VedovudDraft = Readonly<{
  /** Addresses with commas between them, as are `cc` and `bcc`. */
  to: string
  cc: string | null
  bcc: string | null
  /** Address of the sending account. */
  account: string | null
  subject: string
  html: string | null
  text: string | null
  replyToMessageId: string | null
  forwardFromMessageId: string | null
  replyAll: boolean
  attachments: readonly VedovudAttachment[]
  sentAt: string | null
  sentMessageId: string | null
  fromAddress?: string
  scheduledAt?: string
  scheduledActionId?: string | null
  discardedAt?: string
  /** Set when the application has written the file. */
  editorDraft?: true
}>

const PREFIX = 'vedovud-'
const ATTACHMENT = 'vedovud-attachment'

type Values = (name: string) => string | null

/**
 * Reads trimmed values by their names without the prefix. The first of two elements with one name counts; an
 * empty value is null.
 */
const readValues = (text: string, prefix: string): Values => {
  const values = new Map(readElements(text, prefix).toReversed())
  return name => values.get(`${prefix}${name}`)?.trim() || null
}

/**
 * Reads a draft file, or returns null for any other text. `localOrigins` are those of the local backend, in
 * a run that uses it; `storageHosts` go to `isStorageUrl`.
 */
export const parseVedovudFile = (
  text: string,
  localOrigins: readonly string[] = [],
  storageHosts?: readonly string[],
): VedovudDraft | null => {
  const raw = readValues(text, PREFIX)
  const decoded: Values = name => decodeCharacters(raw(name) ?? '').trim() || null
  const [html, mirror] = [raw('html'), raw('text')]
  const [replyToMessageId, forwardFromMessageId] = [
    raw('reply-to-message-id'),
    raw('forward-from-message-id'),
  ]
  const editorDraft = raw('editor-draft') === 'true' || undefined
  if (!html && !mirror && !replyToMessageId && !forwardFromMessageId && !editorDraft) return null

  const scheduledAt = raw('scheduled-at') ?? undefined
  return omitUndefined<VedovudDraft>({
    to: decoded('to') ?? '',
    cc: decoded('cc'),
    bcc: decoded('bcc'),
    account: decoded('account'),
    subject: decoded('subject') ?? '',
    html,
    text: mirror,
    replyToMessageId,
    forwardFromMessageId,
    replyAll: ['true', '1'].includes(raw('reply-all')?.toLowerCase() ?? ''),
    attachments: readAttachments(text, url => isAllowedAttachmentUrl(url, localOrigins, storageHosts)),
    sentAt: raw('sent-at'),
    sentMessageId: raw('sent-message-id'),
    fromAddress: decoded('from-address') ?? undefined,
    scheduledAt,
    scheduledActionId: scheduledAt && decoded('scheduled-action-id'),
    discardedAt: raw('discarded-at') ?? undefined,
    editorDraft,
  })
}

const readAttachments = (
  text: string,
  isAllowedUrl: (url: string) => boolean,
): readonly VedovudAttachment[] =>
  readElements(text, PREFIX).flatMap(([element, block]) => {
    if (element !== ATTACHMENT) return []
    const read = readValues(block, `${ATTACHMENT}-`)
    const [name, url] = [read('name'), read('url')]
    const [messageId, attachmentId] = [read('origin-message-id'), read('origin-attachment-id')]
    const hasOrigin = messageId !== null && attachmentId !== null
    if (!name || !(url ? isAllowedUrl(url) : hasOrigin)) return []
    return {
      name,
      url: url ?? '',
      type: read('type'),
      contentId: read('content-id'),
      isInline: read('inline')?.toLowerCase() === 'true',
      originMessageId: hasOrigin ? messageId : null,
      originAttachmentId: hasOrigin ? attachmentId : null,
      size: readSize(read('size')),
      orvistoFileId: read('orvisto-file-id'),
      orvistoPath: read('orvisto-path'),
    }
  })

const readSize = (digits: string | null): number | null =>
  digits && /^\d+$/.test(digits) && Number.isSafeInteger(Number(digits)) ? Number(digits) || null : null

/**
 * Whether the server may attach the file at this address: one of the user's own files, or one of the
 * backend's.
 */
export const isAllowedAttachmentUrl = (
  address: string,
  localOrigins: readonly string[] = [],
  storageHosts?: readonly string[],
): boolean => {
  const url = address.trim()
  if (url.startsWith('private://') || url.startsWith('orvisto://')) return true
  // Resolves the path as a browser does, so that no ".." leads out of the folder of files and no "//" to
  // another host.
  const absolute = url.startsWith('/') ? URL.parse(url, `https://${PLATFORM_DOMAINS[0]}`)?.href : url
  return isStorageUrl(url, storageHosts) || isTrustedFileWrapperUrl(absolute, localOrigins)
}

/** The draft as the user has edited it. */
export type VedovudEdits = Readonly<{
  to?: readonly string[] | undefined
  cc?: readonly string[] | undefined
  bcc?: readonly string[] | undefined
  subject: string
  html: string
  /** The text of `html` without markup. */
  text: string
  account?: string | null | undefined
  /** When absent, the sender in the file stays as long as the account is the same. */
  fromAddress?: string | null | undefined
  /** When absent, the attachments in the file stay. */
  attachments?: readonly VedovudAttachment[] | undefined
}>

/** What became of the draft. Empty while it can still be edited. */
export type VedovudOutcome = Readonly<{
  scheduledAt?: string | undefined
  scheduledActionId?: string | null | undefined
  discardedAt?: string | undefined
  sentAt?: string | undefined
  sentMessageId?: string | null | undefined
}>

export const serializeVedovud = (
  edits: VedovudEdits,
  parsed: VedovudDraft,
  outcome: VedovudOutcome = {},
): string => {
  const { scheduledAt, scheduledActionId, discardedAt, sentAt, sentMessageId } = outcome
  const keepsSender = edits.fromAddress === undefined && edits.account === parsed.account
  const fromAddress = keepsSender ? parsed.fromAddress : edits.fromAddress
  const { replyToMessageId } = parsed
  const lines = [
    writeText('to', edits.to?.join(', ')),
    writeText('cc', edits.cc?.join(', ')),
    writeText('bcc', edits.bcc?.join(', ')),
    writeText('account', edits.account || parsed.account),
    writeEscaped('from-address', fromAddress),
    writeRaw('scheduled-at', scheduledAt),
    scheduledAt && writeEscaped('scheduled-action-id', scheduledActionId),
    writeRaw('discarded-at', discardedAt),
    writeText('subject', edits.subject),
    edits.html && writeHtmlElement(`${PREFIX}html`, edits.html),
    edits.html && writeRaw('text', edits.text),
    writeRaw('editor-draft', 'true'),
    writeRaw('reply-to-message-id', replyToMessageId),
    replyToMessageId && parsed.replyAll && writeRaw('reply-all', 'true'),
    !replyToMessageId && writeRaw('forward-from-message-id', parsed.forwardFromMessageId),
    ...(edits.attachments ?? parsed.attachments).map(writeAttachment),
    writeRaw('sent-at', sentAt),
    sentAt && writeRaw('sent-message-id', sentMessageId),
  ]
  return `${lines.filter(Boolean).join('\n')}\n`
}

type Value = string | null | undefined

const writeRaw = (name: string, value: Value): string => (value ? writeElement(PREFIX + name, value) : '')

const writeEscaped = (name: string, value: Value): string =>
  writeRaw(name, value?.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;'))

/** Escapes only what would be misread, since other programs read these values as they stand. */
const writeText = (name: string, value: Value = ''): string => {
  const isReadAsWritten =
    value === decodeCharacters(value ?? '') && !value.toLowerCase().includes(`</${PREFIX}${name}>`)
  return isReadAsWritten ? writeRaw(name, value) : writeEscaped(name, value)
}

const writeAttachment = (attachment: VedovudAttachment): string => {
  const { name, url, size, originMessageId, originAttachmentId } = attachment
  const hasOrigin = Boolean(originMessageId && originAttachmentId)
  if (!name || !(url || hasOrigin)) return ''
  const elements: readonly (readonly [name: string, value: Value | false])[] = [
    ['name', name],
    ['url', url],
    ['type', attachment.type],
    ['content-id', attachment.contentId],
    ['inline', attachment.isInline && 'true'],
    ['size', size ? String(size) : null],
    ['orvisto-file-id', attachment.orvistoFileId],
    ['orvisto-path', attachment.orvistoPath],
    ['origin-message-id', hasOrigin && originMessageId],
    ['origin-attachment-id', hasOrigin && originAttachmentId],
  ]
  const lines = elements.flatMap(([part, value]) =>
    value ? writeElement(`${ATTACHMENT}-${part}`, value, ATTACHMENT) : [],
  )
  return writeElement(ATTACHMENT, `\n${lines.join('\n')}\n`)
}
