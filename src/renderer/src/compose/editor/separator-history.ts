// Removed separators come back with the usual keys. The browser's own undo does not know these removals.

import type { SeparatorEdit } from './separators.ts'

export type CaretPosition = Readonly<{ node: Node; offset: number }>

type Entry = Readonly<{
  edit: SeparatorEdit
  /** Before the removal. */
  caret: CaretPosition
  /** Of the body, after the last step. While it is the same, nothing was edited since. */
  html: string
}>

/** An element, or whatever else tells the text in which the separators lie. */
type EditedText = Readonly<Pick<Element, 'innerHTML'>>

/** Takes the body as edited and puts the caret there. The caret's node may have left the body. */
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

  /** For every other edit of the body. */
  noteEdit(): void {
    this.#restored.length = 0
  }

  /** False when the browser's own undo is due. */
  undo(editor: EditedText, synchronise: Synchronise): boolean {
    return takeStep(editor, synchronise, this.#removed, this.#restored, ({ edit, caret }) => {
      edit.undo()
      return createCaretRange(caret)
    })
  }

  /** False when the browser's own redo is due. */
  redo(editor: EditedText, synchronise: Synchronise): boolean {
    return takeStep(editor, synchronise, this.#restored, this.#removed, ({ edit, caret }) => {
      // Set before the removal, the range moves along with what stands behind the separator.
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
  // A long quote is read only when there is something to compare it with.
  if (!entry || entry.html !== editor.innerHTML) return false
  source.pop()
  const { startContainer, startOffset } = apply(entry)
  // The body was rebuilt from the same HTML, and the edit has changed elements that are no longer part of it.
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
