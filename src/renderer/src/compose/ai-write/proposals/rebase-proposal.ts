import type { EditorSnapshot } from '#shared/types/ai-write.ts'
import { renewImages, stripImageMarks } from '../../pictures/renew-images.ts'
import type { AppliedDraft } from '../panel-state.ts'

/**
 * Adapts a waiting proposal to the draft as it is now. Null when the user has changed the same part as the proposal.
 */
export const rebaseProposal = (
  applied: AppliedDraft,
  before: EditorSnapshot,
  now: EditorSnapshot,
  editor: Element,
): AppliedDraft | null => {
  if (now.bodyHtml === before.bodyHtml) return applied
  const proposed = new Map(applied.segments.map(({ id, html }) => [id, html]))
  const current = new Map(now.segments.map(({ id, html }) => [id, html]))
  if (now.segments.length !== before.segments.length) return null
  for (const { id, html } of before.segments) {
    const latest = current.get(id)
    if (latest === undefined) return null
    if (proposed.get(id) === html) proposed.set(id, latest)
    // A reopened message shows its pictures from other addresses.
    else if (stripImageMarks(latest) !== stripImageMarks(renewImages(html, editor))) return null
  }
  const segments = applied.segments.map(segment => ({ ...segment, html: proposed.get(segment.id) ?? '' }))
  return { ...applied, segments, bodyHtml: segments.map(({ html }) => html).join('') }
}
