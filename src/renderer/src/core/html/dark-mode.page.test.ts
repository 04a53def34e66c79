/*
 * Runs small mails through both dark-mode passes and checks the colours that come out. The first
 * tests compare the text of inline styles after `applyDarkModeRewrite`, which needs no layout. The
 * later ones put its result into a frame or a box of the page, because the second pass works on
 * computed styles. The style sheet imported here supplies the colours that one test reads from the
 * page. Tests that change the page register their cleanup before they assert, so a failure leaves
 * nothing behind for the next one.
 */
import '../../styles/tokens.css'
import { expect, it, onTestFinished, vi } from 'vitest'
import {
  applyDarkModeRewrite,
  runDarkModeRuntimePass,
  runDarkModeRuntimePassOn,
  showWrittenStyles,
} from './dark-mode.ts'
import { parseInertBody } from './dom-access.ts'
import {
  contrastRatio,
  DARK_EMAIL_THEME,
  getEmailThemeColors,
  LIGHT_EMAIL_THEME,
  parseColor,
} from './email-colors.ts'

const { surface, surfaceContainer, text, link, secondaryContainer } = DARK_EMAIL_THEME

// `null` marks a style that the first pass must leave alone. The blue `#3b78e7` shows the limits
// for size: at 13px it needs a contrast of 4.5 and is replaced, while bold 19px is above 18.67 and
// needs only 3. With `1em` the size is not known yet, so the lower limit applies and the second
// pass decides.
it.each([
  ['background:#FFF', `background: ${surface}`],
  ['background-color:#eef4ff;font-family:"a;b"', `background-color: ${surfaceContainer}; font-family: "a;b"`],
  ['color:#fff;COLOR:rgba(0,0,0,.5)', `color: ${text}`],
  [
    'border:1px solid #ddd;border-top:1px solid #f00',
    `border: 1px solid ${secondaryContainer}; border-top: 1px solid #f00`,
  ],
  ['background:#ffd400;color:#fff', 'background: #ffd400; color: #000000'],
  ['color:#3b78e7;font-size:13px', `color: ${text}; font-size: 13px`],
  ['color:#3b78e7;font-size:19px;font-weight:bold', null],
  ['color:#3b78e7;font-size:1em', null],
  ['background:#0b57d0;color:#fff', null],
  ['background:#fff url(a;b);color:#000 !important;border-color:#ffff', null],
  ['background:rgba(255,255,255,0.05);color:black', null],
])('rewrites the inline style %s', (style, expected) => {
  const html = applyDarkModeRewrite(`<p style='${style}'>a</p>`, DARK_EMAIL_THEME)
  // An unchanged style must keep its exact spelling, since serializing it again would add blanks.
  expect(parseInertBody(html).firstElementChild?.getAttribute('style')).toBe(expected ?? style)
})

it('gives a dark link the link colour', () => {
  expect(applyDarkModeRewrite('<a style="color:#333">a</a>', DARK_EMAIL_THEME)).toContain(
    `<a style="color: ${link}"`,
  )
})

it('judges text on a card that became transparent by the colour behind it', () => {
  const cardOnYellow =
    '<div style="background:#ffd400"><div style="background:#fff"><p style="color:#111">a</p></div></div>'
  // The card is rewritten before its paragraph and marked, so the search passes through it to the
  // yellow. There `#111` has enough contrast and stays; judged without a background it would
  // become the text colour.
  const html = applyDarkModeRewrite(cardOnYellow, { ...DARK_EMAIL_THEME, surface: 'transparent' })
  expect(html).toContain('<div style="background: transparent"')
  expect(html).toContain('<p style="color:#111">')
})

it('reads the colours from the page only for the theme that it shows', () => {
  const { dataset } = document.documentElement
  Object.assign(dataset, { theme: 'dark', accent: 'teal' })
  onTestFinished(() => {
    delete dataset.theme
    delete dataset.accent
  })
  // Both sides are parsed because the page may write the same colour in another notation.
  expect(parseColor(getEmailThemeColors(true).link)).toEqual(parseColor('#70cebd'))
  expect(getEmailThemeColors(false)).toEqual(LIGHT_EMAIL_THEME)
})

const GREYS = Array.from({ length: 16 }, (_, step) => `#${step.toString(16).repeat(3)}`)
/**
 * The named images hide `document.body` and `document.defaultView`, and the inputs hide the form's
 * `style` and `parentElement`. The passes must therefore read these from the prototypes. Named
 * colours, attributes and the style sheet are there for the second pass.
 */
