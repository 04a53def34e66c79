// Undo and redo for removed separators, which the browser's own undo does not know.

import type { SeparatorEdit } from './separators.ts'

export type CaretPosition = Readonly<{ node: Node; offset: number }>

type Entry = Readonly<{
  edit: SeparatorEdit
  /** The caret before the removal. */
  caret: CaretPosition
  /** The body after the last step. While it is the same, nothing was edited since. */
  html: string
}>

/** An element, or whatever else gives the HTML in which the separators lie. */
type EditedText = Readonly<Pick<Element, 'innerHTML'>>

/**
 * Called after a step: the body has been edited, and this is the place for the caret. The caret's node may have left
 * the body.
 */
type Synchronise = (caret: CaretPosition) => void

const MAX_HISTORY = 20

export class SeparatorHistory {
  readonly #removed: Entry[] = []
  readonly #restored: Entry[] = []

  recordDelete(edit: SeparatorEdit, caret: CaretPosition, html: string): void {
    this.#removed.push({ edit, caret, html })
    if (this.#removed.length > MAX_HISTORY) this.#removed.shift()
    this.noteEdit()
  }

  /** Call it after every other edit of the body. */
  noteEdit(): void {
    this.#restored.length = 0
  }

  /** Restores a separator. False when the browser's own undo is due. */
  undo(editor: EditedText, synchronise: Synchronise): boolean {
    return takeStep(editor, synchronise, this.#removed, this.#restored, ({ edit, caret }) => {
      edit.undo()
      return createCaretRange(caret)
    })
  }

  /** Removes the separator again. False when the browser's own redo is due. */
  redo(editor: EditedText, synchronise: Synchronise): boolean {
    return takeStep(editor, synchronise, this.#restored, this.#removed, ({ edit, caret }) => {
      // The range is set before the removal, so that it moves along with what stands behind the separator.
      const range = createCaretRange(caret)
      edit.redo()
      return range
    })
  }
}

const takeStep = (
  editor: EditedText,
  synchronise: Synchronise,
  source: Entry[],
  target: Entry[],
  apply: (entry: Entry) => Range,
): boolean => {
  const entry = source.at(-1)
  // Without an entry nothing is compared, and a long quote is not read.
  if (!entry || entry.html !== editor.innerHTML) return false
  source.pop()
  const { startContainer, startOffset } = apply(entry)
  // The body was rebuilt from the same HTML, so the edit has changed elements that are no longer part of it.
  if (entry.html === editor.innerHTML) return false
  synchronise({ node: startContainer, offset: startOffset })
  target.push({ ...entry, html: editor.innerHTML })
  return true
}

const createCaretRange = ({ node, offset }: CaretPosition): Range => {
  const range = new Range()
  // The same HTML may consist of shorter text nodes by now.
  range.setStart(node, Math.min(offset, node instanceof CharacterData ? node.length : node.childNodes.length))
  return range
}
