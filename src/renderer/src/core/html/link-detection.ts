// Finds addresses in text and makes links of them. What the user writes or pastes needs a scheme or "www."; in mail
// that is being read, bare host names count too.

import { LinkifyIt, REBuilder } from 'linkify-it'
import { escapeHtml } from '#shared/mail/plain-html.ts'
import { getLocalName, getParentElement, isHtmlElement, listTextNodes } from './dom-access.ts'

export type LinkMatch = Readonly<{ index: number; length: number; text: string; href: string }>

type LinkMatcher = Readonly<{
  /** A cheap test: false when the text cannot hold a link. */
  pretest: (text: string) => boolean
  /** Finds the links in the order of the text. They never overlap. */
  find: (text: string) => LinkMatch[]
}>

type LinkifyOptions = Readonly<{ skipPre?: boolean }>

const TOKEN_CHARACTER = String.raw`[^\s<>"']`
export const LINK_TOKEN_SOURCE = String.raw`(?:https?://|mailto:|www\.${TOKEN_CHARACTER}+?\.)${TOKEN_CHARACTER}+`
const LINK_TOKEN = new RegExp(LINK_TOKEN_SOURCE, 'i')
const LINK_REL = 'noopener noreferrer'
const SKIP_TAGS = new Set(['a', 'code', 'style', 'script', 'textarea', 'title'])

const READER_LINK_TLDS = `
  ae ai app ar at au be bg bid biz bo br bs ca cc ch cl club cm cn co com cx cz de dev dk edu ee es eu fi fm fr gdn gl
  google gov gr hk hn hr hu id ie il in io ir is it jo jp kr la lc li link lk loan lt lu lv ly ma me ms mx my net nl no
  nz online org ph pk pl pn pt pw ro rs ru sa se sg si site sk so social st tech th tm tn to tr tt tv tw ua uk us uy va
  vip vn wang win xin xyz za`
  .trim()
  .split(/\s+/)
/** Domains that are also words. "Come in.It is open" lacks a blank rather than names a host. */
const WORD_LIKE_TLDS = new Set(['at', 'be', 'id', 'in', 'is', 'it', 'me', 'my', 'no', 'so', 'to', 'us'])
/** Domains in which names of applications end. */
const OURS_NOT_APPLES = new Set(['app', 'dev'])

const PROSE_PUNCT_RE =
  /[\uff08\uff09\uff3b\uff3d\uff5b\uff5d\u3008-\u3011\u3014-\u3019\uff62\uff63\u201c\u201d\u2018\u2019\uff0c\uff0e\u3000-\u3003\uff1b\uff1a\uff01\uff1f\uff61\uff64\u2025\u2026\u203c\u2047-\u2049]/g
const RUN_TERMINATOR_RE = /\*\*|~~|\u2014\u2014/g
const TRAILING_PUNCT_RE = /[.,;:!?]/
const ASCII_HOST_RE = /^(?!-)[a-z\d-]+(?<!-)(?:\.(?!-)[a-z\d-]+(?<!-))+(?::\d{1,5})?$/i
const FUZZY_PRETEST_RE = /[a-z\d]\.[a-z]/i
const BARE_PREFIX = /^(?:(?:[a-z][a-z\d+.-]*:)?\/{0,2}|www\.?)$/i

/** Takes off the sentence's punctuation, but not a bracket that closes one of the address. */
export const splitTrailingPunctuation = (token: string): Readonly<{ core: string; trailing: string }> => {
  const countUnopened = (opening: string, closing: string) =>
    token.split(closing).length - token.split(opening).length
  const unopened = new Map([
    [')', countUnopened('(', ')')],
    // Plain text has these round the addresses of pictures and links.
    [']', countUnopened('[', ']')],
  ])
  let end = token.length
  for (; end > 0; end--) {
    const last = token.charAt(end - 1)
    const count = unopened.get(last) ?? 0
    if (count > 0) unopened.set(last, count - 1)
    else if (!TRAILING_PUNCT_RE.test(last)) break
  }
  return { core: token.slice(0, end), trailing: token.slice(end) }
}

export const hrefForToken = (token: string): string => (/^www\./i.test(token) ? `https://${token}` : token)

/** The address, when the pasted text is one address and nothing else. */
export const singlePasteUrl = (pasted: string): string | null => {
  const { core } = splitTrailingPunctuation(pasted.trim())
  return LINK_TOKEN.exec(core)?.[0] === core ? hrefForToken(core) : null
}

/** Pasted plain text as HTML with links; null when it holds no address. */
export const linkifyForPaste = (pasted: string): string | null => {
  const links = findStrictLinks(pasted)
  if (links.length === 0) return null
  const escapeText = (text: string): string => escapeHtml(text).replaceAll('&#39;', "'")
  return splitAtLinks(pasted, links)
    .map(part =>
      typeof part === 'string'
        ? escapeText(part)
        : `<a href="${escapeText(part.href)}" rel="${LINK_REL}">${escapeText(part.text)}</a>`,
    )
    .join('')
    .replace(/\r?\n/g, '<br>')
}

/** Makes links of the addresses below the root. Returns whether there were any. */
export const linkifyContainer = (root: Element, options?: LinkifyOptions): boolean =>
  linkifyContainerWith(root, STRICT_LINK_MATCHER, options)

export const linkifyReaderContainer = (root: Element, options?: LinkifyOptions): boolean =>
  linkifyContainerWith(root, READER_LINK_MATCHER, options)

