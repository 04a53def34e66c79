// How long it takes to cut a draft into its parts, also with a quote that was made to be slow, and to compare a long text
// with what the assistant proposes.

import { join } from 'node:path'
import { chromium } from 'playwright'
import { findBrowser } from '#platform/browser/find-browser.ts'
import { closeAll } from '#tests/support/after-use.ts'
import { buildPageScript } from '#tests/support/app/page-script.ts'
import { compare } from './compare.ts'

/**
 * The page loads one script, and each measurement calls one of its functions by name and gets a
 * number back. Every hostile text is cut beside ordinary HTML of about the same size, so a
 * difference comes from the structure and not from the length. The comparison of texts is set
 * against merely parsing the same two texts.
 */
const MEGABYTE = 1_000_000
/**
 * Rounds down to whole pieces: `<style>` has 7 characters, so it is repeated 142,857 times and
 * gives 999,999.
 */
const fill = (piece: string): string => piece.repeat(MEGABYTE / piece.length)

const ORDINARY = fill(
  '<div class="line">See you on <b>Thursday</b>, <a href="https://x.example">there</a>.</div>\n',
)
const HOSTILE = [
  ['open div tags', fill('<div>')],
  ['open style tags', fill('<style>')],
  ['closing tags without an opening one', fill('</a>')],
] as const

const SENTENCES =
  'The meeting moves to Thursday, and the notes are on the shared drive. Please read them before. '
/**
 * Only the day differs between two texts, which changes each of the 500 paragraphs a little.
 */
const writeText = (day: string): string =>
  Array.from({ length: 500 }, (_, index) => `<p>${index}. ${SENTENCES}We meet ${day} at ten.</p>\n`).join('')
const [BEFORE, AFTER] = [writeText('on Monday'), writeText('next Friday')]

await using browser = await chromium.launch({ executablePath: findBrowser() })
try {
  const page = await browser.newPage()
  await page.addScriptTag({ path: join(await buildPageScript('proposal-work.ts'), 'host.js') })
  // Only prepares the call; the page does the work when the returned function runs. JSON makes
  // each value a valid literal, as in `cutBody("<div><div>")`.
  const run =
    (name: string, ...values: readonly unknown[]) =>
    (): Promise<number> =>
      page.evaluate(`${name}(${values.map(value => JSON.stringify(value)).join()})`)

  for (const [name, html] of HOSTILE)
    await compare(
      `Cutting 1 MB of ${name}`,
      run('cutBody', html),
      '1 MB of ordinary HTML',
      run('cutBody', ORDINARY),
    )
  await compare(
    'Comparing 500 changed paragraphs',
    run('compareTexts', BEFORE, AFTER),
    'parsing them',
    run('parseTexts', [BEFORE, AFTER]),
  )
  // Asked after the timing, so that it adds nothing to the measured times.
  if (await page.evaluate(`isSimplified(${JSON.stringify(BEFORE)}, ${JSON.stringify(AFTER)})`))
    console.log('It ran out of time, and only showed whole parts as changed')
} finally {
  await closeAll()
}
