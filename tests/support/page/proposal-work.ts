// What the composer does with a draft and a proposal for it, for measuring how long that takes.

import { buildAiWriteDiff } from '#renderer/compose/ai-write/proposals/diff.ts'
import { splitQuotedTail } from '#renderer/compose/ai-write/proposals/quote-split.ts'
import { splitSignatureBlocks } from '#renderer/compose/ai-write/proposals/signature-blocks.ts'
import { parseCanonicalTemplate } from '#renderer/core/html/editor-html.ts'

const timed = (work: () => void): number => {
  const start = performance.now()
  work()
  return performance.now() - start
}

const cutBody = (html: string): number =>
  timed(() => {
    const { authoredHtml, trailingHtml } = splitQuotedTail(html)
    for (const text of [authoredHtml, trailingHtml]) splitSignatureBlocks(text)
  })

const parseTexts = (texts: readonly string[]): number =>
  timed(() => {
    for (const text of texts) parseCanonicalTemplate(text, document)
  })

const compareTexts = (before: string, after: string): number =>
  timed(() => buildAiWriteDiff(before, after, document))

/** Whether time has run out, so that the comparison only shows whole parts as changed. */
const isSimplified = (before: string, after: string): boolean => {
  let result = false
  buildAiWriteDiff(before, after, document, () => {
    result = true
  })
  return result
}

Object.assign(window, { cutBody, parseTexts, compareTexts, isSimplified })
