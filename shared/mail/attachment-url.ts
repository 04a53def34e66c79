// The addresses under which the UI names the parts of a message, and the Content-IDs by which a body refers
// to them. Ids can hold any character, so they are written as base64url in addresses of our own schemes and
// in conversation ids.

import { ATTACHMENT_SCHEME } from '#shared/bridge/own-schemes.ts'
import type { MailtoFill } from '#shared/types/window-start.ts'
import { findAttribute, findTags } from './html-tags.ts'

/** The post of a group mailbox to which a part belongs. */
export type GroupAttachmentParams = Readonly<{ groupId: string; conversationId: string; postId: string }>

/** `messageId` is the id of the message record, never its Message-ID header. */
type PartIds = Readonly<{ accountId: string; messageId: string; attachmentId: string }>

export type InlineAttachmentAddress = PartIds & Readonly<{ group: GroupAttachmentParams | null }>
export type PreviewAttachmentAddress = PartIds & Readonly<{ filename: string }>

const INLINE_HOST = 'inline'
const PREVIEW_HOST = 'preview'
const CHIP_PREFIX = `${ATTACHMENT_SCHEME}:`

export const UNNAMED_ATTACHMENT = 'attachment'

/** Encodes UTF-8 in the URL-safe alphabet, without padding. */
export const encodeBase64Url = (text: string): string =>
  new TextEncoder().encode(text).toBase64({ alphabet: 'base64url', omitPadding: true })

/** Returns null for a text that is no base64url, or no UTF-8 once decoded. */
export const decodeBase64Url = (encoded: string): string | null => {
  try {
    const bytes = Uint8Array.fromBase64(encoded, { alphabet: 'base64url' })
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    return null
  }
}

/** Builds the source of a picture in a message body. */
export const buildInlineAttachmentUrl = (
  accountId: string,
  messageId: string,
  attachmentId: string,
  group?: GroupAttachmentParams | null,
): string => {
  const url = buildPartUrl(INLINE_HOST, { accountId, messageId, attachmentId })
  if (!group) return url
  const [g, c, p] = [group.groupId, group.conversationId, group.postId].map(encodeBase64Url)
  return `${url}?g=${g}&c=${c}&p=${p}`
}

/** Builds the address of a part as a document of its own, which a viewer shows under its file name. */
export const buildPreviewAttachmentUrl = (
  accountId: string,
  messageId: string,
  attachmentId: string,
  filename: string,
): string => {
  const lastPart = filename.split(/[/\\]/).at(-1) ?? ''
  // A name of one or two dots would be read as a step in the path.
  const name = /^\.{0,2}$/.test(lastPart) ? UNNAMED_ATTACHMENT : lastPart
  return `${buildPartUrl(PREVIEW_HOST, { accountId, messageId, attachmentId })}/${encodePercent(name)}`
}

/** Builds the link of a download chip in a body. Nothing fetches it: the reading frame answers the click. */
export const buildAttachmentChipUrl = (attachmentId: string): string =>
  CHIP_PREFIX + encodePercent(attachmentId)

export const parseInlineAttachmentUrl = (address: string): InlineAttachmentAddress | null => {
  const parsed = parsePartUrl(address, INLINE_HOST)
  if (parsed?.furtherSegments.length !== 0) return null
  const [groupId, conversationId, postId] = ['g', 'c', 'p'].map(key =>
    decodeBase64Url(parsed.query.get(key) ?? ''),
  )
  return {
    ...parsed.ids,
    group: groupId && conversationId && postId ? { groupId, conversationId, postId } : null,
  }
}

export const parsePreviewAttachmentUrl = (address: string): PreviewAttachmentAddress | null => {
  const parsed = parsePartUrl(address, PREVIEW_HOST)
  if (parsed?.furtherSegments.length !== 1) return null
  const name = parsed.furtherSegments[0] || UNNAMED_ATTACHMENT
  return { ...parsed.ids, filename: decodePercent(name) ?? name }
}

/** Returns the attachment id in a chip's link. */
export const parseAttachmentChipUrl = (href: string): string | null => {
  if (!href.toLowerCase().startsWith(CHIP_PREFIX)) return null
  const encodedId = href.slice(CHIP_PREFIX.length)
  return encodedId.startsWith('//') ? null : decodePercent(encodedId) || null
}

/**
 * Returns the form in which Content-IDs are compared. Bodies may write one with escapes, like any web
 * address.
 */
