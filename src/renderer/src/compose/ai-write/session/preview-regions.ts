// Finds the nodes of the editor that make up each segment of the draft for which a proposal was made.

import type { EditorSnapshot } from '#shared/types/ai-write.ts'
import type { AppliedDraft } from '../panel-state.ts'
import { joinHalves, SPLIT_AFTER, SPLIT_BEFORE } from './join-halves.ts'

/** Nodes that count as one, such as the halves of the paragraph that the panel divides, and their HTML. */
type NodeGroup = Readonly<{ nodes: readonly Node[]; html: string }>

export type AiWritePreviewRegion = Readonly<{
  /** Absent for a region that covers the whole body. */
  segmentId?: string
  /** The nodes of the region. There may be none, and the panel is never among them. */
  nodes: readonly Node[]
  /** The node behind the region, or null at the end of the editor. */
  nextSibling: Node | null
  /** The HTML as the proposal would have it. */
  html: string
  beforeHtml: string
  changed: boolean
}>

/** Groups the nodes of the editor. Null when the halves of a paragraph do not stand side by side. */
export const snapshotNodeGroups = (nodes: readonly Node[]): NodeGroup[] | null => {
  // Nothing loads in a document that is not shown.
  const holder = document.implementation.createHTMLDocument('').createElement('div')
  const groups = nodes.map(node => ({
    nodes: [node],
    copy: holder.appendChild(holder.ownerDocument.importNode(node, true)),
  }))
  const before = holder.querySelector(`[${SPLIT_BEFORE}="true"]`)
  const after = holder.querySelector(`[${SPLIT_AFTER}="true"]`)
  if (before && after) {
    if (before.parentNode !== after.parentNode) return null
    const [first, second] = [before, after].map(half => groups.findIndex(({ copy }) => copy === half))
    if (before.parentNode === holder) {
      if (first === undefined || second !== first + 1) return null
      const [removed] = groups.splice(second, 1)
      groups[first]?.nodes.push(...(removed?.nodes ?? []))
    }
    joinHalves(holder)
  }
  return groups.map(({ nodes: live, copy }) => {
    const wrapper = holder.ownerDocument.createElement('div')
    wrapper.append(copy)
    return { nodes: live, html: wrapper.innerHTML }
  })
}

/**
 * The regions of the editor: one for each segment, or a single one for the whole body if the editor does not show
 * exactly that draft.
 */
export const resolvePreviewRegions = (
  editor: HTMLElement,
  base: EditorSnapshot,
  applied: AppliedDraft,
  anchor: Element,
): readonly AiWritePreviewRegion[] => {
  const nodes = [...editor.childNodes].filter(node => node !== anchor)
  const groups = snapshotNodeGroups(nodes)
  const regions = groups && mapSegments(groups, base, applied)
  if (regions) return regions
  const { bodyHtml: beforeHtml } = base
  return [{ nodes, nextSibling: null, html: applied.bodyHtml, beforeHtml, changed: true }]
}

const mapSegments = (
  groups: readonly NodeGroup[],
  base: EditorSnapshot,
  applied: AppliedDraft,
): readonly AiWritePreviewRegion[] | null => {
  if (joinHtml(groups) !== base.bodyHtml) return null
  const htmlById = new Map(applied.segments.map(({ id, html }) => [id, html]))
  let position = 0
  const regions: AiWritePreviewRegion[] = []
  for (const { id: segmentId, html: beforeHtml } of base.segments) {
    const start = position
    let gathered = ''
    while (gathered.length < beforeHtml.length && position < groups.length)
      gathered += groups[position++]?.html ?? ''
    if (gathered !== beforeHtml) return null
    const html = htmlById.get(segmentId) ?? ''
    htmlById.delete(segmentId)
    const nodes = groups.slice(start, position).flatMap(group => group.nodes)
    const nextSibling = groups[position]?.nodes[0] ?? null
    regions.push({ segmentId, nodes, nextSibling, html, beforeHtml, changed: html !== beforeHtml })
  }
  // What is left over are segments that only the proposal has.
  return position === groups.length && htmlById.size === 0 ? regions : null
}

const joinHtml = (groups: readonly NodeGroup[]): string => groups.map(({ html }) => html).join('')