const NEWSLETTER = `
  <style>.card { background: ivory; color: navy } .card a { color: #00e } h1 { color: #3b78e7 }</style>
  <img name=body><img name=defaultView>
  <table bgcolor=white><tr><td><font color=black>named</font><td bgcolor=gold>on gold<td bgcolor=#0b57d0>on blue</table>
  <div class=card>sheet <a href=#a>link</a><h1>large</h1></div>
  <div style="background:#ffd400"><div style="background:#fff"><p style="color:#111">white card on yellow</p></div></div>
  <div style="background:#ffd400"><div style="background:#222"><p style="color:#fff">dark card on yellow</p></div></div>
  <form style="background:white;color:black"><input type=hidden name=style><input type=hidden name=parentElement>form</form>
  ${GREYS.map(grey => `<p style="color:${grey}">grey</p><p style="background:${grey};color:black">on grey</p>`).join('')}`

it('gives all text of a newsletter enough contrast, and keeps the brand colours', async () => {
  // Lets the test reach into the frame's document, while scripts in it stay off.
  const frame = document.createElement('iframe')
  frame.sandbox.value = 'allow-same-origin'
  frame.srcdoc = `<body style="background:${surface};color:${text}">${applyDarkModeRewrite(NEWSLETTER, DARK_EMAIL_THEME)}`
  onTestFinished(() => frame.remove())
  await new Promise(resolve => document.body.appendChild(frame).addEventListener('load', resolve))
  const shown = frame.contentDocument as Document

  runDarkModeRuntimePass(shown, DARK_EMAIL_THEME)
  const once = shown.body.innerHTML
  runDarkModeRuntimePass(shown, DARK_EMAIL_THEME)
  expect(shown.body.innerHTML).toBe(once)

  const elements = [...shown.querySelectorAll('body, body *')]
  const texts = elements.filter(element => element.matches('font, td:not(:has(*)), .card, a, h1, p, form'))
  // 32 grey paragraphs and nine others: the `font`, two cells, the card, its link and heading, two
  // paragraphs on yellow and the form. The count guards against a selector that silently matches
  // less.
  expect(texts).toHaveLength(41)
  for (const element of texts) {
    // `elements` is in document order, so the last ancestor with a readable background is the
    // innermost one.
    const background = elements
      .filter(around => around.contains(element))
      .map(around => parseColor(getComputedStyle(around).backgroundColor))
      .findLast(color => color !== null)
    const color = parseColor(getComputedStyle(element).color)
    // On a coloured background the passes only ensure 3, the limit for large text. "white card on
    // yellow" doesn't start with "on" and needs 4.5.
    const needed = /^(on |large)/.test(element.textContent) ? 3 : 4.5
    expect(color && background && contrastRatio(color, background), element.outerHTML).toBeGreaterThanOrEqual(
      needed,
    )
  }
  const styleOf = (selector: string) => getComputedStyle(shown.querySelector(selector) as Element)
  expect(styleOf('[bgcolor=gold]').backgroundColor).toBe('rgb(255, 215, 0)')
  expect(styleOf('h1').color).toBe('rgb(59, 120, 231)')
})

it('shows selected text in the original styles of its mail for a while, but applies none that the mail has smuggled in', () => {
  const box = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => box.remove())
  const text = '<p style="color:#333">a</p>'
  const mail = `${text}<p data-vdv-style="background: url(/seen)">b</p>${text}`
  box.innerHTML = applyDarkModeRewrite(mail, DARK_EMAIL_THEME)
  runDarkModeRuntimePassOn(box, DARK_EMAIL_THEME)
  const readStyles = () => [...box.children].map(text => text.getAttribute('style'))
  const dark = readStyles()
  getSelection()?.setBaseAndExtent(box.children[0] as Element, 0, box.children[1] as Element, 1)
  const showDark = showWrittenStyles(box)
  // The second paragraph came without a style, so the empty text is restored and not the smuggled
  // one. The third lies outside the selection and stays dark.
  expect(readStyles()).toEqual(['color:#333', '', dark[2]])
  showDark()
  expect(readStyles()).toEqual(dark)
})

it('visits each element only a few times, however deeply they are nested', () => {
  const box = document.body.appendChild(document.createElement('div'))
  const readStyle = vi.spyOn(window, 'getComputedStyle')
  onTestFinished(() => {
    box.remove()
    readStyle.mockRestore()
  })
  box.innerHTML = '<div>'.repeat(100) + '<p>line</p>'.repeat(100)
  runDarkModeRuntimePassOn(box, DARK_EMAIL_THEME)
  // The pass reads at most four styles for each element, 800 for these 200. Without remembered
  // results the search for backgrounds alone could take 15,150: 5,050 for the nested boxes and 101
  // for each of the 100 lines.
  expect(readStyle.mock.calls.length).toBeLessThan(5 * 200)
})
