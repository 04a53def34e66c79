// Keeps the focus and the caret in the same field when a newer version of an event replaces the card.

const TEXT_FIELDS = 'input, textarea, [contenteditable="true"]'

/** Remembers the focused field. The returned function focuses the same field in the card that `content` then holds. */
export const rememberField = (content: Element | null): (() => void) => {
  const listFields = () => [...(content?.querySelectorAll<HTMLElement>(TEXT_FIELDS) ?? [])]
  const field = listFields().find(candidate => candidate === document.activeElement)
  const label = field && labelOf(field)
  if (!label) return () => undefined
  const returnCaret = rememberCaret(field)
  return () => {
    const next = listFields().find(candidate => labelOf(candidate) === label)
    next?.focus()
    if (next) returnCaret(next)
  }
}

const labelOf = (field: Element): string | null =>
  field.getAttribute('aria-label') ?? field.getAttribute('placeholder')

const isPlainField = (field: Element): field is HTMLInputElement | HTMLTextAreaElement =>
  field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement

const rememberCaret = (field: HTMLElement): ((next: HTMLElement) => void) => {
  if (isPlainField(field)) {
    const { selectionStart, selectionEnd } = field
    return next => {
      // Only text fields have a selection.
      if (isPlainField(next) && selectionStart !== null) next.setSelectionRange(selectionStart, selectionEnd)
    }
  }
  const { focusNode = null, focusOffset = 0 } = getSelection() ?? {}
  const path = pathTo(focusNode, field)
  return next => {
    const node = path.reduce<Node | undefined>((parent, index) => parent?.childNodes[index], next)
    const length = node instanceof Text ? node.length : (node?.childNodes.length ?? 0)
    if (node) getSelection()?.collapse(node, Math.min(focusOffset, length))
  }
}

/** The child indices that lead from the field down to the node. */
const pathTo = (node: Node | null, field: Node): readonly number[] => {
  const parent = node?.parentNode
  if (!node || !parent || node === field) return []
  return [...pathTo(parent, field), [...parent.childNodes].indexOf(node as ChildNode)]
}
