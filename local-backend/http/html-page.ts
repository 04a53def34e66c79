import { escapeHtml } from '#shared/mail/plain-html.ts'
import type { Answer } from '../answers.ts'

type Link = Readonly<{ text: string; address: string }>

const STYLE = `
  :root { color-scheme: light dark }
  body { display: grid; place-content: center; min-height: 90vh; font: 16px/1.5 system-ui }
  a { display: block; margin: 12px 0; padding: 10px 16px; border: 1px solid; border-radius: 8px; color: inherit }
  nav { display: flex; flex-wrap: wrap; gap: 8px; max-width: 40em } nav a { margin: 0 }
  p { max-width: 40em }
  label { display: grid; margin: 12px 0 } input, textarea, select, button { font: inherit; padding: 8px }
`

/**
 * Creates a web page with a heading, a sentence and links. `script` must never contain text from a request.
 */
export const htmlPage = (title: string, text: string, links: readonly Link[], script = ''): Answer =>
  htmlDocument(title, text, linkList(links) + (script && `<script>${script}</script>`))

export const linkList = (links: readonly Link[]): string =>
  links.map(link => `<a href="${escapeHtml(link.address)}">${escapeHtml(link.text)}</a>`).join('')

/** Creates a web page. `content` is HTML, in which the caller has escaped all text from outside. */
export const htmlDocument = (title: string, text: string, content: string): Answer => ({
  status: 200,
  headers: { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' },
  body: `<!doctype html>
<html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${escapeHtml(title)}</title><style>${STYLE}</style>
<main><h1>${escapeHtml(title)}</h1><p>${escapeHtml(text)}</p>${content}</main></html>`,
})
