import type { ObjectDirective } from 'vue'
import { directionOfHtml } from './html-direction.ts'

/**
 * Like `v-html`, but what stays the same keeps its nodes: text can be selected while more of it arrives. Each such element
 * reads in the direction of its own text.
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

/** Only the last row of a table can have changed. Reading thousands of them for each word would hold up the window. */
const addRows = (element: HTMLElement, html: string, oldHtml: string): boolean => {
  const end = oldHtml.lastIndexOf(LAST_ROW)
  const body = element.querySelector<HTMLTableSectionElement>(':scope > table > tbody')
  const row = body?.lastElementChild
  if (!row || element.childElementCount > 1 || !html.startsWith(oldHtml.slice(0, end))) return false
  const rest = readHtml(`<table><tbody>${html.slice(end)}`)
  // An answer can end as one part, of which this table is only the beginning.
  if (rest.childElementCount > 1) return false
  const rows = rest.querySelector('tbody')
  if (rows) takeOver(body, rows, [...body.childNodes].indexOf(row))
  return true
}

/** Leaves the first `start` nodes as they are. */
const takeOver = (shown: Node, wanted: Node, start = 0): void => {
  const nodes = [...wanted.childNodes]
  for (const [index, node] of nodes.entries()) {
    const old = shown.childNodes[start + index]
    if (!old) shown.appendChild(node)
    else if (!canBecome(old, node)) shown.replaceChild(node, old)
  }
  for (const left of [...shown.childNodes].slice(start + nodes.length)) left.remove()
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
