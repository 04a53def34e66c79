/*
 * Runs the picture helpers on real elements in a page, mostly as tables of input and expected
 * result. HTML strings are parsed, passed through one helper or a pair, and compared as serialised
 * text, so that a stray attribute or a changed order fails as well. Holding and releasing are
 * tested as a round trip, since a quote has to leave the composer as it came. Tests that need a
 * bridge or fresh stores set these up themselves, and only the caret test puts elements into the
 * live document.
 */
import { expect, onTestFinished, test } from 'vitest'
import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { restartStores } from '#tests/support/page/restart-stores.ts'
import { holdAgentPictures } from './agent-pictures.ts'
import { wrapImgInBrokenBox } from './broken-box.ts'
import { holdQuotedPictures, releasePictures } from './held-pictures.ts'
import { clampImageResizeWidth, presetImageWidth, readImageDimensions } from './image-sizes.ts'
import { canvasReencodeToJpeg, convertImagesForInline, type JpegConverter } from './image-to-jpeg.ts'
import { serialiseInlineImagesForWire } from './image-wire-form.ts'
import {
  adoptionPlanForImg,
  buildPlaceholderImgHtml,
  collectCidImagesInDom,
  filenameFromDescription,
  insertHtmlAtCaret,
  mimeTypeFromFilename,
} from './inline-images.ts'

/**
 * Has to be an address that the check for uploaded files accepts, because the first case of the
 * adoption table expects "register" for it.
 */
const UPLOADED = 'https://www.viriroro.example/api/files/s/1'

const parseImage = (html: string): HTMLImageElement => {
  const image = parseCanonicalInert(html).querySelector('img')
  if (!image) throw new Error(`No picture in ${html}`)
  return image
}

// The first picture is pending but not adopted, so its preview is dropped. The adopted one keeps
// its data source. A Content-ID wins over both the file address and the blob. With a height of
// "auto", the attribute 600 has to go, or it would stretch a picture that is now 400 wide; a
// height of 300px replaces it instead. An empty source falls through to the original one. The pre
// case has two newlines because an HTML parser drops the first, which plain parsing and
// serialising would lose.
test.for([
  [buildPlaceholderImgHtml({ pendingId: 'pending-1', filename: 'a.png', src: 'blob:a' }), ''],
  [
    '<img src="data:image/png,a" data-pending-id="p" data-adopted="1" class="vdv-inline-image is-uploading">',
    '<img src="data:image/png,a">',
  ],
  [
    `<img src="blob:a" data-cid="c" data-fw-url="${UPLOADED}" data-img-sel-stamp="1" data-vdv-reload="1" class="logo vdv-inline-image" style="width:9px">`,
    '<img src="cid:c" class="logo" style="width:9px" width="9">',
  ],
  [
    '<img data-cid="c" width="800" height="600" style="width:400px;height:auto"><img data-cid="d" width="800" height="600" style="width:400px;height:300px">',
    '<img width="400" style="width:400px;height:auto" src="cid:c"><img width="400" height="300" style="width:400px;height:300px" src="cid:d">',
  ],
  [`<img src="blob:a" data-fw-url="${UPLOADED}">`, `<img src="${UPLOADED}">`],
  ['<img src="" data-orig-src="cid:a">', '<img src="cid:a">'],
  ['<img src=" FILE:///a"><img data-orig-src="file:///a">', '<img><img>'],
  ['<span class="vdv-broken-img">Gone</span><span class="vdv-broken-img-label">a.png</span>', ''],
  ['<pre>\n\nTwo lines</pre>', '<pre>\n\nTwo lines</pre>'],
] as const)('the wire form holds nothing of the editor: %#', ([html, wire]) => {
  expect(serialiseInlineImagesForWire(html)).toBe(wire)
})

