/*
 * Renders real PDFs in a browser and searches their raw bytes. Every picture source has a width of
 * its own, so a `/Width` in the PDF tells which pictures were drawn: 31 is the attachment from the
 * own scheme, 32 comes from the web host, 33 replaces a forbidden picture and 34 is a file on disk
 * that must not appear. One renderer and its profile folder serve all tests, so the folder is
 * empty only while nothing renders.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import sharp from 'sharp'
import { beforeAll, expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { startWebServer } from '#tests/support/web-server.ts'
import { createContent } from '../content/attach-content.ts'
import { createPrintableLoader } from './printable-document.ts'
import { createPdfRenderer, type PdfRenderer } from './render-pdf.ts'

/**
 * The lookahead leaves out `/Type /Pages`, the node that groups the pages, which would otherwise
 * count as one more.
 */
const PAGE_OBJECT = /\/Type\s*\/Page(?!\w)/g
/** Matches our pictures. The browser's sign for a missing picture is smaller. */
const PICTURE_WIDTH = /\/Width ([2-9]\d)/g

let renderer: PdfRenderer
const folder = temporaryFolder()
const listProfiles = () => readdirSync(folder)

/**
 * The width has to lie between 20 and 99, or `PICTURE_WIDTH` does not find the picture.
 */
const drawPicture = (width: number) =>
  sharp({ create: { width, height: 20, channels: 3, background: '#123456' } })
    .png()
    .toBuffer()

beforeAll(async () => {
  // Has to exist before the renderer is created, because that is when leftovers are deleted. The
  // first test then finds the folder empty.
  mkdirSync(join(folder, 'pdf-of-a-killed-run/browser'), { recursive: true })
  const attachment = { status: 200, headers: {}, body: await drawPicture(31) }
  const content = await createContent({
    uiFolder: temporaryFolder(),
    contentSecurityPolicy: '',
    schemes: { 'vedovud-attachment': async () => attachment },
    log: console,
  })
  afterUse(content.close)
  const load = createPrintableLoader(['vedovud-attachment'])
  renderer = createPdfRenderer({ load, serve: content.start, folder })
  afterUse(renderer.close)
})

/**
 * Answers every path with the same picture and notes the path first, so a request is noticed even
 * if the browser then rejects the answer.
 */
const startPictureHost = async () => {
  const asked: string[] = []
  const picture = await drawPicture(32)
  const { server, origin: address } = await startWebServer((request, response) => {
    asked.push(request.url ?? '')
    // With `same-origin` the browser fetches the picture but withholds it from the document, which
    // is the case that `loadForbidden` covers.
    const policy = request.url === '/forbidden' ? 'same-origin' : 'cross-origin'
    response.setHeader('Cross-Origin-Resource-Policy', policy).end(picture)
  })
  return { server, asked, address }
}

const render = async (html: string) => {
  const loadForbidden = async () => ({ type: 'image/png', bytes: await drawPicture(33) })
  const pdf = await renderer.render({ html, title: 'A <b>', paper: 'Letter' }, loadForbidden)
  // Latin-1 turns each byte into exactly one character, so patterns can search the binary file.
  return Buffer.from(pdf).toString('latin1')
}

test('a long mail becomes several pages with all its pictures, and its scripts and requests do not work', async () => {
  const host = await startPictureHost()
  const file = join(temporaryFolder(), 'secret.png')
  writeFileSync(file, await drawPicture(34))
  // Each script would ask for a path named after its place, so `host.asked` would show which one
  // ran.
  const tell = (name: string) => `new Image().src = '${host.address}/${name}'`
  const pages = Array.from({ length: 40 }, (_, page) => `<section>Page ${page + 1}</section>`)
  const pdf = await render(`<!doctype html><html><head><style>section { break-after: page }</style></head>
    <body onload="${tell('body')}"><script>${tell('script')}</script>
    <img src="vedovud-attachment://inline/picture"> <img src="${host.address}/picture">
    <img src="${host.address}/forbidden"> <img src="${pathToFileURL(file)}" onerror="${tell('error')}">
    <iframe src="${host.address}/frame"></iframe><meta http-equiv="refresh" content="0; ${host.address}/next">
    <link rel="stylesheet" href="${host.address}/style"> ${pages.join('')}`)

  expect(pdf.match(PAGE_OBJECT)).toHaveLength(40)
  expect(new Set(pdf.matchAll(PICTURE_WIDTH).map(([, width]) => Number(width)))).toEqual(
    new Set([31, 32, 33]),
  )
  // The forbidden picture was requested too, and only its answer was blocked. Sorting is needed
  // because the two requests may arrive in either order.
  expect(host.asked.toSorted()).toEqual(['/forbidden', '/picture'])
  expect(listProfiles()).toEqual([])
})

