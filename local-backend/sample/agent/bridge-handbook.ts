/*
 * Builds a printable handbook as a single HTML file, and the tool answer that refers to it. Each
 * entry of the page list becomes one section with its title as the heading. The file's path and
 * the answer take the name from the same constant, so the answer always points to the delivered
 * document.
 */
import type { Delivery } from '../../agent/delivery.ts'

/**
 * Title and body of each page. The body is inserted as HTML without escaping, so a plain `<` or
 * `&` has to be written as an entity. The number of entries is the number of sections, and a
 * conversation of the sample mentions that there are three.
 */
const PAGES = [
  [
    'Care of the canal footbridge',
    '<p>For the harbour office. The deck is oak, and oak needs little: oil in spring, and a broom in autumn.</p>',
  ],
  [
    'Through the year',
    `<table>
<tr><th>When</th><th>What</th><th>Who</th></tr>
<tr><td>Each spring</td><td>Oil the deck</td><td>Harbour office</td></tr>
<tr><td>Each year</td><td>Tighten the nets</td><td>Owen, Jonas</td></tr>
<tr><td>Each storm</td><td>Look for loose bolts</td><td>Whoever is near</td></tr>
</table>`,
  ],
  [
    'Oiling the deck',
    '<ol><li>Close the bridge at both ends.</li><li>Wash the planks with fresh water.</li><li>Oil them once the wood is dry.</li></ol><p>Never use salt against ice. It eats the bolts.</p>',
  ],
] as const

/**
 * Also the folder name: the file is delivered as `Bridge handbook.doc/index.html`.
 */
const NAME = 'Bridge handbook'

/** The result of the tool call that shows the handbook. */
export const renderedHandbook = (projectId: string): string =>
  JSON.stringify({ project_id: projectId, doc: NAME, title: NAME, format: 'paged_html', rev: '1' })

/** A sample document with three pages. */
export const bridgeHandbook = (): Delivery => ({
  path: `${NAME}.doc/index.html`,
  content: `<!doctype html>
<html lang="en"><meta charset="utf-8"><title>${NAME}</title>
<link rel="stylesheet" href="/static/paged/paged.css"><script src="/static/paged/paged.js"></script>
<style>
  .page { color: #1f3347; font: 13pt/1.5 Georgia, serif }
  th, td { padding: 6pt 18pt 6pt 0; border-bottom: 1px solid #c9c3b8; text-align: start }
</style>
${PAGES.map(([title, text]) => `<section class="page"><h1>${title}</h1>${text}</section>`).join('\n')}
</html>
`,
})
