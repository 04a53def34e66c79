// Measures archiving and searching in an inbox of 100,000 messages in the running application, without a
// server.

import { closeAll } from '#tests/support/after-use.ts'
import { median } from './compare.ts'
import { startWithLargeFolder } from './large-folder.ts'
import { MESSAGES, PAGE } from './sample-mail.ts'

const ROUNDS = 15
const WINDOW = 500
const BATCH = 10_000
/** The pause between two removals. A second one within 300 ms counts as a double click. */
const REPEAT_GUARD_MS = 400

type Shown = Readonly<{ ms: number; frames: number }>

/** Runs in the page. Measures from the next key press to the frame that shows the body of another message. */
const WATCH_NEXT_BODY = `void (window.nextBody = new Promise(resolve => {
  const read = () => document.querySelector('.body-frame')?.contentDocument?.querySelector('[title]')?.title
  const before = read()
  addEventListener('keydown', ({ timeStamp }) => {
    let frames = 0
    const look = () => {
      frames++
      if (![before, undefined].includes(read())) setTimeout(() => resolve({ ms: performance.now() - timeStamp, frames }))
      else requestAnimationFrame(look)
    }
    requestAnimationFrame(look)
  }, { once: true, capture: true })
}))`

/**
 * Runs in the page. Counts how many frames the browser alone needs to load an iframe with one line of text.
 */
const COUNT_BARE_FRAMES = `new Promise(resolve => {
  const frame = Object.assign(document.createElement('iframe'), { srcdoc: '<p title="bare">Text</p>' })
  document.body.append(frame)
  let frames = 0
  const look = () => {
    frames++
    if (!frame.contentDocument?.querySelector('[title]')) return requestAnimationFrame(look)
    frame.remove()
    resolve(frames)
  }
  requestAnimationFrame(look)
})`

/** Runs in the page. Measures from the next key press to the frame in which `isShown` is true. */
const watchUntil = (isShown: string) => `void (window.untilShown = new Promise(resolve =>
  addEventListener('keydown', ({ timeStamp }) => {
    const look = () => ${isShown} ? setTimeout(() => resolve(performance.now() - timeStamp)) : requestAnimationFrame(look)
    requestAnimationFrame(look)
  }, { once: true, capture: true })))`

const describe = (times: readonly number[], unit: string): string =>
  `${Math.round(median(times))} ${unit}, at most ${Math.round(Math.max(...times))}`

try {
  const { app, accountId, folderRow } = await startWithLargeFolder('INBOX', ({ email, text }) => ({
    ...email,
    threadId: email.id,
    textBody: text,
    htmlBody: `<p title="${email.id}">${text}</p>`,
  }))
  const page = app.page()

  const archiveOneByOne = async (): Promise<void> => {
    await page.locator('[data-row-key="m0"]').click()
    await page.locator('.body-frame').waitFor()
    const shown: Shown[] = []
    const bareFrames: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      await page.waitForTimeout(REPEAT_GUARD_MS)
      await page.evaluate(WATCH_NEXT_BODY)
      await page.keyboard.press('e')
      shown.push(await page.evaluate<Shown>('window.nextBody'))
      bareFrames.push(await page.evaluate<number>(COUNT_BARE_FRAMES))
    }
    const [times, frames] = [shown.map(({ ms }) => ms), shown.map(one => one.frames)]
    console.log(
      `Archiving, until the next message shows: ${describe(times, 'ms')}; ${describe(frames, 'frames')}`,
    )
    console.log(`  of them the browser takes for a bare frame: ${describe(bareFrames, 'frames')}`)
  }

  /**
   * Loads older messages, as scrolling does. The list keeps at most 500 messages, so one page more would
   * remove its top.
   */
  const fillWindow = (): Promise<void> =>
    page.evaluate(`(async () => {
      const store = document.querySelector('#app').__vue_app__.config.globalProperties.$pinia._s.get('email')
      while (store.emails.length <= ${WINDOW - PAGE}) {
        await store.loadMoreEmails('scroll')
        await new Promise(resolve => setTimeout(resolve, 20))
      }
    })()`)

  const archiveWindow = async (): Promise<void> => {
    await page.waitForTimeout(REPEAT_GUARD_MS)
    await fillWindow()
    await page.evaluate(watchUntil(`document.querySelector('.bulk-pane')`))
    await page.keyboard.press('Control+a')
    console.log(
      `Selecting the whole window: ${Math.round(await page.evaluate<number>('window.untilShown'))} ms`,
    )
    const selected = await page.locator('.bulk-pane h2').textContent()
    const firstLine = await page.locator('[data-line-key]').first().getAttribute('data-line-key')
    await page.evaluate(
      watchUntil(
        `(line => line && line.dataset.lineKey !== '${firstLine}')(document.querySelector('[data-line-key]'))`,
      ),
    )
    await page.keyboard.press('e')
    const ms = Math.round(await page.evaluate<number>('window.untilShown'))
    console.log(`Archiving them (${selected}), until other lines show: ${ms} ms`)
  }

  /** Archives a number of messages at once, beginning with the oldest. */
  const archiveBatch = (first: number, count: number): Promise<number> =>
    page.evaluate(`(async () => {
      const items = Array.from({ length: ${count} }, (_, index) => ({
        emailId: 'm' + (${MESSAGES - 1 - first} - index), accountId: '${accountId}', folderId: 'INBOX',
      }))
      const start = performance.now()
      const { success, data } = await vedovudBridge.mail.archiveBatch({ items })
      if (!success || data.opIds.length !== ${count}) throw new Error('The batch has failed')
      return performance.now() - start
    })()`)

  const archiveBatches = async (): Promise<void> => {
    const few = await archiveBatch(0, BATCH / 20)
    const many = await archiveBatch(BATCH / 20, BATCH)
    console.log(
      `One call that archives ${BATCH}: ${Math.round(many)} ms, ${(many / few).toFixed(1)} times one for ${BATCH / 20}`,
    )
  }

  const search = async (query: string): Promise<void> => {
    const times = await page.evaluate<number[]>(`(async () => {
      const times = []
      for (let round = 0; round < 7; round++) {
        const start = performance.now()
        await vedovudBridge.mail.search({ query: '${query}', limit: 50, filters: {} })
        times.push(performance.now() - start)
      }
      return times
    })()`)
    console.log(`Search for "${query}": ${describe(times, 'ms')}`)
  }

  await folderRow('Inbox').click()
  await page.locator('[data-row-key="m0"]').waitFor()
  for (const query of ['l', 'la', 'lam', 'lamp', '1a', 'keeper']) await search(query)
  await archiveOneByOne()
  await archiveWindow()
  await archiveBatches()
} finally {
  await closeAll()
}
