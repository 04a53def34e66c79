/*
 * Mounts the reading frame in a real browser and measures what a mail looks like in it: widths,
 * text direction, scrolling, picture sizes, fonts and the markup that is left. Most tests show
 * `EmailBodyFrame`, then poll the `contentDocument` of its iframe, because the message arrives
 * there some time after mounting. The font test skips the component and loads the output of
 * `buildFrameDocument` as `srcdoc`, so nothing in it depends on `fillEmptyPage`. Expected pixels
 * follow from the size of the wrapping `div` together with the rules in `frame-document.ts` and
 * `fit-pictures.ts`.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { h } from 'vue'
import { getEmailThemeColors } from '#renderer/core/html/email-colors.ts'
import { setTheme } from '#renderer/core/preferences/theme.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import EmailBodyFrame from '../../email-body-frame.vue'
import { buildFrameDocument } from './frame-document.ts'

/**
 * Call this inside a running test and before mounting: it registers a hook that sets the theme
 * back to "system", so that the choice does not leak into the next test.
 */
const chooseTheme = async (theme: 'light' | 'dark'): Promise<void> => {
  openPageBridge({ config: { setTheme: () => true } })
  await setTheme(theme)
  onTestFinished(async () => void (await setTheme('system')))
}

// The rows cover the ways in which the frame recognises a newsletter: by attribute, or by a style
// with or without a space. At 614px the side padding becomes (614 - 608) / 2 = 3px. Less 6px of
// padding and 8px of scrollbar, exactly 600px remain for the table.
test.each([
  ['light', 'width="600"'],
  ['light', 'style="width: 600px"'],
  ['dark', 'style="width:600px" bgcolor="white"'],
  ['dark', 'style="width:600px; background:#fff"'],
] as const)(
  'in the %s theme a newsletter with %s fits beside the list, also while its pictures are blocked',
  async (theme, width) => {
    await chooseTheme(theme)
    // Too large for a tracking pixel, so it becomes a visible placeholder. That one is capped at
    // 588px, which leaves room for the spacing and padding of the cell.
    const picture = '<img src="https://news.test/boat.png" width="600" height="100" alt="A boat">'
    const htmlBody = `<table ${width}><tr><td>${picture}</td></tr></table>`
    const onFrameLoaded = vi.fn<() => void>()
    showComponent({
      render: () =>
        h('div', { style: 'inline-size: 614px; block-size: 80px' }, [
          h(EmailBodyFrame, { htmlBody, layout: 'pane', onFrameLoaded }),
        ]),
    })
    const root = () =>
      document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument?.documentElement
    await expect.poll(() => onFrameLoaded.mock.calls.length).toBeGreaterThan(0)
    await expect.poll(() => root()?.querySelector('.blocked-img')?.clientHeight).toBeGreaterThan(0)
    expect(root()?.dataset.theme).toBe(theme)
    // The content must be higher than the 80px box: only then does the vertical scrollbar take its
    // 8px, and the next check covers the narrowest case.
    expect(root()?.scrollHeight).toBeGreaterThan(80)
    expect(root()?.scrollWidth).toBe(root()?.clientWidth)
  },
)

test.each([
  ['Total', 'ltr'],
  ['סך הכל', 'rtl'],
])(
  'a long table of numbers above “%s” is searched only once for the direction of its text',
  async (word, direction) => {
    // Digits have no direction of their own, so the search has to pass all 2000 cells before the
    // word below the table decides.
    const htmlBody = `<table>${'<tr><td>12.50</td></tr>'.repeat(2000)}</table><p>${word}</p>`
    showComponent(EmailBodyFrame, { htmlBody })
    await expect
      .poll(() => document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument?.body?.dir)
      .toBe(direction)
  },
)

// The mail is written after the frame's own `body` tag, where the parser ignores the mail's `head`
// tag. The title therefore lands in the body, and would be read first if `fillEmptyPage` did not
// remove it.
test('a Hebrew newsletter is read from the right, also when its title is English', async () => {
  showComponent(EmailBodyFrame, { htmlBody: '<html><head><title>News</title></head><body><p>שלום</p>' })
  await expect
    .poll(() => document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument?.body?.dir)
    .toBe('rtl')
})

