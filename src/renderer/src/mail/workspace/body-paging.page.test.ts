/*
 * Pages through a real iframe, because the result depends on measured heights, and records for
 * each step either the new scroll position or that the next message was asked for.
 */
import { expect, onTestFinished, test } from 'vitest'
import { shallowRef } from 'vue'
import { setUpActionFile } from '#tests/support/set-up-action-file.ts'
import { createBodyPaging } from './body-paging.ts'

test('a long message pages to its edge before the next one opens, in both directions', async () => {
  const frame = document.createElement('iframe')
  frame.style.blockSize = '200px'
  frame.srcdoc = '<!doctype html><body style="margin: 0; height: 500px">'
  // Before the load the frame has no content to measure.
  await new Promise(resolve => document.body.appendChild(frame).addEventListener('load', resolve))
  onTestFinished(() => frame.remove())
  let advances = 0
  const readingPane = shallowRef({
    isShowingTranslation: () => false,
    openPrintPreview() {},
    findBodyFrame: () => frame,
  })
  const actions = { advanceMessage: () => void advances++ }
  const { smartScrollOrAdvance } = setUpActionFile(createBodyPaging, { readingPane }, actions)

  const steps = ([1, 1, 1, -1, -1, -1] as const).map(direction => {
    const before = advances
    smartScrollOrAdvance(direction)
    return advances > before ? 'advance' : frame.contentWindow?.scrollY
  })
  // The way is 500 - 200 = 300 pixels, so the second page stops at 300 instead of 400. Upwards it
  // is 300 - 200 = 100, then 0.
  expect(steps).toEqual([200, 300, 'advance', 100, 0, 'advance'])
})
