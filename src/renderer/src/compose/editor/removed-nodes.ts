// Remembers nodes that a change of ours has removed from the message for good. The browser's undo finds nothing to
// restore in them, but its redo would put them beside the text that has replaced them.

const removed = new WeakSet<Node>()

/** Removes an element with all its content, so that no redo brings it back. */
export const removeForGood = (element: Element): void => {
  for (const node of element.childNodes) removed.add(node)
  element.remove()
}

/** Call it after each step of undo or redo. */
export const removeRestoredNodes = (editor: Element): void => {
  for (const node of [...editor.childNodes]) if (removed.has(node)) node.remove()
}
