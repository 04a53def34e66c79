import MarkdownIt from 'markdown-it'
import { readSpacelessEmphasis } from './spaceless-emphasis.ts'

/** A parser that recognises HTML only to leave it out. Nothing here is ever rendered. */
const markdown = new MarkdownIt({ html: true }).use(readSpacelessEmphasis)

/** Returns the words of a Markdown text in one line. */
export const plainMarkdownExcerpt = (source: string | null): string =>
  markdown
    .parse(source ?? '', {})
    .flatMap(token => {
      if (token.type === 'fence' || token.type === 'code_block') return [token.content]
      return token.children ? [token.children.map(wordsOf).join('')] : []
    })
    .join(' ')
    .replace(/\s+/g, ' ')
    .trim()

const wordsOf = ({ type, content }: Readonly<{ type: string; content: string }>): string => {
  if (type === 'softbreak' || type === 'hardbreak') return ' '
  return type === 'text' || type === 'code_inline' ? content : ''
}
