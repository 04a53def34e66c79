/*
 * Renders mail in real iframes and checks the computed styles and sizes, because the outcome
 * depends on the browser's cascade and layout. `read` builds the reading frame's document and
 * loads it, `capture` turns the loaded page back into HTML, `buildPrintDocument` makes the printed
 * page of that, and `draw` loads it again for measuring. The last test needs no layout and only
 * parses the HTML.
 */
import { expect, onTestFinished, test } from 'vitest'
import { cdp } from 'vitest/browser'
import { DARK_EMAIL_THEME, getEmailThemeColors } from '#renderer/core/html/email-colors.ts'
import { fitPictures } from '../body/fit-pictures.ts'
import { buildFrameDocument } from '../body/frame-document.ts'
import { buildPrintDocument, type PrintOptions } from './print-document.ts'

/**
 * The message works against the print styles on purpose: it has `!important` colours, a rule for
 * the header's own class, and a heading that is visible only through its gradient.
 */
const MAIL = `<style>p { color: red !important; background: yellow !important } .vdv-print-subject { color: red !important }</style>
  <p>Hello <a href="https://example.com/">you</a></p>
  <h2 style="background: linear-gradient(red, blue) text; -webkit-text-fill-color: transparent">Sale</h2>`

/**
 * With no subject, rows or date this yields no header, so each test adds just what it checks.
 */
const EMPTY: PrintOptions = {
  subject: '',
  renderedBodyDoc: '<html><head></head><body><p>Hello</p></body></html>',
  includeHeader: true,
  headerRows: [],
  dateText: '',
  dateLabel: 'Date',
  surfaceColor: '#1f1f1f',
  pageSize: 'A4',
}

/**
 * Loads the HTML in a frame 600 pixels wide, the width the size checks below rely on. Before the
 * load event `contentDocument` would still be the blank first page.
 */
const draw = async (html: string) => {
  const frame = document.createElement('iframe')
  frame.width = '600'
  frame.srcdoc = html
  onTestFinished(() => frame.remove())
  await new Promise(resolve => document.body.appendChild(frame).addEventListener('load', resolve))
  const shown = frame.contentDocument as Document
  return { shown, styleOf: (selector: string) => getComputedStyle(shown.querySelector(selector) as Element) }
}

/**
 * The SVG uses single quotes inside, so that the address fits into a `src="…"` attribute.
 */
const drawing = (width: number, height: number): string =>
  `data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='${width}' height='${height}'/>`

const read = (theme: 'light' | 'dark', htmlBody = MAIL) => {
  const body = {
    htmlBody,
    loadRemoteImages: false,
    inlineImages: new Map([['logo', drawing(400, 200)]]),
    inlineDownloads: new Map(),
  }
  const look = { theme, colors: getEmailThemeColors(theme === 'dark'), font: '14px sans-serif' }
  const { html } = buildFrameDocument({ ...body, imagePlaceholder: '', locale: 'en-US' }, look)
  return draw(html)
}

/**
 * `outerHTML` of the root element has no doctype, so these captures also exercise the branch that
 * adds one.
 */
const capture = async (...mail: Parameters<typeof read>): Promise<string> =>
  (await read(...mail)).shown.documentElement.outerHTML

test('a light message is printed on white and a dark one on its dark background, whatever its own styles say', async () => {
  // `$&` and `$1` would be expanded by a replacement given as a string, and the tags must come out
  // as text.
  const subject = 'Offer $& <b>$1</b>'
  const print = async (theme: 'light' | 'dark', surfaceColor: string) =>
    draw(buildPrintDocument({ ...EMPTY, subject, surfaceColor, renderedBodyDoc: await capture(theme) }))

  const light = await print('light', '#ffffff')
  expect(light.shown.querySelector('h1')?.textContent).toBe(subject)
  expect(light.shown.body.firstElementChild?.className).toBe('vdv-print-header-block')
  // `#1a1a1a` is 26, 26, 26: the message's red gives way although it is `!important`, and its
  // yellow background becomes transparent.
  expect([light.styleOf('p').color, light.styleOf('p').backgroundColor]).toEqual([
    'rgb(26, 26, 26)',
    'rgba(0, 0, 0, 0)',
  ])
  expect([light.styleOf('a').color, light.styleOf('h1').color]).toEqual([
    'rgb(26, 79, 214)',
    'rgb(13, 15, 20)',
  ])
  // The message made the fill transparent. Once the gradient is gone, the heading is readable only
  // if the fill follows the text colour.
  expect(light.styleOf('h2').webkitTextFillColor).toBe('rgb(26, 26, 26)')

  // Written out unchanged, the second value would end its rule and hide the whole page. It has to
  // end in the default surface, 31, 31, 31, the same colour the theme's surface gives.
  for (const surface of [DARK_EMAIL_THEME.surface, 'red; } * { display: none }']) {
    const dark = await print('dark', surface)
    expect([dark.styleOf('body').backgroundColor, dark.styleOf('h1').color]).toEqual([
      'rgb(31, 31, 31)',
      'rgb(255, 255, 255)',
    ])
  }
})

