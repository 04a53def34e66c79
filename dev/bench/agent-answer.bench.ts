// Measures a growing answer of the agent, 50 KB long with tables and code: the work for each new piece, and
// the delay of typing meanwhile.

import { join } from 'node:path'
import { chromium } from 'playwright'
import { findBrowser } from '#platform/browser/find-browser.ts'
import { closeAll } from '#tests/support/after-use.ts'
import { buildPageScript } from '#tests/support/app/page-script.ts'
import { compare, median } from './compare.ts'
import { openTaskClock } from './page-work.ts'

const BYTES = 50_000
const SECTION = `## Load tables

The **new tables** name 5.0 kN/m², and the [offer](https://firm.test/offer) has the old value. Both hold for lot 3.

| Question | Answer | Source |
| --- | --- | --- |
| 4 | 5.0 kN/m² | \`tables.pdf\` |
| 7 | open | Mira |

\`\`\`ts
export const loadOf = (span: number): number => {
  const perMetre = span > 12 ? 5.0 : 4.0 // kN
  return Math.round(span * perMetre)
}
\`\`\`

1. Ask for the tables
2. Change the offer

`
/**
 * Rounding up to whole sections keeps the text at 50,000 characters or more.
 */
const ANSWER = `${SECTION.repeat(Math.ceil(BYTES / SECTION.length))}The last word`
/**
 * As a JSON string the text can stand inside the expressions that run in the page: its line breaks
 * and quotes are escaped.
 */
const TEXT = JSON.stringify(ANSWER)
/** The pieces at the end of the answer are measured, because they take the most work. */
const END_LENGTH = 2 * SECTION.length
const END_PIECES = 60
const ALL_PIECES = 200

// The browser is disposed of when the module ends, also after an error, and so after closeAll() in
// the finally block.
await using browser = await chromium.launch({ executablePath: findBrowser() })
try {
  const page = await browser.newPage()
  const folder = await buildPageScript('agent-answer.ts')
  await page.addStyleTag({ path: join(folder, 'vedovud.css') })
  await page.addScriptTag({ path: join(folder, 'host.js') })
  const readTaskMs = await openTaskClock(page)
  // The clock is read before and after, and the difference counts. If the expression returns a
  // promise, evaluate waits for it, so work up to that point is included.
  const measure = async (work: string): Promise<number> => {
    const start = await readTaskMs()
    await page.evaluate(work)
    return (await readTaskMs()) - start
  }
  const showWhole = () => measure(`show(${TEXT}, false)`)
  const showPiece = async (): Promise<number> => {
    // Everything but the last two sections' length is shown before the clock is read, so only the
    // 60 pieces of the end are measured. Dividing by END_PIECES then gives the work for one piece.
    await page.evaluate(`show(${JSON.stringify(ANSWER.slice(0, -END_LENGTH))}, true)`)
    return (await measure(`streamRest(${TEXT}, ${END_PIECES})`)) / END_PIECES
  }
  // This result is dropped: it keeps the cost of the very first rendering out of the comparison.
  await showWhole()
  await compare('A piece at the end of an answer of 50 KB', showPiece, 'the whole answer', showWhole)

  await page.evaluate(`show('', true)`)
  // Streaming and typing have to overlap, so both start together. The 93 characters at 100 ms each
  // take about nine seconds; only the delays that streamRest returns are kept.
  const [lags] = await Promise.all([
    page.evaluate<readonly number[]>(`streamRest(${TEXT}, ${ALL_PIECES})`),
    page.locator('input').pressSequentially('Somebody types while it grows. '.repeat(3), { delay: 100 }),
  ])
  const keyMs = await page.evaluate<number>('readSlowestKey()')
  const [lagMs, longestMs] = [median(lags), Math.max(...lags)].map(Math.round)
  console.log(`All of it in ${ALL_PIECES} pieces: they showed after ${lagMs} ms, and ${longestMs} ms at most`)
  console.log(`A key press meanwhile: ${keyMs} ms at most until the next frame`)
} finally {
  await closeAll()
}
