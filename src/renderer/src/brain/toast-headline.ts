// Shortens the assistant's summary of what it has learned, which is Markdown, to the one sentence that fits into a
// toast.

const HEADLINE_MAX_CHARS = 120

/** Matches the end of a sentence. A full stop inside a number or an address ends none. */
const SENTENCE_END = /[。！？!?]|\.(?=$|[\s"')\]}»、，,;:])/

/** Returns the first sentence, or an empty text when the summary contains nothing but Markdown marks. */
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
