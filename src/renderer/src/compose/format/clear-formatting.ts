// Removes the formatting of characters. Paragraphs, lists, quotes, tables, pictures and alignment stay.

import { getInlineStyle, selectAll } from '#renderer/core/html/dom-access.ts'

/** An unseen character. What is typed behind it takes over no formatting from the text before it. It is not sent. */
export const PLAIN_TEXT_MARK = '\uFEFF'

/**
 * Clears the selected text, also of links. Returns the body between its two undo steps, or null when it takes only one.
 */
export const clearSelectedText = (editor: HTMLElement, range: Range): string | null => {
  const hasLink = selectAll(editor, 'a').some(link => range.intersectsNode(link))
  const hasChanged = runKeepingAlignment(editor, range, 'removeFormat')
  if (!hasLink) return null
  const between = editor.innerHTML
  document.execCommand('unlink')
  return hasChanged && editor.innerHTML !== between ? between : null
}

/**
 * Makes the next letters at the caret plain. The browser's own way fails for a highlight, a size, and a line below and
 * through the text at once.
 */
export const startPlainText = (editor: HTMLElement, caret: Range): void => {
  runKeepingAlignment(editor, caret, 'insertHTML', PLAIN_TEXT_MARK)
}

const TOGGLES = ['bold', 'italic', 'underline', 'strikethrough']
const CHOICES = ['foreColor', 'fontName', 'fontSize']

/** Ends a highlight at the caret. The next letters keep the rest of their formatting. */
export const endHighlightAtCaret = (editor: HTMLElement, caret: Range): void => {
  const toggles = TOGGLES.filter(command => document.queryCommandState(command))
  const choices = CHOICES.map(command => [command, document.queryCommandValue(command)] as const)
  startPlainText(editor, caret)
  for (const command of toggles) document.execCommand(command)
  for (const [command, value] of choices)
    if (document.queryCommandValue(command) !== value) document.execCommand(command, false, value)
}

/**
 * Runs a command that would also remove the alignment. That is taken out while the command runs, so that undo and redo
 * leave it alone too. Returns whether the command has changed anything.
 */
const runKeepingAlignment = (editor: HTMLElement, range: Range, command: string, value?: string): boolean => {
  const kept = selectAll(editor, '[style]')
    .filter(element => range.intersectsNode(element))
    .flatMap(element => {
      const style = getInlineStyle(element)
      const alignment = style.getPropertyValue('text-align')
      return alignment ? [{ style, alignment, priority: style.getPropertyPriority('text-align') }] : []
    })
  for (const { style } of kept) style.removeProperty('text-align')
  const before = editor.innerHTML
  try {
    document.execCommand(command, false, value)
    return editor.innerHTML !== before
  } finally {
    for (const { style, alignment, priority } of kept)
      if (!style.getPropertyValue('text-align')) style.setProperty('text-align', alignment, priority)
  }
}
