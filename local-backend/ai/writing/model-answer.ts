// Makes of a model's answer the HTML that goes into the message. Small models often answer in plain text or Markdown,
// and put a sentence or a fence around it.

import MarkdownIt from 'markdown-it'

// Indented lines are no code in a mail, and a line below a text makes no heading of it.
const markdown = new MarkdownIt('commonmark', { html: true, xhtmlOut: false, breaks: true }).disable([
  'code',
  'lheading',
  'reference',
])

/** Subject, people and questions to the user. */
const FIELDS = /^(?:\s*<(subject|to|cc|bcc|clarify)>.*?<\/\1>)*\s*/is
const UNFINISHED_FIELD = /^<(?:subject|to|cc|bcc|clarify)>/i
const TEXT_TAG = /<(?:p|br|div|span|ul|ol|li|b|strong|i|em|u|a|h[1-6]|table|blockquote)\b[^<>]*>/i
const TEXT_FENCE = /^[^\S\n]*```(?:html|xml|markdown|md|text|txt|plaintext|e?mail)?[^\S\n]*(?:\n|(?=<))/im
const SALUTATION = /^[^\n<`]*[,，]\s*\n/

/** What a model says before the fence with the mail is no longer than that. */
const MAX_ANNOUNCEMENT_LENGTH = 200
const MAX_FENCE_LENGTH = 20

/** Of a text that has arrived so far, the part that nothing can change any more: each answer begins with the last one. */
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

/** A new block ends the one before it. Of the last one only the first words of a paragraph are certain. */
const renderSettledText = (text: string): string => {
  const tokens = markdown.parse(text, {})
  const last = tokens.findLastIndex(({ level, nesting }) => level === 0 && nesting >= 0)
  const settled = markdown.renderer.render(tokens.slice(0, last), markdown.options, {})
  const [opening, inline] = tokens.slice(last)
  const words = opening?.type === 'paragraph_open' && CERTAIN_WORDS.exec(inline?.content ?? '')?.[0].trimEnd()
  return words ? `${settled}<p>${markdown.renderInline(words)}` : settled.trimEnd()
}

/** Before the first character that can format something. A line that begins with a letter begins no list. */
const CERTAIN_WORDS = /^(?=\p{L})(?:[^*_`[\]<&\\\n]|\n(?=\p{L}))*(?=\s)/u
