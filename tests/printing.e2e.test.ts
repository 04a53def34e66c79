/*
 * Delivers a mail that is hard to print, with forced page breaks, its own page sizes, wide content
 * and remote pictures, and examines the PDF files that come out. Saving from the preview and
 * printing without a printer both have to leave a file in the downloads folder. A local server
 * meanwhile counts connections, to show that the mail's remote pictures are never requested.
 */
import { once } from 'node:events'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { inlinePicture } from '#local-backend/sample/inline-pictures.ts'
import { afterUse } from './support/after-use.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { temporaryFolder } from './support/temporary-folder.ts'

const CHART = inlinePicture('chart', 'chart.png')
/**
 * The first page comes from the content in front, so the numbers start at 2. The last index, 38,
 * gives Page 40, which makes 40 pages in total.
 */
const PAGES = Array.from({ length: 39 }, (_, page) => `<p style="break-before: page">Page ${page + 2}</p>`)
/** Page styles as word processors write them. */
const STYLES =
  '<style>@page Section1 { size: 5in 5in } div.Section1 { page: Section1 } @page { size: 4in 4in }</style>'

/**
 * Counts bare connections instead of requests, so even an attempt that sends nothing is noticed.
 * Port 0 lets the system pick a free port, which is known only once the server listens.
 */
const listenForTrackers = async () => {
  let connections = 0
  const server = createServer(socket => {
    connections++
    socket.destroy()
  }).listen(0, '127.0.0.1')
  afterUse(() => void server.close())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  return { address: `http://127.0.0.1:${port}`, countConnections: () => connections }
}

test('a long and wide mail is printed as its preview shows it, and saved if there is no printer', async () => {
  const programs = temporaryFolder()
  // An lpstat that prints nothing, first in the path, reports no printers. The result then does
  // not depend on the machine that runs the test.
  writeFileSync(join(programs, 'lpstat'), '#!/bin/sh\n', { mode: 0o755 })
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`)
  afterUse(() => vi.unstubAllEnvs())
  const { address, countConnections } = await listenForTrackers()
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const { app, gmail } = screen
  const trackers = `<img src="${address}/a.png"><div style="background: url(${address}/b.png)">Dear Mara,</div>`
  // The chart sits at the right edge of a box 1500 pixels wide, beyond a page of normal scale. It
  // is also the attached picture that must load, unlike the two remote ones.
  const chart = `<div style="width: 1500px; text-align: right"><img src="cid:${CHART.contentId}" width="20"></div>`
  const html = `${STYLES}<div class="Section1">${trackers}${chart}${PAGES.join('')}</div>`
  gmail.deliver({ subject: 'The report', written: { html, text: '' }, attachments: [CHART] })
  await screen.signIn()
  await screen.line('The report').click()
  await screen.body().locator('img').waitFor()

  // Waiting for the page count means that the layout is finished before a caller saves or prints.
  const openPreview = async () => {
    await screen.readingPane().getByRole('button', { name: 'More', exact: true }).first().click()
    await app.page().getByRole('menuitem', { name: 'Print' }).click()
    const preview = app.page().getByRole('dialog', { name: 'Print preview' })
    await preview.getByText('40 pages').waitFor()
    return preview
  }
  const downloads = join(app.environment.HOME ?? '', 'Downloads')
  const preview = await openPreview()
  // The last page has to be drawn as well, not just the first ones.
  await preview.locator('canvas[data-page="40"][data-rendered]').waitFor()
  await preview.getByRole('button', { name: 'Save as PDF' }).click()
  await app.page().getByText('Saved as PDF').waitFor()
  // Latin-1 maps each byte to one character, so the binary parts of the PDF cannot break the
  // search.
  const pdf = readFileSync(join(downloads, 'The report.pdf'), 'latin1')
  // The word boundary keeps /Type /Pages, the node of the page tree, from being counted as a page.
  expect(pdf.match(/\/Type \/Page\b/g)).toHaveLength(40)
  // The chart is embedded 360 pixels wide although the mail shows it at 20, so it keeps its detail
  // in print.
  expect(pdf).toContain('/Width 360')
  // The size of A4 in points.
  expect(new Set(pdf.match(/\/MediaBox \[.*?\]/g))).toEqual(new Set(['/MediaBox [0 0 594.95996 841.91998]']))

  await openPreview()
  // Enter prints from the preview. As there is no printer, this adds a second file beside the
  // first and raises no alert.
  await app.page().keyboard.press('Enter')
  await expect.poll(() => readdirSync(downloads)).toHaveLength(2)
  expect(await app.page().getByRole('alert').count()).toBe(0)
  expect(countConnections()).toBe(0)
  // The temporary files for printing are removed a little later than the PDF appears, hence the
  // polling.
  await expect
    .poll(() => readdirSync(app.environment.TMPDIR ?? '').filter(name => name.includes('print')))
    .toEqual([])
})
