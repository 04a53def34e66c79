// Provides the link entries of the window's right-click menu. The main process builds that menu. It asks the page what
// lies under the pointer, and later returns what was picked, through two functions of the window.

import { isInsideAiWriteAnchor } from '../../ai-write/marks.ts'
import { rangeAtPoint } from './link-placement.ts'
import { captureRangeIn } from './links.ts'

/** The operations of an editor whose element carries the attribute `data-rich-link-editor`. */
export type ComposeLinkMenuHost = Readonly<{
  /** Adds a link at the given range, or else at the editor's own selection. */
  openAdd: (range: Range | null) => void
  openEdit: (link: HTMLAnchorElement) => void
  removeLink: (link: HTMLAnchorElement) => void
  canOpen: () => boolean
}>

type LinkMenuHit = Readonly<{
  anchor: HTMLAnchorElement | null
  el: HTMLElement
  host: ComposeLinkMenuHost
}>

type LinkMenuState = Readonly<{ anchorHref: string | null }>
type LinkMenuAction = 'add' | 'edit' | 'remove'

const FORM_FIELDS = 'input, textarea, select, button'

const hosts = new Map<Element, ComposeLinkMenuHost>()

/** Registers an editor. Returns a function that removes it again. */
export const registerComposeLinkMenuHost = (editor: HTMLElement, host: ComposeLinkMenuHost): (() => void) => {
  Object.assign(window, {
    __vedovudComposeLinkMenuState: readLinkMenuState,
    __vedovudComposeLinkMenuAction: runComposeLinkMenuAction,
  })
  hosts.set(editor, host)
  return () => {
    if (hosts.get(editor) === host) hosts.delete(editor)
  }
}

const readLinkMenuState = (x: number, y: number): LinkMenuState | null => {
  const hit = hostForPoint(x, y)
  return hit && { anchorHref: hit.anchor?.getAttribute('href') ?? null }
}

/** Runs the picked entry. False when there is nothing for it at that point. */
const runComposeLinkMenuAction = (action: LinkMenuAction, x: number, y: number): boolean => {
  const hit = hostForPoint(x, y)
  if (!hit) return false
  const { anchor, el, host } = hit
  if (action === 'add') {
    const selected = captureRangeIn(el)
    host.openAdd(selected && !selected.collapsed ? selected : rangeAtPoint(x, y))
    return true
  }
  if (!anchor) return false
  if (action === 'edit') host.openEdit(anchor)
  else host.removeLink(anchor)
  return true
}

const hostForPoint = (x: number, y: number): LinkMenuHit | null => {
  const point = document.elementFromPoint(x, y)
  if (!point || point.closest(FORM_FIELDS) || isInsideAiWriteAnchor(point)) return null
  const el = point.closest<HTMLElement>('[data-rich-link-editor]')
  const host = el && hosts.get(el)
  if (!el || !host?.canOpen()) return null
  const link = point.closest('a[href]')
  return { anchor: link instanceof HTMLAnchorElement && el.contains(link) ? link : null, el, host }
}
