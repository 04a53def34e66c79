// Which nodes of the editor make up each segment of the draft that a proposal was made for.

import type { EditorSnapshot } from '#shared/types/ai-write.ts'
import type { AppliedDraft } from '../panel-state.ts'
import { joinHalves, SPLIT_AFTER, SPLIT_BEFORE } from './join-halves.ts'

/** Nodes that count as one, such as the halves of the paragraph that the panel divides. */
type NodeGroup = Readonly<{ nodes: readonly Node[]; html: string }>

export type AiWritePreviewRegion = Readonly<{
  /** None for a region that covers the whole body. */
  segmentId?: string
  /** May be empty, and never holds the panel. */
  nodes: readonly Node[]
  /** What follows in the editor. Null at its end. */
  nextSibling: Node | null
  /** As the proposal would have it. */
  html: string
  beforeHtml: string
  changed: boolean
}>

/** Null for halves that do not stand side by side. */
export const snapshotNodeGroups = (nodes: readonly Node[]): NodeGroup[] | null => {
  // Nothing loads in a document of its own.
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

/** One region a segment, or a single one for the whole body if the editor does not show exactly that draft. */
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
  // Left over are the segments that only the proposal has.
  return position === groups.length && htmlById.size === 0 ? regions : null
}

const joinHtml = (groups: readonly NodeGroup[]): string => groups.map(({ html }) => html).join('')
