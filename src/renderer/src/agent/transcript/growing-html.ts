import type { ObjectDirective } from 'vue'

/** Like `v-html`, but what stays the same keeps its nodes: text can be selected while more of it arrives. */
export const vGrowingHtml: ObjectDirective<HTMLElement, string> = {
  beforeMount(element, { value }) {
    element.innerHTML = value
  },
  updated(element, { value, oldValue }) {
    if (value === oldValue) return
    const template = document.createElement('template')
    template.innerHTML = value
    takeOver(element, template.content)
  },
}

const takeOver = (shown: Node, wanted: Node): void => {
  const nodes = [...wanted.childNodes]
  for (const [index, node] of nodes.entries()) {
    const old = shown.childNodes[index]
    if (!old) shown.appendChild(node)
    else if (!canBecome(old, node)) shown.replaceChild(node, old)
  }
  for (const left of [...shown.childNodes].slice(nodes.length)) left.remove()
}

/** Answers whether the old node now shows what the new one does. */
const canBecome = (old: Node, node: Node): boolean => {
  if (old instanceof Text && node instanceof Text) {
    // A selection in the text survives only what is added behind it.
    if (node.data.startsWith(old.data)) old.appendData(node.data.slice(old.data.length))
    else old.data = node.data
    return true
  }
  if (!old.cloneNode().isEqualNode(node.cloneNode())) return false
  takeOver(old, node)
  return true
}
