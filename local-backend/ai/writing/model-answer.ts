// Turns a model's answer into HTML for the message. Small models often answer in plain text or Markdown, and
// put a sentence or a code fence around it.

import MarkdownIt from 'markdown-it'

// In mail, indented lines are not code, and a line below a text does not make it a heading.
const markdown = new MarkdownIt('commonmark', { html: true, xhtmlOut: false, breaks: true }).disable([
  'code',
  'lheading',
  'reference',
])

/**
 * Matches the tags at the start of an answer that set the subject and the recipients or ask the user
 * something.
 */
const FIELDS = /^(?:\s*<(subject|to|cc|bcc|clarify)>.*?<\/\1>)*\s*/is
const UNFINISHED_FIELD = /^<(?:subject|to|cc|bcc|clarify)>/i
const TEXT_TAG = /<(?:p|br|div|span|ul|ol|li|b|strong|i|em|u|a|h[1-6]|table|blockquote)\b[^<>]*>/i
const TEXT_FENCE = /^[^\S\n]*```(?:html|xml|markdown|md|text|txt|plaintext|e?mail)?[^\S\n]*(?:\n|(?=<))/im
const SALUTATION = /^[^\n<`]*[,，]\s*\n/

/** The longest sentence that a model may put before the code fence. */
const MAX_ANNOUNCEMENT_LENGTH = 200
const MAX_FENCE_LENGTH = 20

/**
 * Renders what has arrived so far, up to the point that later text cannot change. Each result therefore
 * begins with the one before.
 */
export const readModelAnswer = (text: string, isWhole: boolean): string =>
  toHtml(text.trimStart().replace(isWhole ? /\s*(?:```)?\s*$/ : /\s*`*\s*$/, ''), isWhole)

const toHtml = (text: string, isWhole: boolean): string => {
  const fields = FIELDS.exec(text)?.[0] ?? ''
  const body = text.slice(fields.length)
  if (UNFINISHED_FIELD.test(body)) return text
  const [salutation] = SALUTATION.exec(body) ?? []
  const beginning = salutation ?? body.slice(0, MAX_ANNOUNCEMENT_LENGTH)
  const tagIndex = beginning.search(TEXT_TAG)
  const fence = TEXT_FENCE.exec(body)
  if (fence && fence.index < beginning.length && (tagIndex < 0 || fence.index < tagIndex)) {
    const fenced = body.slice(fence.index + fence[0].length).replace(/\s*```.*$/s, '')
    return fields + toHtml(fenced, isWhole)
  }
  if (tagIndex >= 0) return text
  const canBeAnnouncement = !salutation && body.length < MAX_ANNOUNCEMENT_LENGTH + MAX_FENCE_LENGTH
  if (canBeAnnouncement && !isWhole) return fields.trimEnd()
  return fields + (isWhole ? markdown.render(body).trimEnd() : renderSettledText(body))
}

/**
 * Renders the blocks that are complete. Of the last block, only the first words of a paragraph are certain.
 */
const renderSettledText = (text: string): string => {
  const tokens = markdown.parse(text, {})
  const last = tokens.findLastIndex(({ level, nesting }) => level === 0 && nesting >= 0)
  const settled = markdown.renderer.render(tokens.slice(0, last), markdown.options, {})
  const [opening, inline] = tokens.slice(last)
  const words = opening?.type === 'paragraph_open' && CERTAIN_WORDS.exec(inline?.content ?? '')?.[0].trimEnd()
  return words ? `${settled}<p>${markdown.renderInline(words)}` : settled.trimEnd()
}

/**
 * Matches the words before the first character that could be formatting. A line that begins with a letter
 * cannot start a list.
 */
const CERTAIN_WORDS = /^(?=\p{L})(?:[^*_`[\]<&\\\n]|\n(?=\p{L}))*(?=\s)/u
