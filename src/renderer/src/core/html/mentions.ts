// A mention is a link to a "mailto:" address with an at sign in front of it or at the start of its text.

import { findAttribute, findTags, type HtmlTag, replaceTags } from '#shared/mail/html-tags.ts'
import { escapeHtml } from '#shared/mail/plain-html.ts'

export const OWN_MENTION_ATTRIBUTE = 'data-vdv-mention-me'

const LINK_TEXT_LOOKAHEAD = 512

type Addresses = readonly (string | null | undefined)[]

/** The form in which addresses are compared, whether typed, linked or listed with a name. */
export const normalizeMentionAddress = (address: string | null | undefined): string => {
  const text = (address ?? '').trim()
  const bare = (/<([^<>]*)>$/.exec(text)?.[1] ?? text)
    .trim()
    .replace(/^mailto:/i, '')
    .trim()
  return bare.replace(/\?.*/s, '').toLowerCase()
}

/** "Ada Lovelace" for ada.lovelace+news@example.com; the address itself when it holds no name. */
export const addressDisplayName = (address: string | null | undefined): string => {
  const normalized = normalizeMentionAddress(address)
  const atSign = normalized.lastIndexOf('@')
  const localPart = (atSign > 0 ? normalized.slice(0, atSign) : normalized).replace(/\+.*/s, '')
  const words = localPart.split(/[._\s-]+/).filter(word => /[a-z]/.test(word))
  return words.map(word => word.charAt(0).toUpperCase() + word.slice(1)).join(' ') || normalized
}

/** Whether the text of a link begins with an at sign. `html` is what follows its opening tag. */
export const linkTextStartsWithAt = (html: string): boolean => {
  const [content = ''] = html.slice(0, LINK_TEXT_LOOKAHEAD).split(/<\/?a[\s/>]/i, 1)
  return /^(?:\s|&nbsp;|&#160;)*(?:@|&#0*64;|&#x0*40;|&commat;)/i.test(content.replace(/<[^<>]*>/g, ''))
}

/** Returns each mentioned address once, in the order of the first mention. */
export const extractMentionedAddresses = (html: string | null | undefined): string[] => {
  if (!html) return []
  const addresses = findTags(html).map(tag => readMentionedAddress(html, tag))
  return [...new Set(addresses.filter(Boolean))]
}

export const markOwnMentions = (html: string | null | undefined, ownAddresses: Addresses): string => {
  const own = normalizeAddresses(ownAddresses)
  if (!html || own.size === 0 || !/mailto:/i.test(html)) return html ?? ''
  return replaceTags(html, tag => {
    const address = readMentionedAddress(html, tag)
    if (!own.has(address) || findAttribute(tag, OWN_MENTION_ATTRIBUTE)) return undefined
    return `<a${tag.attributeText} ${OWN_MENTION_ATTRIBUTE}="${escapeHtml(address)}">`
  })
}

export const htmlMentionsAny = (html: string | null | undefined, addresses: Addresses): boolean => {
  const wanted = normalizeAddresses(addresses)
  return wanted.size > 0 && extractMentionedAddresses(html).some(address => wanted.has(address))
}

const normalizeAddresses = (addresses: Addresses): ReadonlySet<string> =>
  new Set(addresses.map(normalizeMentionAddress).filter(Boolean))

/** Returns the address that a tag mentions, or an empty text when it opens no mention. */
const readMentionedAddress = (html: string, tag: HtmlTag): string => {
  if (tag.name !== 'a' || tag.isClosing || !tag.ending) return ''
  const href = findAttribute(tag, 'href')?.value ?? ''
  if (!/^\s*mailto:/i.test(href)) return ''
  const isMention = html[tag.start - 1] === '@' || linkTextStartsWithAt(html.slice(tag.end))
  return isMention ? normalizeMentionAddress(href) : ''
}