test('pictures keep their proportions on the screen and on paper', async () => {
  // The photo is halved to fit 600 pixels, so 800 becomes 400. The spacer and lines stretch a 1 by
  // 1 picture and must keep the given size. A 400 by 200 logo with height 20 becomes 40 wide, and
  // the icon must not be squeezed by the long text beside it.
  const mail = `<img id="photo" width="1200" height="800" src="${drawing(1200, 800)}">
    <img id="spacer" width="300" height="10" src="${drawing(1, 1)}">
    <img id="line" width="100%" height="2" src="${drawing(1, 1)}">
    <img id="mark" width="40px" height="2px" src="${drawing(1, 1)}">
    <img id="logo" height="20" src="cid:logo"><img id="sign" height="20" src="${drawing(400, 200)}">
    <table><tr><td><img id="icon" width="30" src="${drawing(30, 30)}">
      <td>${'Words of a claim. '.repeat(50)}</table>`
  const onScreen = await read('light', mail)
  // Runs before the HTML is captured, so whatever it changes in the page is carried into the
  // printed one.
  fitPictures(onScreen.shown.body)
  const renderedBodyDoc = onScreen.shown.documentElement.outerHTML
  for (const { styleOf } of [onScreen, await draw(buildPrintDocument({ ...EMPTY, renderedBodyDoc }))]) {
    const sizeOf = (id: string) => `${styleOf(id).width} ${styleOf(id).height}`
    // The browser loads the pictures that came with the mail late.
    await expect
      .poll(() => ['#photo', '#spacer', '#line', '#mark', '#logo', '#sign', '#icon'].map(sizeOf))
      .toEqual(['600px 400px', '300px 10px', '600px 2px', '40px 2px', '40px 20px', '40px 20px', '30px 30px'])
  }
})

test.each([
  ['light', 'dark', 'rgb(51, 51, 51)'],
  ['dark', 'light', 'rgb(238, 238, 238)'],
] as const)(
  'mail with colours for both themes takes those of the %s window on a %s desktop',
  async (theme, desktop, color) => {
    const prefer = (value: string) =>
      cdp().send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] })
    // Registered before the first change, so the emulated scheme is reset even when the test
    // fails. It would otherwise carry over to later tests in the same page.
    onTestFinished(async () => void (await prefer('')))
    await prefer(desktop)
    // `#333` is 51 in each channel and `#eee` is 238, so the colour tells which of the two rules
    // applied.
    const mail =
      '<style>b { color: #333 } @media (prefers-color-scheme: dark) { b { color: #eee } }</style><b>Hello'
    expect((await read(theme, mail)).styleOf('b').color).toBe(color)
  },
)

test('the styles of the message do not change the headings and tables of the header', async () => {
  // `nowrap` would put all twelve recipients on one line, and centring and capitals would reach
  // the subject by inheritance or directly.
  const mail = `<style>
    body { text-align: center } h1 { text-transform: uppercase } td { border: 1px solid; white-space: nowrap }
    </style><table><tr><td>1</td></tr></table>`
  const contacts = Array(12).fill({ name: 'Ada', address: 'ada@mail.test' })
  const { shown, styleOf } = await draw(
    buildPrintDocument({
      ...EMPTY,
      subject: 'Plan',
      headerRows: [{ label: 'To', contacts, isFrom: false }],
      renderedBodyDoc: await capture('light', mail),
    }),
  )
  // A scroll width equal to the frame's means that nothing runs off sideways.
  expect(shown.documentElement.scrollWidth).toBe(600)
  const { textAlign, textTransform } = styleOf('h1')
  expect([textAlign, textTransform]).toEqual(['start', 'none'])
})

test('the header names people once, and is left out when it is empty', () => {
  // Lists the texts of the header in document order, or gives null when there is no header.
  const headerOf = (options: Partial<PrintOptions>) => {
    const html = buildPrintDocument({ ...EMPTY, ...options })
    const header = new DOMParser().parseFromString(html, 'text/html').querySelector('.vdv-print-header-block')
    return header && [...header.querySelectorAll('h1, div, td')].map(({ textContent }) => textContent)
  }
  const ada = { name: 'Ada & Co', address: 'ada@example.com' }
  const bare = { name: 'jo@example.com', address: 'jo@example.com' }
  const headerRows = [
    { label: 'From', contacts: [ada], isFrom: true },
    { label: 'To', contacts: [bare, { name: 'The team', address: '' }], isFrom: false },
    { label: 'Cc', contacts: [], isFrom: false },
  ]
  // The sender stands without its label, a name equal to the address appears once, and the row
  // without contacts is gone.
  expect(headerOf({ headerRows, dateText: 'Monday' })).toEqual([
    'Ada & Co <ada@example.com>',
    ...['To', 'jo@example.com, The team'],
    ...['Date', 'Monday'],
  ])
  expect(headerOf({})).toBeNull()
  expect(headerOf({ headerRows, includeHeader: false })).toBeNull()
  // Without a head and body the text is wrapped in a new page, which must still get the header.
  expect(headerOf({ subject: 'Loose', renderedBodyDoc: '<p>No page round it</p>' })).toEqual(['Loose'])
})
