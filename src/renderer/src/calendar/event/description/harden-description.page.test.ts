/*
 * Runs hostile and ordinary descriptions through the hardening and checks the HTML that comes out.
 * Nothing may load from outside without consent, styles must stay within the description, and long
 * input must not hold up the window. The look of buttons and spacers has to survive.
 */
import { expect, test } from 'vitest'
import { parseInertBody, selectAll } from '#renderer/core/html/dom-access.ts'
import { FOREIGN_STYLE_SCOPE_CLASS, REFERENCE_MESSAGE_CLASS } from '#renderer/core/html/scoped-styles.ts'
import { _hardenRichDescription } from './harden-description.ts'

const HOST = 'tracker.example'
/**
 * A picture that carries its own data needs no network, so it is kept even without consent.
 */
const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAAAAACw='
/**
 * In CSS, `\72` is an escape for "r", so this spells `url` without containing the word.
 * `String.raw` keeps the backslash.
 */
const BACKSLASH_URL = String.raw`u\72l(https://${HOST}/a)`

test.each([
  `<img src="https://${HOST}/a.png" srcset="https://${HOST}/b.png 2x">`,
  `<picture><source srcset="https://${HOST}/a.png"><img src="${PIXEL}"></picture>`,
  `<p style="background:url( 'https://${HOST}/a' )">`,
  `<p style="--a:${BACKSLASH_URL};background:var(--a)">`,
  `<p style="background:/*&quot;*/${BACKSLASH_URL}/*&quot;*/">`,
  `<p style="background:image-set('https://${HOST}/a' 1x)">`,
  `<p style="background:url(x&quot;y);background:url(https://${HOST}/a);b:&quot;">`,
  `<style>@import "https://${HOST}/a.css"; @import url(https://${HOST}/b.css);</style>`,
  `<style>p { background: -webkit-image-set("https://${HOST}/a" 1x) }</style>`,
  `<style>p { --a: ${BACKSLASH_URL}; background: var(--a) }</style>`,
  `<style>@font-face { font-family: x; src: url(https://${HOST}/a.woff) }</style>`,
  `<div class="${FOREIGN_STYLE_SCOPE_CLASS}"><style>p { background: url(https://${HOST}/a) }</style></div>`,
  `<table background="https://${HOST}/a"><tr><td background="https://${HOST}/b">x</table>`,
  `<svg><image href="https://${HOST}/a"/></svg><video poster="https://${HOST}/a"></video>`,
  `<link rel="preconnect" href="https://${HOST}"><iframe src="https://${HOST}"></iframe>`,
  `<form action="https://${HOST}"><input type="image" src="https://${HOST}/a"></form>`,
  `<img src="${PIXEL}" onload="fetch('https://${HOST}')"><script>fetch('https://${HOST}')</script>`,
])('nothing loads from %s', html => {
  // "Agenda" has to remain, or a function that returned nothing would pass as well.
  const { html: hardened } = _hardenRichDescription(`<b>Agenda</b>${html}`)
  expect(hardened).toContain('Agenda')
  expect(hardened).not.toContain(HOST)
})

test.each([' ', 'url('])('a long row of "%s" in a style does not block the window', part => {
  // The bracket never closes, so no complete `url(...)` is found. The second check still sees
  // `url(`, and the whole style is dropped and reported as blocked.
  const html = `<p style='content:"url(${part.repeat(50_000)}"'>Agenda</p>`
  expect(_hardenRichDescription(html)).toEqual({ html: '<p>Agenda</p>', blockedRemote: true })
})

test('a long row of quotes in a class name does not block the window', () => {
  // Each escaped quote looks like the start of a string without an end. A pattern that insisted on
  // the closing quote would search the rest of the row again for each of them.
  const html = `<style>.a${'\\"'.repeat(300_000)} { color: red }</style><p>Agenda</p>`
  expect(_hardenRichDescription(html)).toMatchObject({ html: expect.not.stringContaining('style>') })
})

test("after the user's consent, pictures load over https only", () => {
  const html = ['https://a.example/1', 'http://b.example/2', 'cid:3', PIXEL]
    .map(address => `<img src="${address}"><p style="background:url(${address})">x</p>`)
    .join('')
  const { html: hardened, blockedRemote } = _hardenRichDescription(html, true)
  // Consent does not cover `http:` and `cid:`, so something was still blocked.
  expect(blockedRemote).toBe(true)
  const body = parseInertBody(hardened)
  expect(selectAll(body, 'img').map(image => image.getAttribute('src'))).toEqual([
    'https://a.example/1',
    PIXEL,
  ])
  expect(hardened).not.toMatch(/b\.example|cid:/)
  // The browser writes the address in quotes when it reads the style, and these are escaped within
  // the attribute.
  expect(hardened).toContain('url(&quot;https://a.example/1&quot;)')
})

test('a picture whose parts refer to each other is not shown', () => {
  // The address starts with `data:image/` and passes the check for images, so the limit on
  // drawings has to catch it.
  const html = '<p>Agenda</p><img src="data:image/svg+xml,<svg><use/><use/></svg>">'
  expect(_hardenRichDescription(html).html).toBe('<p>Agenda</p><img src="about:invalid">')
})

test("the description's own styles apply to it, and to nothing around it", () => {
  // The `div` already bears a class that marks confined styles. Unless that class is removed
  // first, its sheet would count as confined and could colour the whole page.
  const attack = (name: string) => `<div class="${name} note"><style>body, p { color: red }</style>`
  const { html, blockedRemote } = _hardenRichDescription(
    `<style>b { color: teal }</style><b>Agenda</b>${attack(FOREIGN_STYLE_SCOPE_CLASS)}${attack(REFERENCE_MESSAGE_CLASS)}`,
  )
  const sheets = selectAll(parseInertBody(html), 'style').map(({ textContent }) => textContent)
  const selectors = sheets.join('\n').match(/[^{}\n]+(?= \{)/g)
  // One selector list for each of the three sheets: none was lost, and every part of a list must
  // start with the scope.
  expect(selectors).toHaveLength(3)
  for (const selector of selectors?.flatMap(list => list.split(', ')) ?? [])
    expect(selector).toMatch(new RegExp(`^\\.${FOREIGN_STYLE_SCOPE_CLASS} `))
  expect(blockedRemote).toBe(false)
})

test('cells that were buttons or spacers keep their look, and a description without visible content counts as empty', () => {
  // The first cell holds nothing but its link, and "CENTER" must match in capitals too. The last
  // cell has "or" beside the link, so that link is no button.
  const cells =
    '<table><tr><td align="CENTER"> <a href="https://a.example">Join&nbsp;now</a></td><td>&nbsp;</td>' +
    '<td align="center">or <a href="https://a.example">later</a></td></tr></table>'
  const body = parseInertBody(_hardenRichDescription(cells).html)
  expect(selectAll(body, '[data-cta]').map(({ textContent }) => textContent)).toEqual(['Join\u00a0now'])
  expect(selectAll(body, '[data-spacer]')).toHaveLength(1)
  // The picture is removed before the check for visible content, and the blanks do not count. The
  // result is empty, but `blockedRemote` still tells that there was something.
  expect(_hardenRichDescription('<p> &nbsp;<img src="https://a.example/1"></p>')).toEqual({
    html: '',
    blockedRemote: true,
  })
})
