/*
 * Runs the clean-up of foreign HTML in a real page and compares what comes out, mostly as text.
 * Normalised HTML is fed in again, since the result must not change on a second run. Where text
 * cannot prove the effect, the result is put into the page, and computed colours or pressed
 * buttons decide. Further cases cover the quoting of mails, the rewriting of style sheets and the
 * treatment of newlines, with one check on speed.
 */
import { describe, expect, it, onTestFinished } from 'vitest'
import { fastestRun } from '#tests/support/page/fastest-run.ts'
import { normalizeEditorHtml, parseCanonicalHtml, parseCanonicalTemplate } from './editor-html.ts'
import {
  collapseBlockGapWhitespace,
  materializeLooseNewlines,
  materializeStyledPreNewlines,
} from './html-newlines.ts'
import { sanitizeQuotedContent } from './quoted-html.ts'
import { _scopeStyles, FOREIGN_STYLE_SCOPE_CLASS, REFERENCE_MESSAGE_CLASS } from './scoped-styles.ts'

/**
 * The host has to be part of the document, or the sheets in it would not apply and its buttons
 * would open nothing.
 */
const show = (html: string): HTMLElement => {
  const host = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => host.remove())
  host.innerHTML = html
  return host
}

/** Written by the browser's command for an indent. */
const INDENTED = '<blockquote style="margin: 0 0 0 40px; border: none; padding: 0px;">'

describe('normalizeEditorHtml', () => {
  // Some rows turn on small differences. The tab within the address is dropped before the scheme
  // is compared. The name body is taken from an img but not from a link, because links do not
  // become members of the document. The name a stays on an img since no member is called that.
  it.each([
    [
      '<pre>\r\n\r\na</pre><p title="a\nb"><!--c\nd--></p>',
      '<pre>\n\na</pre><p title="a\nb"><!--c\nd--></p>',
    ],
    ['<LISTING>\n\na</LISTING>', '<listing>\n\na</listing>'],
    ['<textarea\n>\n\na</textarea>', '<textarea>\n\na</textarea>'],
    [
      '<p>a</p>\n <p>b</p> &nbsp;\n<p><b>c</b> <i>d</i></p>',
      '<p>a</p><p>b</p>&nbsp;<p><b>c</b> <i>d</i></p>',
    ],
    [
      '<a href="java\tscript:go()" ONCLICK=go()>a</a><script>go()</script><meta>',
      '<a href="blocked:go()">a</a>',
    ],
    [
      '<a href="data:text/html,x"></a><img src="data:image/png,A">',
      '<a href="blocked:x"></a><img src="data:image/png,A">',
    ],
    ['<template><img onerror=go()>\n</template>', '<template><img>\n</template>'],
    ['<form onclick=go()><input name=attributes></form>', '<form><input name="attributes"></form>'],
    ['a<noscript><!--</noscript><img src=x onerror=go()>--></noscript>', 'a'],
    ['<blockquote>a</blockquote>', '<blockquote spellcheck="false">a</blockquote>'],
    [`${INDENTED}own text</blockquote>`, `${INDENTED}own text</blockquote>`],
    ['<plaintext>a<b>', '<xmp>a<b></xmp>'],
    ['<style>p { content: "\\3c/style><img>" }</style>a', 'a'],
    [
      '<!-- c --><html><head><title>t</title><style><!-- p, b { color: red } --></style></head><body><img name=body>',
      '<div class="vedovud-foreign-style"><style>.vedovud-foreign-style p, .vedovud-foreign-style b { color: red; }</style><img></div>',
    ],
    [
      '<img name=body><img name=a id=createElement><form name=forms></form><a name=body id=b>c</a>',
      '<img><img name="a"><form></form><a name="body" id="b">c</a>',
    ],
  ])('turns %j into HTML that a second run leaves alone', (html, expected) => {
    expect(normalizeEditorHtml(html)).toBe(expected)
    // The expected text must be a fixed point itself, not just the end of the first run.
    expect(normalizeEditorHtml(expected)).toBe(expected)
  })

  it.each([
    '<form><math><mtext></form><form><mglyph><style></math><img src onerror=go()>',
    '<style>p { background: var(--a); background-color: red } b { --x: "open</style><p>a',
  ])('settles on markup that changes when it is written out: %s', html => {
    // The exact result is left open here. What counts is that it is stable and, parsed once more,
    // holds no handler.
    const once = normalizeEditorHtml(html)
    expect(normalizeEditorHtml(once)).toBe(once)
    expect(parseCanonicalTemplate(once, document).content.querySelector('[onerror]')).toBeNull()
  })

  const RED = '{ color: rgb(255, 0, 0) !important }'
  // Some rows reach for the page directly, others hide brackets and commas in escapes, strings or
  // comments to mislead whoever splits the selectors. The last registers a property, which would
  // hold for the whole document.
  it.each([
    `body, * ${RED}`,
    `@layer a { body, * ${RED} }`,
    `@layer a\\{\\}\\*\\{color\\:red\\} { * ${RED} }`,
    `@media all { @supports (color: red) { @container (width > 0px) { * ${RED} } } }`,
    `@scope (body) { * ${RED} } b ${RED}`,
    `b { body:has(&) ${RED} } b ${RED}`,
    `.${REFERENCE_MESSAGE_CLASS} ~ *, .${FOREIGN_STYLE_SCOPE_CLASS} + *, b ${RED}`,
    `.a\\(, [a="\\\\"], * ${RED}`,
    `:is(& !/*(*/), * ${RED} b ${RED}`,
    `:is(& url(a[)), * ${RED} b ${RED}`,
    `@property --ink { syntax: "*"; inherits: false; initial-value: red } b ${RED}`,
  ])('keeps %s inside the mail that brought it', css => {
    const sheet = `<style>${css}</style>`
    const quote = (mail: string) =>
      `<div class="${REFERENCE_MESSAGE_CLASS}">${sanitizeQuotedContent(mail)}</div>`
    // The same sheet comes in the head, at the end and at the start of the body, without a
    // document around it, and in a body that carries the class of the quote itself.
    for (const draft of [
      quote(`<html><head>${sheet}</head><body><b>in</b></body></html>`),
      quote(`<html><body><b>in</b>${sheet}</body></html>`),
      quote(`<html><body>${sheet}<b>in</b></body></html>`),
      quote(`${sheet}<b>in</b>`),
      `<body class="${REFERENCE_MESSAGE_CLASS}"><b>in</b>${sheet}`,
    ]) {
      const html = normalizeEditorHtml(draft)
      expect(normalizeEditorHtml(html)).toBe(html)
      // The paragraph stands beside the mail, not in it. Its colour is black unless the
      // registration of --ink gets through, whose initial value is red.
      const host = show(`${html}<p style="color: var(--ink, black)">out</p>`)
      // Without a container around the mail, the query for a width above 0px would not match, and
      // its rule could not colour the text inside.
      host.style.containerType = 'inline-size'
      const isRed = (element: Element) => getComputedStyle(element).color === 'rgb(255, 0, 0)'
      // In order: the page, the bold text of the mail, the paragraph outside. The true in the
      // middle matters as well, as dropping the sheet altogether would otherwise pass.
      expect([document.body, ...host.querySelectorAll('b, p')].map(isRed), html).toEqual([false, true, false])
      // The clean-up of show waits for the end of the test. Until then the sheet of this draft
      // would also colour the mail of the next one.
      host.remove()
    }
  })
})

