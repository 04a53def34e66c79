import type { ObjectDirective } from 'vue'
import { directionOfHtml } from './html-direction.ts'

/**
 * Works like `v-html`, but keeps the nodes of unchanged parts, so that the user can select text while more of it arrives.
 * Each element gets the direction of its own text.
 */
export const vGrowingHtml: ObjectDirective<HTMLElement, string> = {
  beforeMount(element, { value }) {
    element.dir = directionOfHtml(value)
    element.innerHTML = value
  },
  updated(element, { value, oldValue }) {
    if (value === oldValue) return
    element.dir = directionOfHtml(value)
    if (oldValue && addRows(element, value, oldValue)) return
    takeOver(element, readHtml(value))
  },
}

const readHtml = (html: string): DocumentFragment => {
  const template = document.createElement('template')
  template.innerHTML = html
  return template.content
}

const LAST_ROW = '<tr>'

/**
 * Updates a table quickly, because only its last row can have changed. Comparing thousands of rows for each word would freeze
 * the window.
 */
const addRows = (element: HTMLElement, html: string, oldHtml: string): boolean => {
  const end = oldHtml.lastIndexOf(LAST_ROW)
  const body = element.querySelector<HTMLTableSectionElement>(':scope > table > tbody')
  const row = body?.lastElementChild
  if (!row || element.childElementCount > 1 || !html.startsWith(oldHtml.slice(0, end))) return false
  const rest = readHtml(`<table><tbody>${html.slice(end)}`)
  // The table may be followed by other elements when the answer ends.
  if (rest.childElementCount > 1) return false
  const rows = rest.querySelector('tbody')
  if (rows) takeOver(body, rows, [...body.childNodes].indexOf(row))
  return true
}

/** Keeps the first `start` nodes as they are. */
const takeOver = (shown: Node, wanted: Node, start = 0): void => {
  const nodes = [...wanted.childNodes]
  for (const [index, node] of nodes.entries()) {
    const old = shown.childNodes[start + index]
    if (!old) shown.appendChild(node)
    else if (!canBecome(old, node)) shown.replaceChild(node, old)
  }
  for (const left of [...shown.childNodes].slice(start + nodes.length)) left.remove()
}

/** Changes the old node to match the new one. Returns false if that is impossible. */
const canBecome = (old: Node, node: Node): boolean => {
  if (old instanceof Text && node instanceof Text) {
    // Appending keeps a selection in the text. Replacing the text would remove it.
    if (node.data.startsWith(old.data)) old.appendData(node.data.slice(old.data.length))
    else old.data = node.data
    return true
  }
  if (!old.cloneNode().isEqualNode(node.cloneNode())) return false
  takeOver(old, node)
  return true
}
