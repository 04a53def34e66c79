// Measures a folder of 100,000 messages in the running application: from the click to the first lines, and
// scrolling.

import { closeAll } from '#tests/support/after-use.ts'
import { compare } from './compare.ts'
import { startWithLargeFolder } from './large-folder.ts'
import { printAppMemory } from './memory.ts'
import { MESSAGES, messageOf } from './sample-mail.ts'

const { app, accountId, folderRow } = await startWithLargeFolder('TRASH', ({ email }) => email)

/** Runs in the page. Measures from the next click to the frame that shows a line of the large folder. */
const CLICK_TO_LINES = `new Promise(resolve => addEventListener('click', () => {
  const start = performance.now()
  const look = () => document.querySelector('[data-row-key="t0-0"]')
    ? resolve(performance.now() - start)
    : requestAnimationFrame(look)
  look()
}, { once: true, capture: true }))`

/**
 * Switches to the Inbox first, so that every run starts without the large folder on screen and can
 * be repeated.
 */
const openTrash = async (): Promise<number> => {
  await folderRow('Inbox').click()
  // While the old line is still there, the look after the click would find it at once and report
  // almost no time.
  await app.page().locator('[data-row-key="t0-0"]').waitFor({ state: 'detached' })
  // The listener takes one click and is then gone, so it is set after the click on the Inbox and
  // before the one on Trash. `void` keeps `evaluate` from waiting for the promise, which cannot
  // resolve before that click.
  await app.page().evaluate(`void (window.untilLines = ${CLICK_TO_LINES})`)
  await folderRow('Trash').click()
  // Waits for the stored promise and returns its milliseconds. The page's own clock took both
  // times, so the test driver's delay is not in them.
  return app.page().evaluate('window.untilLines')
}

/**
 * Asks for 50 messages of the same folder from within the page. The time covers the way through
 * the bridge and back but no drawing, so the difference from `openTrash` is what the window adds.
 */
const callList = (): Promise<number> =>
  app.page().evaluate(`(async () => {
    const start = performance.now()
    await vedovudBridge.mail.listFromCache({ accountId: '${accountId}', folderId: 'TRASH', limit: 50 })
    return performance.now() - start
  })()`)

/** Runs in the page. Scrolls through the list and measures each frame. */
const scrollFrames = (pixelsPerFrame: number) => `(async () => {
  const region = document.querySelector('[role="treegrid"]')
  const frames = []
  let mostLines = 0
  for (let last = await new Promise(requestAnimationFrame); frames.length < 400; ) {
    region.scrollTop += ${pixelsPerFrame}
    const now = await new Promise(requestAnimationFrame)
    frames.push(now - last)
    last = now
    mostLines = Math.max(mostLines, region.querySelectorAll('.mail-row, .line-skeleton').length)
  }
  frames.sort((a, b) => a - b)
  return 'median frame ' + frames[200].toFixed(1) + ' ms, 99 of 100 within ' + frames[395].toFixed(1) +
    ' ms, longest ' + frames.at(-1).toFixed(1) + ' ms, at most ' + mostLines + ' lines'
})()`

/** Describes the page's memory after a garbage collection. */
const describePageMemory = async (): Promise<string> => {
  const session = await app.page().context().newCDPSession(app.page())
  // Without this, objects that are no longer reachable would count as used, and the figures after
  // two runs could not be compared.
  await session.send('HeapProfiler.collectGarbage')
  const { usedSize } = await session.send('Runtime.getHeapUsage')
  const { nodes } = await session.send('Memory.getDOMCounters')
  await session.detach()
  return `the page's heap ${(usedSize / 2 ** 20).toFixed(1)} MB, ${nodes} nodes`
}

/**
 * One run is 400 frames, so 100 pixels per frame cover 40,000 pixels and 13,000 cover 5.2 million,
 * enough for 100,000 lines of up to 52 pixels. The browser limits the position at both ends, so
 * further steps change nothing.
 */
const reportScrolling = async (how: string, pixelsPerFrame: number): Promise<void> => {
  console.log(`${how}: ${await app.page().evaluate(scrollFrames(pixelsPerFrame))}`)
  console.log(`  Afterwards ${await describePageMemory()}`)
  await printAppMemory(app.process())
}

try {
  await compare('From the click to the first lines', openTrash, 'the bare list call', callList, 9)
  // The runs build on each other, as each starts where the last one stopped. Standing still shows
  // the frame time without any scrolling.
  await reportScrolling('Standing still', 0)
  await reportScrolling('Scrolling page after page', 100)
  await reportScrolling('Dragging to the end', 13_000)
  // The line of the last message must appear, which proves that the drag has reached the end and
  // that the lines there were loaded. Otherwise the wait fails and the way back is not measured.
  await app
    .page()
    .locator(`[data-row-key="${messageOf(MESSAGES - 1).email.threadId}"]`)
    .waitFor()
  await reportScrolling('Dragging back to the top', -13_000)
} finally {
  await closeAll()
}
