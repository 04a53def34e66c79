/** The element of a node. A range or a selection begins and ends in texts as well as in elements. */
export const elementAt = (node: Node | null | undefined): Element | null =>
  node instanceof Element ? node : (node?.parentElement ?? null)