test('a document that blocks pictures from the web connects to no host, and keeps its own ones', async () => {
  const host = await startPictureHost()
  let connections = 0
  // Counts connections instead of requests, since `preconnect` opens one without asking for
  // anything.
  host.server.on('connection', () => connections++)
  const policy = "default-src 'none'; img-src vedovud-attachment:"
  const pdf = await render(`<!doctype html><html><head>
    <meta http-equiv="Content-Security-Policy" content="${policy}"></head><body>
    <link rel="preconnect" href="${host.address}"><img src="${host.address}/picture">
    <img src="vedovud-attachment://inline/picture">`)
  // Both policies apply, the loader's and the document's, so a picture needs the consent of both.
  // The blocked one is not replaced by the picture of width 33 either.
  expect([connections, pdf.match(PICTURE_WIDTH)]).toEqual([0, ['/Width 31']])
})

test('the paper has the requested size, unless the document specifies its own', async () => {
  const [letter, own] = await Promise.all([render('A'), render('<style>@page { size: A5 }</style>')])
  // In points, 72 to the inch: 8.5 by 11 inches are 612 by 792. A5 is about 419.5 by 595.3, hence
  // the tolerance for rounding.
  expect(letter).toContain('/MediaBox [0 0 612 792]')
  expect(own).toMatch(/\/MediaBox \[0 0 (419|420)\S* (594|595)\S*\]/)
})

test('a table that is much wider than the sheet is printed up to its last cell, even if it scrolls in the mail', async () => {
  const cell = '<td style="min-width: 100px">'
  // Twenty cells make at least 2000 pixels, so the zoom is at most 794 / 2000 = 0.397, or 680 /
  // 2000 = 0.34 from the right, still above the limit of 0.3. The picture is in the last cell, and
  // the tall first row pushes it out of a box that is 100 pixels high.
  const rows = `<tr height="200">${cell.repeat(20)}<tr>${cell.repeat(20)}<img src="vedovud-attachment://inline/picture">`
  const boxes = ['height: 100px; overflow: auto', 'direction: rtl; overflow: auto']
  for (const opening of ['', '<body dir="rtl">', ...boxes.map(style => `<div style="${style}">`)]) {
    const pdf = await render(`${opening}<table>${rows}</table>`)
    expect(pdf.match(PICTURE_WIDTH)).toEqual(['/Width 31'])
  }
})

test('a long link in a table neither shrinks the text nor is written one letter per line', async () => {
  const address = `https://post.example/${'a1'.repeat(100)}`
  const link = `<a href="${address}">${address}</a>`
  const pdf = await render(`<table><tr><td>${'<p>Dear Anna'.repeat(60)}<p>${link}</table>`)
  // Shrunk to the width of the link, the sixty paragraphs would fit on one page.
  expect(pdf.match(PAGE_OBJECT)).not.toHaveLength(1)
  const besideText = await render(`<table><tr><td>${link}<td width="100%">Dear Anna</table>`)
  // The neighbour takes the whole width, so the link gets its earlier wrapping back. With one
  // letter per line, its 221 characters would fill several pages.
  expect(besideText.match(PAGE_OBJECT)).toHaveLength(1)
})

test('closing also ends a PDF that is still being created', async () => {
  const rendering = render('A')
  // Waits for the profile, so that closing has something to delete.
  await expect.poll(() => listProfiles()).toHaveLength(1)
  // The rejection is expected in the same step as the closing, so it never goes unhandled. `close`
  // waits for the deletion too, so the folder can be checked right afterwards.
  await Promise.all([renderer.close(), expect(rendering).rejects.toThrow()])
  expect(listProfiles()).toEqual([])
})
