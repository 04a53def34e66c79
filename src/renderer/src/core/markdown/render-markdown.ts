// Turns Markdown of strangers and of the assistant into HTML that a window can insert. The container that shows it has
// the class `markdown`.

import createSanitizer from 'dompurify'
import MarkdownIt from 'markdown-it'
import { hrefForToken } from '../html/link-detection.ts'
import { i18n } from '../i18n/i18n.ts'
import { CODE_BLOCK_CLASS, COPY_BUTTON_CLASS, ensureCodeCopyDelegation } from './copy-code.ts'
import { stripInteractive, stripRemoteImages, unwrapDeadAnchors } from './dead-links.ts'
import { highlightCode } from './highlight-code.ts'
import { readSpacelessEmphasis } from './spaceless-emphasis.ts'

type MarkdownOptions = Readonly<{
  /** Removes links and buttons, for text that lies in a control. */
  stripInteractive?: boolean
  /** Removes pictures from the web, for text of strangers: a picture tells its server who reads it, and when. */
  blockRemoteImages?: boolean
}>

/**
 * The parser shows HTML in the source as text. The sanitizer would let forms pass, and boxes that cover the whole
 * window.
 */
const markdown = new MarkdownIt({ html: false, linkify: true, breaks: true }).use(readSpacelessEmphasis)
// "README.md" is a file here, not a site of Moldova.
markdown.linkify.set({ fuzzyLink: false, fuzzyEmail: false })

/** An address without "https://" would count as one of this window, and its link would be removed. */
const { normalizeLink } = markdown
markdown.normalizeLink = address => normalizeLink(hrefForToken(address))

const sanitizer = createSanitizer(window)

/** The one HTML element that is accepted, because Markdown has no sign for it: a new line in a cell of a table. */
markdown.inline.ruler.before('html_inline', 'line_break', (state, silent) => {
  const found = /^<br\s*\/?>/i.exec(state.src.slice(state.pos, state.pos + 8))
  if (!found) return false
  if (!silent) state.push('hardbreak', 'br', 0)
  state.pos += found[0].length
  return true
})

const { link_open: openLink } = markdown.renderer.rules
markdown.renderer.rules.link_open = (tokens, index, options, environment, renderer) => {
  tokens[index]?.attrSet('target', '_blank')
  tokens[index]?.attrSet('rel', 'noopener noreferrer')
  return (
    openLink?.(tokens, index, options, environment, renderer) ?? renderer.renderToken(tokens, index, options)
  )
}

markdown.renderer.rules.fence = (tokens, index) => {
  const { content = '', info = '' } = tokens[index] ?? {}
  const language = info.trim().split(/\s+/)[0] ?? ''
  const label = markdown.utils.escapeHtml(i18n.global.t('common.copy'))
  const button = `<button type="button" class="${COPY_BUTTON_CLASS}">${label}</button>`
  return `<div class="${CODE_BLOCK_CLASS}"><pre><code>${highlightCode(content, language)}</code></pre>${button}</div>\n`
}

ensureCodeCopyDelegation()

export const renderMarkdown = (source: string | null | undefined, options: MarkdownOptions = {}): string => {
  if (!source) return ''
  const html = unwrapDeadAnchors(
    sanitizer.sanitize(markdown.render(source), {
      USE_PROFILES: { html: true },
      ADD_ATTR: ['target', 'rel'],
    }),
  )
  const still = options.stripInteractive ? stripInteractive(html) : html
  return options.blockRemoteImages ? stripRemoteImages(still) : still
}

/**
 * Splits a text into its paragraphs, lists, tables and so on, which can be rendered one by one. Joined, they are the
 * text again.
 */
export const splitBlocks = (source: string): readonly string[] => {
  const tokens: ReturnType<typeof markdown.parse> = []
  // Only the renderer, not this parser, knows line breaks of Windows.
  markdown.block.parse(source.replaceAll('\r', ' '), markdown, {}, tokens)
  const lines = source.split('\n')
  const starts = tokens.flatMap(({ level, map }) => (level === 0 && map ? [map[0]] : []))
  // Empty lines at the beginning belong to the first block.
  const ends = [...starts.slice(1), lines.length]
  return ends.map((end, index) => {
    const block = lines.slice(ends[index - 1] ?? 0, end).join('\n')
    return end < lines.length ? `${block}\n` : block
  })
}
