// Measures the delay of typing in the subject of a message with a quote of 500 KB while a proposal arrives,
// compared with typing without the assistant.

import { setTimeout as pause } from 'node:timers/promises'
import { namedEventStream } from '#local-backend/ai/event-stream-answer.ts'
import type { AiWriteProposalRequest } from '#shared/types/ai-write.ts'
import { closeAll } from '#tests/support/after-use.ts'
import { buildComposerHost, openComposerWindow } from '#tests/support/app/composer-window.ts'
import { createMailScreen } from '#tests/support/app/mail-screen.ts'
import { compare, median } from './compare.ts'
import { WATCH_KEYS } from './page-work.ts'

/**
 * A planned answer to the proposal request streams ever longer previews, and one typing routine
 * measures key presses both with and without that stream. The delays pile up in the page's
 * `delays` array, so WATCH_KEYS has to run before the first measurement, and each measurement
 * empties the array first. One composer window serves all runs. A run with a proposal therefore
 * opens the assistant itself and closes it again before it returns.
 */
const PRESSES = 30
/** The time between two pieces, much shorter than with a real model. */
const PIECE_MS = 50
const ROUTE = 'POST /api/gmail/draft/proposal'
const ROW = '<tr><td style="color:#333;font-size:11pt"><p>The meeting moves to <b>Thursday</b>.</p></td></tr>'
/**
 * A row has 96 characters and `repeat` drops the fraction, so 500,000 / 96 gives 5,208 rows, or
 * 499,968 characters.
 */
const BODY = `<p>Hello</p><p>See you</p><div class="gmail_quote"><p>On Monday</p><table>${ROW.repeat(500_000 / ROW.length)}</table></div>`

/** Runs in the page. Waits until all key presses have been drawn. */
const untilDrawn = (presses: number) => `new Promise(resolve => {
  const look = () => delays.length < ${presses} ? setTimeout(look) : resolve()
  look()
})`
try {
  const [hostFolder, screen] = await Promise.all([
    buildComposerHost(),
    createMailScreen({ messagesPerMailbox: 5 }),
  ])
  await screen.signIn()
  const { app } = screen
  const { faults, requests } = app.backend
  async function* proposeForever() {
    // A generator's body starts at the first read, not when the answer is planned. By then the
    // request can be looked up, and its editor revision goes back as the revision that the
    // proposal is based on.
    const request = requests.to(ROUTE).at(-1)?.json() as AiWriteProposalRequest | undefined
    const base_revision = request?.editor_revision
    // The loop has no end of its own, so previews keep coming for as long as the stream is read.
    // Each one holds the whole text so far: the third is "word word word ".
    for (let length = 1; ; length++) {
      const operation = { type: 'replace_body', target_id: 'body', html: `<p>${'word '.repeat(length)}</p>` }
      const proposal = { contract_version: 'ai-write-2', request_id: 'r', summary: '', base_revision }
      yield { event: 'preview', data: { ...proposal, operations: [operation] } }
      await pause(PIECE_MS)
    }
  }
  // The plan holds a single answer object, but a generator can be read only once. Creating the
  // stream on each iteration lets every request begin again at the first word. `readBody` may be
  // declared below, because it is only called later.
  const body = { [Symbol.asyncIterator]: () => readBody()[Symbol.asyncIterator]() }
  const readBody = () => namedEventStream(proposeForever()).body as AsyncIterable<string>
  const headers = { 'content-type': 'text/event-stream' }
  faults.plan(ROUTE, { answer: { status: 200, headers, body } }, Number.POSITIVE_INFINITY)

  const page = app.page()
  const composer = await openComposerWindow(page, hostFolder)
  await composer.open({ mode: 'new', prefillBody: BODY })
  await page.evaluate(WATCH_KEYS)
  const panel = page.getByRole('region', { name: 'Write with the assistant' })

  const type = async (): Promise<number> => {
    await composer.subject.click()
    // Drops the delays of earlier runs. Otherwise `untilDrawn(1)` would be satisfied at once by an
    // old entry, and the median would mix both cases.
    await page.evaluate('delays.length = 0')
    for (let press = 1; press <= PRESSES; press++) {
      await page.keyboard.press('x')
      // Waits for this press before sending the next, so presses do not queue up behind each
      // other.
      await page.evaluate(untilDrawn(press))
    }
    return median(await page.evaluate<number[]>('delays'))
  }
  const typeBesideProposal = async (): Promise<number> => {
    await composer.editor.press('Control+Home')
    await page.evaluate('composerHost.composer().openAiWrite()')
    await panel.getByRole('textbox').fill('Write')
    await page.keyboard.press('Enter')
    // Two words first appear in the second preview, so typing starts only when the stream is
    // demonstrably running.
    await composer.editor.getByText('word word').waitFor()
    const delay = await type()
    await panel.getByRole('textbox').press('Escape')
    // The next run may be one without the assistant, so the panel must be gone before this one
    // ends.
    await panel.waitFor({ state: 'detached' })
    return delay
  }
  await compare('A key press while a proposal arrives', typeBesideProposal, 'one without the assistant', type)
} finally {
  await closeAll()
}