it('scopes each selector, keeps font faces and drops imports', () => {
  const css = `@import url(//x.example/?a=1;2); [a="1,2"], :is(b, i), .s p { top: 0 } @media print { }
    @font-face { font-family: f }`
  // Commas in a string or within brackets do not split a selector, and one that already starts
  // with the scope gets no second prefix. The empty media rule disappears.
  expect(_scopeStyles(css, '.s')).toBe(
    '.s [a="1,2"], .s :is(b, i), .s p { top: 0px; }\n@font-face { font-family: f; }',
  )
})

it('does not change the fonts and animations of the page', () => {
  const own = document.head.appendChild(document.createElement('style'))
  onTestFinished(() => own.remove())
  own.textContent = ':root { --font-ui: Inter, "Noto Sans", sans-serif } @keyframes turn { }'
  // The first three all name fonts that the variable of the page lists: case does not count, and
  // \49 is an escaped I.
  const faces = ['"noto sans"', 'INTER', '\\49nter', 'Aptos', 'Own'].map(
    name => `@font-face { font-family: ${name}; src: local("Serif") }`,
  )
  const kept = _scopeStyles(`${faces.join('')} @keyframes turn { } @keyframes fade { }`, '.s')
  expect(kept.match(/font-family: [^;]+|@keyframes \w+/g)).toEqual(['font-family: Own', '@keyframes fade'])
})

it('opens nothing above the window when a button of the mail is pressed', () => {
  const mail = `<button popovertarget=a>A</button><p id=a popover>a</p>
    <button command=show-modal commandfor=b>B</button><dialog id=b>b</dialog>`
  const host = show(normalizeEditorHtml(mail))
  for (const button of host.querySelectorAll('button')) button.click()
  // Both buttons must still be there, or nothing would have been pressed and the next check would
  // prove nothing.
  expect(host.querySelectorAll('button')).toHaveLength(2)
  expect(host.querySelector(':popover-open, :modal')).toBeNull()
})

