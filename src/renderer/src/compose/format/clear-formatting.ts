// Takes the formatting of characters away. Paragraphs, lists, quotes, tables, pictures and alignment stay.

import { getInlineStyle, selectAll } from '#renderer/core/html/dom-access.ts'

/** What is typed behind it takes nothing over from the text before it. It is not sent. */
export const PLAIN_TEXT_MARK = '\uFEFF'

/** With its links. Answers the body between the two steps of undo that this took, if it took two. */
export const clearSelectedText = (editor: HTMLElement, range: Range): string | null => {
  const hasLink = selectAll(editor, 'a').some(link => range.intersectsNode(link))
  const hasChanged = runKeepingAlignment(editor, range, 'removeFormat')
  if (!hasLink) return null
  const between = editor.innerHTML
  document.execCommand('unlink')
  return hasChanged && editor.innerHTML !== between ? between : null
}

/**
 * For the caret. The browser's own way to make the next letters plain fails for a highlight, a size, and a line below
 * and through the text at once.
 */
export const startPlainText = (editor: HTMLElement, caret: Range): void => {
  runKeepingAlignment(editor, caret, 'insertHTML', PLAIN_TEXT_MARK)
}

const TOGGLES = ['bold', 'italic', 'underline', 'strikethrough']
const CHOICES = ['foreColor', 'fontName', 'fontSize']

/** The next letters keep the rest of their formatting. */
export const endHighlightAtCaret = (editor: HTMLElement, caret: Range): void => {
  const toggles = TOGGLES.filter(command => document.queryCommandState(command))
  const choices = CHOICES.map(command => [command, document.queryCommandValue(command)] as const)
  startPlainText(editor, caret)
  for (const command of toggles) document.execCommand(command)
  for (const [command, value] of choices)
    if (document.queryCommandValue(command) !== value) document.execCommand(command, false, value)
}

/**
 * The browser would take the alignment away as well. While the command runs it is not there, so undo and redo leave it
 * alone too. Answers whether the command has changed anything.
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
