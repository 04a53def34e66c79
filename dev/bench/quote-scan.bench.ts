// Measures how a draft is prepared for the assistant when its quote is a megabyte of hostile HTML, compared
// with a quote of ordinary mail.

import { join } from 'node:path'
import { chromium } from 'playwright'
import { findBrowser } from '#platform/browser/find-browser.ts'
import { closeAll } from '#tests/support/after-use.ts'
import { buildPageScript } from '#tests/support/app/page-script.ts'
import { compare } from './compare.ts'

const BYTES = 1_000_000
const ORDINARY = '<p>The meeting moves to <b>Thursday</b>, and the notes are on <i>the shared drive</i>.</p>'
const HOSTILE = ['<div>', '<style>', '<div data-vdv-sig="1">', '<div><style></div>', '<!--', '<a b="']

await using browser = await chromium.launch({ executablePath: findBrowser() })
try {
  const page = await browser.newPage()
  await page.addScriptTag({ path: join(await buildPageScript('quote-scan.ts'), 'host.js') })
  const scan = (piece: string) => (): Promise<number> =>
    page.evaluate(`timeSnapshot(${JSON.stringify(piece)}, ${BYTES})`)
  await scan(ORDINARY)()
  for (const piece of HOSTILE)
    await compare(`A megabyte of ${piece}`, scan(piece), 'one of ordinary mail', scan(ORDINARY))
} finally {
  await closeAll()
}
