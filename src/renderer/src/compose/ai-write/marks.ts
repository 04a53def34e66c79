// How the assistant's writing panel marks its place in the editor. What lies there is not the user's text.

export const AI_WRITE_ANCHOR_SELECTOR = '[data-ai-edit-anchor="true"]'

export const isInsideAiWriteAnchor = (node: Node | null | undefined): boolean => {
  const element = node instanceof Element ? node : node?.parentElement
  return Boolean(element?.closest(AI_WRITE_ANCHOR_SELECTOR))
}