export const findReaderLinks = (text: string): LinkMatch[] => {
  // Replaced by blanks of the same length, so that the offsets are those of the text.
  const shadow = text.replace(PROSE_PUNCT_RE, ' ').replace(RUN_TERMINATOR_RE, '  ')
  const links = findTokenLinks(shadow, trimReaderBoundary)
  if (!FUZZY_PRETEST_RE.test(shadow)) return links

  const isTaken = new Uint8Array(text.length)
  for (const { index, length } of links) isTaken.fill(1, index, index + length)
  for (const { schema, raw, index, lastIndex } of getFuzzyLinkify().match(shadow) ?? []) {
    const isOfMailAddress = text[index - 1] === '@' || text[lastIndex] === '@'
    if (schema || /^www\./i.test(raw) || isOfMailAddress) continue
    if (isTaken.subarray(index, lastIndex).includes(1)) continue
    const kept = trimReaderBoundary(raw)
    if (keepBareHost(kept)) links.push({ index, length: kept.length, text: kept, href: `https://${kept}` })
  }
  return links.sort((first, second) => first.index - second.index)
}

export const findStrictLinks = (text: string): LinkMatch[] =>
  findTokenLinks(text, token => splitTrailingPunctuation(token).core)

const STRICT_LINK_MATCHER: LinkMatcher = { pretest: text => LINK_TOKEN.test(text), find: findStrictLinks }

const READER_LINK_MATCHER: LinkMatcher = {
  pretest: text => FUZZY_PRETEST_RE.test(text) || LINK_TOKEN.test(text),
  find: findReaderLinks,
}

const findTokenLinks = (text: string, trim: (token: string) => string): LinkMatch[] =>
  [...text.matchAll(new RegExp(LINK_TOKEN_SOURCE, 'gi'))].flatMap(({ 0: token, index }) => {
    const kept = trim(token)
    return kept ? [{ index, length: kept.length, text: kept, href: hrefForToken(kept) }] : []
  })

const trimReaderBoundary = (token: string): string => {
  const kept = splitTrailingPunctuation(token).core
  // "mailto:..." has lost its colon with the dots.
  return BARE_PREFIX.test(kept) || /^mailto$/i.test(kept) ? '' : kept
}

const keepBareHost = (text: string): boolean => {
  const [host = ''] = text.split('/', 1)
  if (!ASCII_HOST_RE.test(host)) return false
  if (text.length > host.length + 1) return true
  const labels = host.replace(/:\d+$/, '').split('.')
  const written = labels.at(-1) ?? ''
  const domain = written.toLowerCase()
  if (WORD_LIKE_TLDS.has(domain)) return false
  return labels.length > 2 || (written === domain && !OURS_NOT_APPLES.has(domain))
}

/** The detector's own pattern for a bare host refuses a port. */
class PatternsWithPort extends REBuilder {
  override get_fuzzy_url_host_port(): RegExp {
    const host = String.raw`(?:(?:${this.get_domain().source})\.){1,10}(?:${this.get_tld().source})`
    return new RegExp(host + this.get_port().source + this.get_host_terminator().source)
  }
}

let fuzzyLinkify: LinkifyIt | undefined

const getFuzzyLinkify = (): LinkifyIt => {
  fuzzyLinkify ??= new LinkifyIt({
    fuzzyLink: true,
    fuzzyEmail: false,
    fuzzyIP: false,
    tlds: READER_LINK_TLDS,
    rebuilder: new PatternsWithPort(),
  })
  return fuzzyLinkify
}

const linkifyContainerWith = (
  root: Element,
  matcher: LinkMatcher,
  { skipPre = true }: LinkifyOptions = {},
): boolean => {
  const isSkipped = (element: Element): boolean => {
    const name = getLocalName(element)
    return !isHtmlElement(element) || SKIP_TAGS.has(name) || (skipPre && name === 'pre')
  }
  // Remembered: thousands of texts can lie within the same five hundred elements.
  const known = new Map<Element, boolean>()
  const isWithinSkipped = (element: Element | null): boolean => {
    if (element === null || element === root) return false
    const answer = known.get(element) ?? (isSkipped(element) || isWithinSkipped(getParentElement(element)))
    known.set(element, answer)
    return answer
  }
  const targets = listTextNodes(root).filter(
    node => matcher.pretest(node.data) && !isWithinSkipped(getParentElement(node)),
  )
  return targets.map(node => linkifyTextNode(node, matcher)).includes(true)
}

const linkifyTextNode = (node: Text, matcher: LinkMatcher): boolean => {
  const links = matcher.find(node.data)
  if (links.length === 0) return false
  const fragment = document.createDocumentFragment()
  for (const part of splitAtLinks(node.data, links))
    fragment.append(typeof part === 'string' ? part : createAnchor(part))
  node.replaceWith(fragment)
  return true
}

const createAnchor = ({ href, text }: LinkMatch): HTMLAnchorElement =>
  Object.assign(document.createElement('a'), { href, rel: LINK_REL, textContent: text })

const splitAtLinks = (text: string, links: readonly LinkMatch[]): (string | LinkMatch)[] => {
  const parts: (string | LinkMatch)[] = []
  let end = 0
  for (const link of links) {
    parts.push(text.slice(end, link.index), link)
    end = link.index + link.length
  }
  return [...parts, text.slice(end)].filter(part => part !== '')
}
