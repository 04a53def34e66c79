// The browser's undo knows a text by its nodes. It finds nothing to take back in those that a change of ours has taken out
// of the message, but a redo would put them beside the text that stands in their place now.

const removed = new WeakSet<Node>()

/** With all that it holds, which does not come back. */
export const removeForGood = (element: Element): void => {
  for (const node of element.childNodes) removed.add(node)
  element.remove()
}

/** After each step of the history. */
export const dropReturnedNodes = (editor: Element): void => {
  for (const node of [...editor.childNodes]) if (removed.has(node)) node.remove()
}
