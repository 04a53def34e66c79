// Measures how long it takes to cut the quote out of HTML sources.

import { buildEditorSnapshot } from '#renderer/compose/ai-write/proposals/editor-snapshot.ts'

/** Returns the time for one snapshot in milliseconds. */
const timeSnapshot = (piece: string, bytes: number): number => {
  const bodyHtml = piece.repeat(bytes / piece.length)
  const start = performance.now()
  buildEditorSnapshot({ bodyHtml, subject: '', to: [], cc: [], bcc: [], textBeforeCursor: null })
  return performance.now() - start
}

Object.assign(window, { timeSnapshot })
