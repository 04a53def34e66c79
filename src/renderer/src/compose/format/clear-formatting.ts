// Takes the formatting of characters away. Paragraphs, lists, quotes, tables, pictures and alignment stay.

import { getInlineStyle, getParentElement, selectAll } from '#renderer/core/html/dom-access.ts'

/** What is typed behind it takes nothing over from the text before it. It is not sent. */
export const PLAIN_TEXT_MARK = '\uFEFF'

/** With its links. Answers the body between the two steps of undo that this took, if it took two. */
export const clearSelectedText = (editor: HTMLElement, range: Range): string | null => {
  const hasLink = selectAll(editor, 'a').some(link => range.intersectsNode(link))
  const hasChanged = runKeepingParagraphStyle(editor, range, 'removeFormat')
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
  runKeepingParagraphStyle(editor, caret, 'insertHTML', PLAIN_TEXT_MARK)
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
 * The browser would take the alignment away as well, and split the font that is around the whole of a saved draft. While
 * the command runs these are not there, so undo and redo leave them alone too. Answers whether it has changed anything.
 */
const runKeepingParagraphStyle = (
  editor: HTMLElement,
  range: Range,
  command: string,
  value?: string,
): boolean => {
  const kept = selectAll(editor, '[style]')
    .filter(element => range.intersectsNode(element))
    .flatMap(element => {
      const style = getInlineStyle(element)
      const isAroundAll = getParentElement(element) === editor && editor.childElementCount === 1
      return (isAroundAll ? ['text-align', 'font-family'] : ['text-align']).flatMap(property => {
        const held = style.getPropertyValue(property)
        return held ? [{ style, property, held, priority: style.getPropertyPriority(property) }] : []
      })
    })
  for (const { style, property } of kept) style.removeProperty(property)
  const before = editor.innerHTML
  try {
    document.execCommand(command, false, value)
    return editor.innerHTML !== before
  } finally {
    for (const { style, property, held, priority } of kept)
      if (!style.getPropertyValue(property)) style.setProperty(property, held, priority)
  }
}
