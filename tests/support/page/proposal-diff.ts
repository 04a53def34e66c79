// Measures how long it takes to compare a text with the assistant's proposal.

import { buildAiWriteDiff } from '#renderer/compose/ai-write/proposals/diff.ts'
import { parseCanonicalTemplate } from '#renderer/core/html/editor-html.ts'

/** Returns the time of some work in milliseconds. */
const timed = (work: () => void): number => {
  const start = performance.now()
  work()
  return performance.now() - start
}

const timeParsing = (...texts: readonly string[]): number =>
  timed(() => {
    for (const text of texts) parseCanonicalTemplate(text, document)
  })

let simplifiedCount = 0
const timeDiff = (before: string, after: string): number =>
  timed(() =>
    buildAiWriteDiff(before, after, document, () => {
      simplifiedCount++
    }),
  )

Object.assign(window, { timeParsing, timeDiff, countSimplified: () => simplifiedCount })
