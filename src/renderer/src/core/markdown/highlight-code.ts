import highlighter from 'highlight.js/lib/common'

/** Colours help nobody to read more, and cost seconds. */
const LONGEST_HIGHLIGHTED = 100_000

/** The code as HTML. Without a known language it stays plain. */
export const highlightCode = (code: string, language: string): string =>
  code.length <= LONGEST_HIGHLIGHTED && highlighter.getLanguage(language)
    ? highlighter.highlight(code, { language, ignoreIllegals: true }).value
    : highlighter.highlight(code, { language: 'plaintext' }).value
