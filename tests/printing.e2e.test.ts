import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { inlinePicture } from '#local-backend/sample/inline-pictures.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { afterUse } from './support/after-use.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { temporaryFolder } from './support/temporary-folder.ts'

// What the page's own functions see.
declare const vedovudBridge: VedovudBridge

const CHART = inlinePicture('chart', 'chart.png')
const PAGES = Array.from({ length: 39 }, (_, page) => `<p style="break-before: page">Page ${page + 2}</p>`)
const HTML = `<p>Dear Mara,</p><img src="cid:${CHART.contentId}">${PAGES.join('')}`

test('a long mail with pictures becomes a PDF, which can still be saved where there is no printer', async () => {
  const programs = temporaryFolder()
  writeFileSync(join(programs, 'lpstat'), '#!/bin/sh\n', { mode: 0o755 })
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`)
  afterUse(() => vi.unstubAllEnvs())
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const { app, gmail } = screen
  gmail.deliver({ subject: 'The report', written: { html: HTML, text: '' }, attachments: [CHART] })
  await screen.signIn()
  await screen.line('The report').click()
  await screen.body().locator('img').waitFor()
  const html = await screen.body().evaluate(body => body.ownerDocument.documentElement.outerHTML)

  const prepare = () =>
    app.page().evaluate(request => vedovudBridge.mail.prepareEmailPrint(request), {
      html,
      title: 'The report',
      pageSize: 'A4',
    })
  const prepared = await prepare()
  if (!prepared.success) throw new Error(prepared.error.message)
  const { artifactId, pdfBase64, pageCount } = prepared.data
  const pdf = Buffer.from(pdfBase64, 'base64')
  expect([pageCount, pdf.includes('/Width 360')]).toEqual([40, true])

  const job = { artifactId, jobId: 'job' }
  const print = () => app.page().evaluate(asked => vedovudBridge.mail.printEmail(asked), job)
  expect(await print()).toMatchObject({ data: { printed: false, reason: 'no-printers' } })
  const saved = await app.page().evaluate(asked => vedovudBridge.mail.saveEmailPdf(asked), { artifactId })
  expect(saved).toMatchObject({ data: { saved: true } })
  const file = join(app.environment.HOME ?? '', 'Downloads/The report.pdf')
  expect(readFileSync(file).equals(pdf)).toBe(true)
  expect(readdirSync(app.environment.TMPDIR ?? '').filter(name => name.includes('print'))).toEqual([])
})
