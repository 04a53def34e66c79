import { dropTooDeepStyles } from '#shared/mail/deep-styles.ts'

/**
 * Prepares HTML when it enters the application. Returns null for an HTML part without content, which would
 * hide the text beside it.
 */
export const readHtmlBody = (html: string, text: string | null | undefined): string | null =>
  text?.trim() && isBlankPage(html) ? null : dropTooDeepStyles(html)

/**
 * In characters. An empty page of an office program may contain several thousand characters of styles.
 * Longer pages are not checked.
 */
const LONGEST_BLANK_PAGE = 5000
const SHOWS_WITHOUT_WORDS = /<(?:img|svg|video|audio|object|hr|input|button|v:\w+)\b|\burl\(|\bbackground=/i
const UNSEEN = /<(head|style|script|title)\b.*?<\/\1\s*>|<!--.*?-->|<[^<>]*>|&(?:nbsp|zwnj|#160);|\s/gis

const isBlankPage = (html: string): boolean =>
  html.length <= LONGEST_BLANK_PAGE && !SHOWS_WITHOUT_WORDS.test(html) && html.replace(UNSEEN, '') === ''
