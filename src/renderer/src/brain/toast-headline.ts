// The assistant sums up in Markdown what it has learned. A toast has room for one sentence of it.

const HEADLINE_MAX_CHARS = 120

/** A full stop inside a number or an address ends nothing. */
const SENTENCE_END = /[。！？!?]|\.(?=$|[\s"')\]}»、，,;:])/

/** Empty when the summary holds nothing but marks. */
export const distilSummary = (summary: string): string => {
  const line = summary
    .split('\n')
    .map(stripLeadingMarkdown)
    .find(text => text !== '')
  if (line === undefined) return ''
  const end = SENTENCE_END.exec(line)
  const sentence = end ? line.slice(0, end.index + 1) : line
  if (sentence.length <= HEADLINE_MAX_CHARS) return sentence
  // The cut may have halved an emoji.
  return `${sentence.slice(0, HEADLINE_MAX_CHARS - 1).replace(/[\s\p{Surrogate}]+$/u, '')}…`
}

const stripLeadingMarkdown = (line: string): string =>
  line
    .trim()
    .replace(/^\*\*(.+?)\*\*\s*/, '$1 ')
    .replace(/^\s*(?:#{1,6}|-|\*|>+)\s*/, '')
    .trim()
