// Measures the page's work for an answer of the writing assistant that arrives in 1,000 pieces, compared with
// one that arrives at once.

import { join } from 'node:path'
import { chromium } from 'playwright'
import { findBrowser } from '#platform/browser/find-browser.ts'
import { closeAll } from '#tests/support/after-use.ts'
import { buildPageScript } from '#tests/support/app/page-script.ts'
import { compare } from './compare.ts'
import { openTaskClock } from './page-work.ts'

const BYTES = 50_000
const PIECES = 1000
const PARAGRAPH = '<p>The meeting moves to <b>Thursday</b>, and the notes are on <i>the shared drive</i>.</p>'
const ANSWER = `${PARAGRAPH.repeat(Math.ceil(BYTES / PARAGRAPH.length))}<p>The last word</p>`
/**
 * The answer has 50,060 characters, so a piece has 51. Rounding up gives 982 pieces, and never
 * more than PIECES.
 */
const PIECE_LENGTH = Math.ceil(ANSWER.length / PIECES)

await using browser = await chromium.launch({ executablePath: findBrowser() })
try {
  const page = await browser.newPage()
  await page.addScriptTag({ path: join(await buildPageScript('answer-stream.ts'), 'host.js') })
  const readTaskMs = await openTaskClock(page)
  const show = (pieceLength: number) => {
    // The text is cut by length alone, so a piece can end inside a tag. The s flag lets the dot
    // match line breaks too, and the last piece may be shorter. Cutting happens once, outside the
    // measured function; with the full length there is a single piece.
    const pieces = ANSWER.match(new RegExp(`.{1,${pieceLength}}`, 'gs'))
    return async (): Promise<number> => {
      const start = await readTaskMs()
      await page.evaluate(`showAnswer(${JSON.stringify(pieces)})`)
      return (await readTaskMs()) - start
    }
  }
  // A first run whose result is dropped, so that start-up work does not fall on the first round.
  await show(ANSWER.length)()
  await compare(
    'An answer of 50 KB in 1,000 pieces',
    show(PIECE_LENGTH),
    'one that arrives at once',
    show(ANSWER.length),
  )
} finally {
  await closeAll()
}
