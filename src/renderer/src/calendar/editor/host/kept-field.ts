// A newer version of an event gets a new card. Whoever is about to write in the old one goes on in the same place.

const TEXT_FIELDS = 'input, textarea, [contenteditable="true"]'

/** Answers what gives the focus to the same field of the card that `content` holds by then. */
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
      // Fields for other things than text have none.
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

/** Which child to take at each level, from the field down. */
const pathTo = (node: Node | null, field: Node): readonly number[] => {
  const parent = node?.parentNode
  if (!node || !parent || node === field) return []
  return [...pathTo(parent, field), [...parent.childNodes].indexOf(node as ChildNode)]
}