test('the last columns of a wide Hebrew table can be reached, as Gmail sends it, and close lines do not scroll', async () => {
  const line = '<div dir="rtl" style="line-height: 1">שלום</div>'
  const htmlBody = `<div dir="rtl">${line}<table><tr><td style="min-width: 5000px">12.50</td></tr></table></div>`
  showComponent(EmailBodyFrame, { htmlBody })
  const table = () =>
    document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument?.querySelector('td')
  await expect.poll(() => table()?.clientWidth).toBeGreaterThan(4999)
  // The inline end of right-to-left text is its left edge. If nothing could scroll there, the edge
  // of the 5000px cell would stay at a negative position.
  table()?.scrollIntoView({ inline: 'end' })
  expect(table()?.getBoundingClientRect().left).toBeGreaterThanOrEqual(0)
  // Selects the inner line, not the outer `div` with the table. Letters may be taller than a line
  // height of 1, and must not make the line scroll by itself.
  const text = table()?.ownerDocument.querySelector('div div')
  text?.scrollTo(0, 100)
  expect(text?.scrollTop).toBe(0)
})

const CLAIM = 'Words of a claim. '.repeat(50)
/**
 * A data address is not replaced by a placeholder, and needs no network. Its natural ratio of 3:2
 * gives the expected height wherever the mail does not set both sizes.
 */
const PICTURE = `src="data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='1200' height='800'/>"`

// Each opening ends inside an `img` tag, which the test completes. In 600px, 12.5in (1200px)
// shrinks to 600, and 8.3333in (about 800px) to 400. Five pictures in a row get 600 / 5 = 120px
// each, twelve get 50px. Beside a long text, the least width is min(60px, 10vw) = 60px. The line
// keeps its height of 1px, although its ratio would give half a pixel.
test.each([
  ['with both sizes in its style', '<img style="width:12.5in;height:8.3333in"', [600, 400]],
  ['with both sizes as attributes', '<img width="1200" height="800"', [600, 400]],
  ['with a greatest width of its own', '<img style="max-width: 1200px"', [600, 400]],
  ['that has its height from itself', '<img width="600" height="100" style="height: auto"', [600, 400]],
  ['with an empty width', '<img width="" height="40"', [60, 40]],
  ['that is a line', '<img width="1200" height="1"', [600, 1]],
  ['that fills a square', '<img width="150" height="150" style="object-fit: cover"', [150, 150]],
  ['beside a long text', `<table><tr><td>${CLAIM}<td><img width="60" height="40"`, [60, 40]],
  [
    'beside a long text, with a greatest width of its own',
    `<table><tr><td>${CLAIM}<td><img style="max-width: 150px"`,
    [150, 100],
  ],
  ['in a flexible row', `<div style="display: flex"><p>${CLAIM}</p><img width="60" height="40"`, [60, 40]],
  [
    'beside four others',
    `<table cellspacing="0" cellpadding="0"><tr>${`<td><img width="180" height="120" ${PICTURE}>`.repeat(4)}<td><img width="180" height="120"`,
    [120, 80],
  ],
  [
    'beside eleven others',
    `<table cellspacing="0" cellpadding="0"><tr>${`<td><img width="100" height="100" ${PICTURE}>`.repeat(11)}<td><img width="100" height="100"`,
    [50, 50],
  ],
  [
    'beside an empty cell that takes all the room',
    '<table width="100%"><tr><td width="100%"><td><img width="60" height="40"',
    [60, 40],
  ],
])('a picture %s is as large as the mail wants and the pane allows', async (_, opening, size) => {
  const htmlBody = `${opening} ${PICTURE}>`
  showComponent({
    render: () => h('div', { style: 'inline-size: 600px' }, [h(EmailBodyFrame, { htmlBody })]),
  })
  // The measured picture is the last one, since some openings put others before it.
  const shown = () =>
    [...(document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument?.images ?? [])].at(-1)
  // For a rendered picture, `width` and `height` are the sizes in the layout, not the attributes.
  await expect.poll(() => [shown()?.width, shown()?.height]).toEqual(size)
})