export const normaliseCid = (cid: string | null | undefined): string => {
  const written = cid?.trim() ?? ''
  const unescaped = decodePercent(written) ?? ''
  // The header holds only plain ASCII characters. Where unescaping gives others, the sender has named the
  // part with the escapes.
  const named = /^[!-~]+$/.test(unescaped) ? unescaped : written
  return named.replace(/^<+|(?<!>)>+$/g, '').toLowerCase()
}

/** Returns the Content-IDs of the pictures in a body. */
export const extractReferencedCids = (html: string | null | undefined): Set<string> => {
  // Saves most long mails the search through their tags.
  if (!html || !/cid:/i.test(html)) return new Set()
  const sources = [...findTags(html)]
    .filter(tag => tag.name === 'img' && !tag.isClosing)
    .map(tag => findAttribute(tag, 'src')?.value ?? '')
  const cids = sources
    .filter(source => /^cid:/i.test(source))
    .map(source => normaliseCid(source.slice('cid:'.length)))
  return new Set(cids.filter(Boolean))
}

/** Returns all Content-IDs in a body, also those of backgrounds, which quoted newsletters have. */
export const extractAllCitedCids = (html: string): ReadonlySet<string> =>
  extractReferencedCids(html).union(
    new Set(Array.from(html.matchAll(/cid:([^\s"'()<>&]+)/gi), ([, cid]) => normaliseCid(cid))),
  )

/** Returns the first recipient of a "mailto:" link. Some pages write "mailto://", as in a web address. */
export const parseMailtoTo = (href: string): string | null => {
  const recipient = /^mailto:(?:\/\/)?([^?,;]*)/i.exec(href)?.[1] ?? ''
  return (decodePercent(recipient) ?? recipient).trim() || null
}

/**
 * Returns what the link asks for besides its first recipient. Bcc is ignored: the link may be a stranger's.
 */
export const parseMailtoFill = (href: string): MailtoFill => {
  const findField = (field: string) => new RegExp(`[?&]${field}=([^&]*)`, 'i').exec(href)?.[1]
  const readField = (field: string): string | undefined =>
    findField(field)?.replace(/(?:%[\da-f]{2})+/gi, part => decodePercent(part) ?? decodeLatin(part))
  const others = /^mailto:[^?,;]*[,;]([^?]*)/i.exec(href)?.[1]
  const alsoTo = [...listAddresses(others), ...listAddresses(findField('to'))]
  const cc = listAddresses(findField('cc'))
  return {
    ...(alsoTo.length > 0 && { alsoTo }),
    ...(cc.length > 0 && { cc }),
    // Joins the lines of a subject, which could otherwise add headers to the message.
    subject: readField('subject')?.replace(/\s+/g, ' '),
    body: readField('body'),
  }
}

/** Splits at commas, and at the semicolons that some programs write. */
const listAddresses = (written = ''): readonly string[] =>
  (decodePercent(written) ?? written)
    .split(/[,;]/)
    .map(address => address.trim())
    .filter(address => /^[^\s<>]+@[^\s<>]+$/.test(address))

/** Decodes Latin-1, in which older pages write letters such as "ü". */
const decodeLatin = (encoded: string): string =>
  encoded.replace(/%(..)/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))

/** Returns null for a broken escape. */
export const decodePercent = (encoded: string): string | null => {
  try {
    return decodeURIComponent(encoded)
  } catch {
    return null
  }
}

/** Replaces half a surrogate pair, as in a name that was cut, which would throw. */
const encodePercent = (text: string): string => encodeURIComponent(text.toWellFormed())

const buildPartUrl = (host: string, { accountId, messageId, attachmentId }: PartIds): string =>
  `${ATTACHMENT_SCHEME}://${host}/${[accountId, messageId, attachmentId].map(encodeBase64Url).join('/')}`

const parsePartUrl = (address: string, host: string) => {
  const url = URL.parse(address)
  if (url?.protocol !== `${ATTACHMENT_SCHEME}:` || url.host !== host) return null
  const segments = url.pathname.replace(/^\/+/, '').split('/')
  const [accountId, messageId, attachmentId] = segments.slice(0, 3).map(decodeBase64Url)
  if (typeof accountId !== 'string' || typeof messageId !== 'string' || typeof attachmentId !== 'string')
    return null
  return {
    ids: { accountId, messageId, attachmentId },
    furtherSegments: segments.slice(3),
    query: url.searchParams,
  }
}