test.for([
  String.raw`<img src="\\spy.test\a.png">`,
  '<img src="ht&#9;tps://spy.test/a.png">',
  `<p style="background: image-set('https://spy.test/a.png' 1x)">`,
  String.raw`<p style="background: u\72l(\68ttps://spy.test/a.png)">`,
])('a quote loads no picture, however its address is spelled: %s', html => {
  const content = parseCanonicalInert(`<blockquote type="cite">${html}</blockquote>`)
  // Taken after parsing, because the parser may already write the HTML differently from the table.
  // The release has to restore this text exactly.
  const written = content.innerHTML
  holdQuotedPictures(content)
  const element = content.querySelector<HTMLImageElement>('img, p')
  // A paragraph has no src, so for the CSS cases the check falls through to the background.
  expect(element?.src || element?.style.backgroundImage).toContain('about:invalid')
  expect(releasePictures(content.innerHTML)).toBe(written)
})

// SVG can name an address in presentation attributes, and an animation can set the href of an
// image later, so looking at src and href alone is not enough.
test.for([
  '<path fill="url(https://spy.test/a#b)"></path>',
  '<path clip-path="url(https://spy.test/a#b)"></path>',
  '<path marker-start="url(\'https://spy.test/a#b\')"></path>',
  '<image><set attributeName="href" to="https://spy.test/a"></set></image>',
])('a drawing in a quote loads nothing either: %s', drawing => {
  const content = parseCanonicalInert(`<blockquote type="cite"><svg>${drawing}</svg></blockquote>`)
  const written = content.innerHTML
  holdQuotedPictures(content)
  expect(content.innerHTML).not.toMatch(/url\('?https|"href"/)
  expect(releasePictures(content.innerHTML)).toBe(written)
})

test('in a text of the agent, the pictures of the signature and of an allowed mail are not held back', () => {
  restartStores()
  openPageBridge({})
  const logo = '<img src="https://a.test/logo?a=1&amp;b">'
  const drawing = '<svg><image><set attributeName="href" to="https://spy.test/4711"></set></image></svg>'
  const content = parseCanonicalInert(
    `${logo}<blockquote><img src="https://spy.test/4711"></blockquote>${drawing}`,
  )
  // The drawing is among the wanted HTML too, yet its animation of href is still expected to be
  // held. Of the two img elements, only the logo keeps its address; the quoted one keeps its own
  // behind the prefix, from where it can be restored.
  holdAgentPictures(content, { isByAgent: true, wanted: logo + drawing })
  expect([...content.querySelectorAll('img')].map(({ src }) => src)).toEqual([
    'https://a.test/logo?a=1&b',
    'about:invalid#drawn-https://spy.test/4711',
  ])
  expect(content.innerHTML).not.toContain('"href"')
})

test('a broken picture gets one labelled box, and is sent without it', () => {
  const root = parseCanonicalInert('<img alt="<b>"><img class="vdv-inline-image">')
  // The list from querySelectorAll is static, so moving a picture into a box does not disturb the
  // loop. The second call must neither nest a box nor change the label. The description wins over
  // the hint, and shows as text even when it looks like a tag.
  for (const image of root.querySelectorAll('img')) {
    wrapImgInBrokenBox(image, 'hint')
    wrapImgInBrokenBox(image, 'again')
  }
  expect([...root.querySelectorAll('[contenteditable=false]')].map(box => box.textContent)).toEqual([
    '<b>',
    'hint',
  ])
  expect(serialiseInlineImagesForWire(root.innerHTML)).toBe('<img alt="&lt;b&gt;"><img>')
})

// 1000 by 500 under a limit of 600 gives 600 by 500 * 600 / 1000 = 300. A limit of 0 counts as
// none given, so the default of 480 applies. NaN fails the test for a positive height and leaves
// the width alone. Without any size there is no style attribute at all.
test.for([
  [{ width: 1000, height: 500, maxWidth: 600 }, 'width:600px;height:300px'],
  [{ width: 1000, height: 500, maxWidth: 0 }, 'width:480px;height:240px'],
  [{ width: 100, height: Number.NaN }, 'width:100px'],
  [{ height: 900 }, 'height:480px'],
  [{}, null],
] as const)('a placeholder fits the editor and takes any file name: %#', ([size, style]) => {
  // The quote would end the attribute and the rest would become a second picture if the name were
  // not escaped. The line break has to survive too.
  const filename = '"><img src=x onerror=alert(1)>\n.png'
  const image = parseImage(buildPlaceholderImgHtml({ pendingId: 'pending-1', filename, ...size }))
  expect([image.getAttribute('style'), image.alt]).toEqual([style, filename])
})

// A picture of 100 stays at 100 though the small preset is 240. An available width of 0 sets no
// limit, and a picture without a width gives null.
test('presets and dragging never enlarge a picture, and dragging keeps it in reach', () => {
  expect([
    presetImageWidth('small', 1000, 600),
    presetImageWidth('small', 100, 600),
    presetImageWidth('best-fit', 1000, 599.6),
    presetImageWidth('best-fit', 1000, 0),
    presetImageWidth('original', 1000, 600),
    presetImageWidth('original', 0, 600),
  ]).toEqual([240, 100, 600, 1000, 1000, null])
  // The second argument is the limit when it is positive, else the third, and with neither the
  // width stays 900. The minimum of 40 wins even over a limit of 20, and also replaces NaN.
  expect([
    clampImageResizeWidth(10, 800, 700),
    clampImageResizeWidth(Number.NaN, 800, 700),
    clampImageResizeWidth(900, 800, 700),
    clampImageResizeWidth(900, 0, 700),
    clampImageResizeWidth(900, 0, 0),
    clampImageResizeWidth(30, 20, 700),
  ]).toEqual([40, 40, 800, 700, 900, 40])
})

// The blob source makes a refused address end in "fetch" rather than "none". Refused are another
// port, a host that merely ends alike, a host placed before the @ sign, a path that leaves the
// folder through "..", another scheme and a relative address.
test.for([
  [UPLOADED, 'register'],
  [' HTTP://Files.Viriroro-Enterprise.example/api/files/v1/a', 'register'],
  ['http://127.0.0.1:4870/api/files/s/1', 'register'],
  ['http://127.0.0.1:9999/api/files/s/1', 'fetch'],
  ['https://notviriroro.example/api/files/s/1', 'fetch'],
  ['https://viriroro.example@x.test/api/files/s/1', 'fetch'],
  ['https://viriroro.example/api/files/../logout', 'fetch'],
  ['ftp://viriroro.example/api/files/s/1', 'fetch'],
  ['/api/files/s/1', 'fetch'],
])('a pasted picture counts as uploaded only on our backend: %s', ([url, plan]) => {
  openPageBridge({ app: { getLocalFileOrigins: () => ['http://127.0.0.1:4870'] } })
  expect(adoptionPlanForImg(parseImage(`<img src="blob:a" data-cid="c" data-fw-url="${url}">`)).plan).toBe(
    plan,
  )
})

test('sources and names tell what a picture is', () => {
  const sources = [
    ' DATA:image/png,a',
    'vedovud-attachment://inline/a',
    'data:text/html,a',
    UPLOADED,
    'CID:<Logo>',
  ]
  // None of these has a Content-ID, so the file address alone must not lead to "register". Only
  // the source then decides between "fetch" and "none".
  const root = parseCanonicalInert(
    sources.map(src => `<img src="${src}" data-fw-url="${UPLOADED}">`).join(''),
  )
  const plans = [...root.querySelectorAll('img')].map(image => adoptionPlanForImg(image).plan)
  expect(plans).toEqual(['fetch', 'fetch', 'none', 'none', 'none'])
  // The scheme matches in any case, but the Content-ID keeps its capitals and angle brackets.
  expect(collectCidImagesInDom(root)).toEqual([{ el: root.lastChild, cid: '<Logo>' }])
  // "gif" has no dot and so no extension. "constructor" would find an inherited property if the
  // types were in a plain object instead of a Map.
  expect(['a.JPG ', 'a.b.tif', 'gif', 'a.constructor', null].map(mimeTypeFromFilename)).toEqual([
    'image/jpeg',
    'image/tiff',
    ...Array(3).fill('image/png'),
  ])
  // The extension is the first one listed for the type, hence "jpg" and not "jpeg". A name that
  // already ends in a known picture extension stays, even when the type differs.
  const descriptions = ['A\nlogo', '', 'a.GIF'].map(text => filenameFromDescription(text, 'image/jpeg'))
  expect(descriptions).toEqual(['A logo.jpg', 'image.jpg', 'a.GIF'])
})

test("HTML replaces the user's selection, and goes to the end when the caret is elsewhere", () => {
  const page = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => page.remove())
  page.innerHTML = '<p>Outside</p><div><p>a<u>b</u>c</p><p data-ai-edit-anchor="true">|</p></div>'
  const editor = page.lastElementChild as HTMLElement
  const insertOver = (selector: string, html: string) => {
    getSelection()?.selectAllChildren(page.querySelector(selector) ?? page)
    insertHtmlAtCaret(editor, html)
  }
  insertOver('u', '<i>1</i><i>2</i>')
  // Relies on the caret that the previous insertion left behind its last node, so the 3 follows
  // the 2. The next two selections lie in the AI anchor and outside the editor, and therefore both
  // append at the end.
  insertHtmlAtCaret(editor, '3')
  insertOver('[data-ai-edit-anchor]', '4')
  insertOver('p', '5')
  expect(page.textContent).toBe('Outsidea123c|45')
})

test('a picture becomes JPEG by the first converter that may and can, else it stays', async () => {
  // The text of each file tells the native converter below what to do. The first has no type, so
  // its extension has to count, while "d.heic" stays because its type says PNG.
  const files = [
    new File(['native'], 'a.b.HEIC', { lastModified: 7 }),
    new File(['empty'], 'b.heif', { type: 'image/heif' }),
    new File(['throws'], 'c', { type: 'image/bmp' }),
    new File(['native'], 'd.heic', { type: 'image/png' }),
    new File(['empty'], 'e.webp', { type: 'image/webp' }),
    new File(['native'], 'pages.tiff', { type: 'image/tiff' }),
  ]
  const native: JpegConverter = async file => {
    const outcome = await file.text()
    if (outcome === 'throws') throw new Error('No converter')
    return new Uint8Array(outcome === 'native' ? 1 : 0)
  }
  const converted = await convertImagesForInline(files, { native, canvas: async () => new Uint8Array(2) })
  // The size tells which converter made the file: 1 byte is from the native one, 2 are from the
  // canvas.
  expect(converted[0]).toMatchObject({ name: 'a.b.jpg', type: 'image/jpeg', size: 1, lastModified: 7 })
  expect(converted[2]).toMatchObject({ name: 'c.jpg', size: 2 })
  // Compares by identity, so an unconverted file has to be the same object and not a copy.
  const unchanged = files.filter((file, index) => file === converted[index])
  expect(unchanged.map(({ name }) => name)).toEqual(['b.heif', 'd.heic', 'pages.tiff'])
})

test('the canvas turns transparency white, and a file that is no picture has no size', async () => {
  const context = new OffscreenCanvas(3, 2).getContext('2d')
  if (!context) throw new Error('No canvas')
  const transparent = new File([await context.canvas.convertToBlob()], 'a.png')
  // A failed conversion becomes an empty blob, which createImageBitmap rejects, so the test fails
  // there. JPEG has no transparency, and unpainted pixels would come out black.
  const jpeg = new Blob([(await canvasReencodeToJpeg(transparent)) ?? ''])
  context.drawImage(await createImageBitmap(jpeg), 0, 0)
  expect([...context.getImageData(0, 0, 1, 1).data]).toEqual([255, 255, 255, 255])
  expect(await readImageDimensions(jpeg)).toEqual({ width: 3, height: 2 })
  expect(await readImageDimensions(new Blob(['text']))).toBeNull()
})