test.each(['overflow: hidden', 'height: 100%; overflow-x: hidden'])(
  'a mail with the style “%s” for the whole page can be read to its end',
  async style => {
    const htmlBody = `<style>html, body { ${style} }</style>${'<p>Hello</p>'.repeat(100)}<p id="end">Bye</p>`
    showComponent({
      render: () => h('div', { style: 'block-size: 300px' }, [h(EmailBodyFrame, { htmlBody })]),
    })
    const shown = () => document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument
    const end = () => shown()?.querySelector('#end')?.getBoundingClientRect()
    await expect.poll(end).toBeTruthy()
    // The key goes to the focused window, so the frame needs the focus before End can scroll it.
    shown()?.defaultView?.focus()
    await userEvent.keyboard('{End}')
    await expect.poll(() => end()?.bottom).toBeLessThanOrEqual(300)
  },
)

// The `body` tag in the conditional comment must not be taken for the real one. The bold text
// shows that the class "news" reached the frame's `body`, because the rule depends on it. In the
// dark theme the paper is transparent only because the rebuilt tag loses its `!important`.
test.each(['light', 'dark'] as const)('a mail keeps the font of its text in the %s theme', async theme => {
  const htmlBody = `<html><head><style>.news p { font-weight: 700 }</style></head>
    <!--[if mso]><body class="word"><![endif]-->
    <body class="news" style="font-family: Georgia; background: #fff !important"><p>Hello</p></body></html>`
  const body = { htmlBody, loadRemoteImages: false, inlineImages: new Map(), inlineDownloads: new Map() }
  const look = { theme, colors: getEmailThemeColors(theme === 'dark'), font: '14px sans-serif' }
  const frame = document.createElement('iframe')
  frame.srcdoc = buildFrameDocument({ ...body, imagePlaceholder: '', locale: 'en-US' }, look).html
  onTestFinished(() => frame.remove())
  await new Promise(resolve => document.body.appendChild(frame).addEventListener('load', resolve))

  const text = frame.contentDocument?.querySelector('p') as Element
  const { fontFamily, fontWeight } = getComputedStyle(text)
  expect([fontFamily, fontWeight]).toEqual(['Georgia', '700'])
  const paper = getComputedStyle(text.ownerDocument.body).backgroundColor
  expect(paper).toBe(theme === 'dark' ? 'rgba(0, 0, 0, 0)' : 'rgb(255, 255, 255)')
})

test.each([
  ['light', false],
  ['dark', false],
  ['dark', true],
] as const)(
  'text that is copied from a message in the %s theme contains the addresses of web pictures only if they are allowed: %s',
  async (theme, loadRemoteImages) => {
    await chooseTheme(theme)
    const web = 'https://news.test/a.png'
    const own = 'url("data:image/svg+xml,<svg xmlns=&#39;http://www.w3.org/2000/svg&#39;/>")'
    const htmlBody = `<body background="${web}"><style>/* "Cards" ${web} */
      a[href="https://news.test/"] { background: url(${web}) }</style>
      <p style="color: #000; list-style-image: url(${web})">A</p><input type=image src=${web}><img srcset="${web} 2x">
      <video poster="${web}"></video><svg><image href="${web}" /><path fill="url(${web}#a)" /></svg>
      <a href="https://news.test/" style='background: ${own}'>B</a>`
    const onFrameLoaded = vi.fn<() => void>()
    showComponent(EmailBodyFrame, { htmlBody, loadRemoteImages, onFrameLoaded })
    await expect.poll(() => onFrameLoaded.mock.calls.length).toBeGreaterThan(0)
    const root = document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument?.documentElement
    expect(root?.outerHTML.includes(web)).toBe(loadRemoteImages)
    expect(root?.querySelector('a')?.style.backgroundImage).toContain('http://www.w3.org')
    expect(root?.outerHTML).toContain('a[href="https://news.test/"]')
  },
)

// Each level uses the one below ten times, so the ninth alone would draw 10^9 rectangles.
test('a short drawing whose parts refer to each other does not block the window', async () => {
  const levels = [1, 2, 3, 4, 5, 6, 7, 8, 9].map(
    level => `<g id="a${level}">${`<use href="#a${level - 1}"/>`.repeat(10)}</g>`,
  )
  const onFrameLoaded = vi.fn<() => void>()
  showComponent(EmailBodyFrame, {
    htmlBody: `<svg><rect id="a0" width="9" height="9"/>${levels.join('')}</svg>`,
    onFrameLoaded,
  })
  await expect.poll(() => onFrameLoaded.mock.calls.length).toBeGreaterThan(0)
  // The callback runs only when the window gets to its next frame; a window busy with drawing
  // would let the test time out.
  await new Promise(resolve => requestAnimationFrame(resolve))
})
