// Measures how a proposal for a text of 500 paragraphs is shown, with removed and new words in each of them.

import { join } from 'node:path'
import { chromium } from 'playwright'
import { findBrowser } from '#platform/browser/find-browser.ts'
import { closeAll } from '#tests/support/after-use.ts'
import { buildPageScript } from '#tests/support/app/page-script.ts'
import { compare } from './compare.ts'

const SENTENCES =
  'The meeting moves to Thursday, and the notes are on the shared drive. Please read them before.'
const writeText = (day: string): string =>
  Array.from({ length: 500 }, (_, index) => `<p>${index}. ${SENTENCES} We meet ${day} at ten.</p>\n`).join('')
const TEXTS = [writeText('on Monday'), writeText('next Friday')].map(text => JSON.stringify(text)).join()

await using browser = await chromium.launch({ executablePath: findBrowser() })
try {
  const page = await browser.newPage()
  await page.addScriptTag({ path: join(await buildPageScript('proposal-diff.ts'), 'host.js') })
  const run = (name: string) => (): Promise<number> => page.evaluate(`${name}(${TEXTS})`)
  await compare('Comparing 500 changed paragraphs', run('timeDiff'), 'parsing them', run('timeParsing'))
  // A comparison that takes longer than 200 ms is given up.
  const simplifiedCount = await page.evaluate('countSimplified()')
  if (simplifiedCount) console.log(`Time ran out ${simplifiedCount} times, and whole parts showed as changed`)
} finally {
  await closeAll()
}
