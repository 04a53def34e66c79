// Compares a text with what the assistant proposes, for measuring how long that takes.

import { buildAiWriteDiff } from '#renderer/compose/ai-write/proposals/diff.ts'
import { parseCanonicalTemplate } from '#renderer/core/html/editor-html.ts'

/** In milliseconds, as all here. */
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
