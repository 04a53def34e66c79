import highlighter from 'highlight.js/lib/common'

/** Longer code stays plain: colours would take seconds, and nobody reads that much. */
const LONGEST_HIGHLIGHTED = 100_000

/** Returns the code as HTML with colours. Without a known language it stays plain. */
export const highlightCode = (code: string, language: string): string =>
  code.length <= LONGEST_HIGHLIGHTED && highlighter.getLanguage(language)
    ? highlighter.highlight(code, { language, ignoreIllegals: true }).value
    : highlighter.highlight(code, { language: 'plaintext' }).value