it('drops a sheet that is nested too deep to be read', () => {
  expect(normalizeEditorHtml(`<style>${'@media all {'.repeat(6000)}</style>a`)).toBe('a')
})

it('quotes the text of a mail without its title, forms, scripts, data and addresses of our files', () => {
  const mail = `<!-- 1 --><html><title>News</title><form action=x>kept</form><script>go()</script><object></object><p data-a=1 onclick=go()>a</p><img src="vedovud-attachment://inline/1">`
  expect(sanitizeQuotedContent(mail)).toBe('kept<p>a</p><img>')
})

// The second head brings the same kind of picture in a style sheet, so the address has to vanish
// from there too.
it.each([
  '',
  '<html><head><style>b { background: url("data:image/svg+xml,<svg><use/><use/>") }</style></head>',
])('quotes no picture whose parts show one another, behind "%s"', head => {
  const quoted = sanitizeQuotedContent(
    `${head}<p>a</p><img src="data:image/svg+xml,<svg><use/><use/></svg>">`,
  )
  expect(quoted).toContain('<p>a</p><img')
  expect(quoted).not.toContain('data:')
})

it('parses in the context of a range', () => {
  const range = new Range()
  // Parsed outside a table row, the cell would lose its tags and leave bare text.
  range.selectNodeContents(document.createElement('tr'))
  expect(parseCanonicalHtml('<td>a\n</td>', document, range).innerHTML).toBe('<td>a\n</td>')
})

describe('newlines', () => {
  it.each([
    ['<div>a\r\n\nb</div>', '<div>a<br><br>b</div>'],
    ['<style>p{\n}</style><p>x</p>\n a\nb\n<br>', '<style>p{\n}</style><p>x</p>\n a<br>b\n<br>'],
    ['<pre>a\nb</pre><code>a\nb</code><p style="white-space:pre-wrap"><b>a\nb</b></p>', null],
    ['<p>\n a\nb\n</p>', '<p>\n a<br>b\n</p>'],
    ['<p>\n <b>\n a\n </b>\n</p>', null],
    ['<p><b>a\n</b>b</p>', '<p><b>a<br></b>b</p>'],
  ])('turns loose newlines in %j into line breaks', (html, expected) => {
    // A null in the table means that the HTML stays as it is.
    expect(materializeLooseNewlines(html)).toBe(expected ?? html)
  })

  it.each([
    ['<p>One\n  two</p>', '<p>One two</p>'],
    ['<style><!-- p{white-space:pre-wrap} --></style><p>One\ntwo</p>', null],
    ['<body style="white-space: pre-line"><p>One\ntwo</p>', '<p>One<br>two</p>'],
  ])('joins wrapped lines of plain text, unless a style preserves them: %j', (html, expected) => {
    // Here null means that the newline becomes a line break instead of being joined. Each such row
    // holds a single newline, as replace with a string changes just the first.
    expect(materializeLooseNewlines(html, html, 'One two')).toBe(expected ?? html.replace('\n', '<br>'))
  })

  it('turns newlines that only a style preserves into line breaks, and counts them', () => {
    // None of these newlines is kept by the style of the div: two elements reset it, pre keeps its
    // own, and the last stands directly in a table.
    const untouched =
      '<i style="white-space:normal">c\nd</i><i style="all:initial">c\nd</i><pre>\ne</pre><table>\n<tbody></tbody></table>'
    expect(
      materializeStyledPreNewlines(`<div style="white-space:pre-line">a\n\nb${untouched}</div>`),
    ).toEqual({
      html: `<div style="white-space:pre-line">a<br><br>b${untouched}</div>`,
      nodes: 1,
      newlines: 2,
    })
  })
})

it('removes the gaps in a long thread of nested quotes without visiting all quotes for each one', () => {
  const lines = '<p style="margin: 0"><span>A line of the answer</span></p>\n'.repeat(4)
  const html = `<blockquote style="margin: 0">${lines}`.repeat(450)
  const parse = () => parseCanonicalHtml(html, document)
  // The time for parsing is the yardstick, so the limit does not depend on the speed of the
  // machine.
  const parseMs = fastestRun(parse)
  // Collapsing changes the tree, so each run needs a fresh one, parsed beforehand to keep that out
  // of the measured time.
  const threads = Array.from({ length: 4 }, parse)
  // Runs take their trees from this copy, while threads keeps all four for the last check. A fifth
  // run would find it empty and fail; a run too few would leave a tree with its newlines.
  const left = [...threads]
  const collapseMs = fastestRun(() => collapseBlockGapWhitespace(left.pop() ?? expect.unreachable()))
  expect(collapseMs).toBeLessThan(5 * parseMs)
  for (const thread of threads) expect(thread.innerHTML).not.toContain('\n')
})
