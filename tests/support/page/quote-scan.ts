// Cuts the quote out of HTML sources, for measuring how long that takes.

import { buildEditorSnapshot } from '#renderer/compose/ai-write/proposals/editor-snapshot.ts'

/** In milliseconds. */
const timeSnapshot = (piece: string, bytes: number): number => {
  const bodyHtml = piece.repeat(bytes / piece.length)
  const start = performance.now()
  buildEditorSnapshot({ bodyHtml, subject: '', to: [], cc: [], bcc: [], textBeforeCursor: null })
  return performance.now() - start
}

Object.assign(window, { timeSnapshot })
