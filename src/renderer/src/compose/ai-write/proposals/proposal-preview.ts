// Shows a proposal in the message: each part that would change is hidden, and a copy with its changes marked stands in
// its place.

import { parseCanonicalTemplate } from '#renderer/core/html/canonical-parse.ts'
import type { DraftMutation, DraftOperation, EditorSnapshot } from '#shared/types/ai-write.ts'
import { removeForGood } from '../../editor/removed-nodes.ts'
import { renewImages } from '../../pictures/renew-images.ts'
import { createFrameWriter } from '../panel/frame-writer.ts'
import type { PanelContext } from '../panel/panel-context.ts'
import type {
  AiWritePanelFields,
  AiWritePreviewPair,
  AiWriteV2Preview,
  AppliedDraft,
} from '../panel-state.ts'
import { findPreviewElement } from '../session/clean-body.ts'
import { type AiWritePreviewRegion, resolvePreviewRegions } from '../session/preview-regions.ts'
import { scrubAnswer } from '../session/scrub-answer.ts'
import { applyMutation } from './apply-mutation.ts'
import { BODY_TARGET_ID, DESKTOP_CAPABILITIES } from './contract.ts'
import { buildAiWriteDiff } from './diff.ts'
import { buildEditorSnapshot } from './editor-snapshot.ts'
import { readWholeBody } from './read-draft.ts'
import { rebaseProposal } from './rebase-proposal.ts'
import { createTextWatch } from './text-watch.ts'

export type ProposalPreview = ReturnType<typeof createProposalPreview>

type Operations = readonly DraftOperation[]
type Boundaries = Pick<Range, 'startContainer' | 'startOffset' | 'endContainer' | 'endOffset'>
type AnchorHome = NonNullable<AiWritePanelFields['v2AnchorHome']>
type KnownSelection = Readonly<{ range: Range; home: Boundaries }>

export const createProposalPreview = (panel: PanelContext) => {
  const { inputs, fields, log } = panel
  const { session, editorElement: editor } = inputs

  /** Kept to restore the selection, because a range does not follow the nodes that are moved. */
  let selection: KnownSelection | null = null
  /** The proposal that waited when the user asked for more. */
  let earlier: AiWriteV2Preview | null = null

  const apply = (mutation: DraftMutation, snapshot: EditorSnapshot) =>
    applyMutation(mutation, snapshot, DESKTOP_CAPABILITIES.operations, document, html =>
      scrubAnswer(html, editor),
    )

  /** Moves the panel without taking it out: the user may be typing in it. */
  const moveAnchor = (parent: Element, next: Node | null): void => {
    const { anchorEl } = session
    if (!anchorEl || !editor.contains(anchorEl) || !editor.contains(parent)) return
    parent.moveBefore(anchorEl, next?.parentNode === parent ? next : null)
  }
  const showAnchor = (): void => session.anchorEl?.scrollIntoView({ block: 'nearest' })

  /** Moves the panel above the changes. They may hide the element in which it stood. */
  const moveAnchorAboveChanges = (): void => {
    const { anchorEl } = session
    if (!anchorEl?.parentElement) return
    fields.v2AnchorHome = { parent: anchorEl.parentElement, nextSibling: anchorEl.nextSibling }
    moveAnchor(editor, editor.firstChild)
    showAnchor()
  }

  /** Moves the panel back. The node behind that place can be hidden in a container now, or have left one. */
  const moveAnchorTo = ({ parent, nextSibling }: AnchorHome): void => {
    const isThere = nextSibling !== null && editor.contains(nextSibling)
    moveAnchor((isThere && nextSibling.parentElement) || parent, nextSibling)
  }

  const restoreAnchorHome = (): void => {
    const home = fields.v2AnchorHome
    fields.v2AnchorHome = null
    if (!home) return
    moveAnchorTo(home)
    showAnchor()
  }

  const restoreSelection = (): void => {
    const known = selection
    selection = null
    if (!known || known.range !== session.savedRange) return
    const { range, home } = known
    const { startContainer, startOffset, endContainer, endOffset } = home
    // The user's undo reaches the hidden text too, so the old place may be gone.
    if (!hasPlace(editor, startContainer, startOffset) || !hasPlace(editor, endContainer, endOffset)) {
      log.warn('streaming selection no longer resolves')
      return
    }
    range.setStart(startContainer, startOffset)
    range.setEnd(endContainer, endOffset)
  }

  const forgetPairs = (): void => {
    Object.assign(fields, {
      v2PreviewContainers: [],
      generatedContentContainerId: null,
      originalContentContainerId: null,
      isReplacementMode: false,
      v2DiffSimplified: false,
    } satisfies Partial<typeof fields>)
  }

  const revert = (): void => {
    if (fields.v2PreviewContainers.length > 0) {
      session.discardPreview()
      forgetPairs()
    }
    restoreAnchorHome()
    restoreSelection()
  }

  const showRegions = (
    applied: AppliedDraft,
    base: EditorSnapshot,
    renderRegion: (region: AiWritePreviewRegion) => DocumentFragment,
  ): void => {
    const { anchorEl, savedRange } = session
    if (!applied.changed.body || !anchorEl?.parentElement) return
    if (savedRange) {
      const { startContainer, startOffset, endContainer, endOffset } = savedRange
      selection = { range: savedRange, home: { startContainer, startOffset, endContainer, endOffset } }
    }
    moveAnchorAboveChanges()
    const stamp = Date.now()
    const pairs = resolvePreviewRegions(editor, base, applied, anchorEl).flatMap((region, index) => {
      if (!region.changed) return []
      const { segmentId, nodes, nextSibling } = region
      const pair: AiWritePreviewPair = {
        originalId: index === 0 ? `ai-original-${stamp}` : `ai-original-tail-${stamp}-${index}`,
        generatedId: `ai-generated-${stamp}-${index}`,
        ...(segmentId !== undefined && { segmentId }),
      }
      const original = Object.assign(document.createElement('div'), { id: pair.originalId, hidden: true })
      // Not editable, because what is typed into a proposal would be lost.
      const generated = Object.assign(document.createElement('div'), {
        id: pair.generatedId,
        contentEditable: 'false',
        dir: 'auto',
      })
      generated.append(renderRegion(region))
      editor.insertBefore(original, nodes[0] ?? nextSibling)
      original.append(...nodes)
      original.after(generated)
      return [pair]
    })
    const [first] = pairs
    Object.assign(fields, {
      v2PreviewContainers: pairs,
      generatedContentContainerId: first?.generatedId ?? null,
      originalContentContainerId: first?.originalId ?? null,
      isReplacementMode: first !== undefined,
    } satisfies Partial<typeof fields>)
  }

  /** Writes more of a proposal into the regions that show its beginning. False when it changes other regions by now. */
  const growRegions = (applied: AppliedDraft, base: EditorSnapshot): boolean => {
    const pairs = fields.v2PreviewContainers
    const shown = pairs.flatMap(({ generatedId }) => findPreviewElement(editor, generatedId) ?? [])
    if (shown.length === 0 || shown.length !== pairs.length) return false
    const isWholeBody = pairs[0]?.segmentId === undefined
    const changedIds = new Set(isWholeBody ? [] : changedSegmentIds(applied, base))
    if (!isWholeBody && changedIds.symmetricDifference(new Set(pairs.map(pair => pair.segmentId))).size > 0)
      return false
    for (const [index, pair] of pairs.entries())
      shown[index]?.replaceChildren(parseCanonicalTemplate(regionHtml(applied, pair), document).content)
    return true
  }

  const show = (applied: AppliedDraft, base: EditorSnapshot, operations: Operations): void => {
    fields.v2DiffSimplified = false
    showRegions(applied, base, ({ segmentId, beforeHtml, html }) =>
      buildAiWriteDiff(
        beforeHtml,
        // The pictures may have got other addresses or marks since the proposal was made.
        renewImages(html, editor),
        document,
        () => {
          fields.v2DiffSimplified = true
        },
        showsParagraphs(operations, base, segmentId) ? 'paragraph' : 'word',
      ),
    )
  }

  const forgetProposal = ({ interactionId }: AiWriteV2Preview): void => {
    panel.setV2InteractionStatus(interactionId, 'discarded')
    fields.v2Preview = null
    fields.hasGeneratedContent = panel.findGenerated() !== null
  }

  return {
    apply,
    show,
    revert,
    restoreAnchorHome,
    moveAnchorAboveChanges,

    /** Reads the editor with the panel back at its own place. Nothing is drawn in between. */
    readWithAnchorInPlace<Answer>(read: () => Answer): Answer {
      const home = fields.v2AnchorHome
      if (!home) return read()
      moveAnchorTo(home)
      try {
        return read()
      } finally {
        moveAnchor(editor, editor.firstChild)
      }
    },

    /** Creates a function that shows what has arrived of the next proposal. It keeps nothing of it. */
    createLivePreview(base: EditorSnapshot): (mutation: DraftMutation | null) => void {
      const watch = createTextWatch(editor)
      let latest: DraftMutation | null = null
      let isOutdated = false

      const showFirst = (applied: AppliedDraft): void => {
        revert()
        // While the user goes on writing, nothing more is shown.
        isOutdated = readWholeBody(session) !== base.bodyHtml
        if (isOutdated) return
        showRegions(applied, base, ({ html }) => parseCanonicalTemplate(html, document).content)
        watch.start()
      }
      const showLatest = (): void => {
        if (!latest || isOutdated) return
        const result = apply(latest, base)
        if (!result.ok) revert()
        else if (watch.hasChanged() || !growRegions(result.state, base)) showFirst(result.state)
        else watch.start()
      }
      const writer = createFrameWriter(() => {
        try {
          showLatest()
        } catch (error) {
          revert()
          log.warn('streaming preview skipped', error)
        }
      })
      return mutation => {
        latest = mutation
        if (mutation) {
          if (!isOutdated) writer.request()
          return
        }
        writer.cancel()
        watch.stop()
        revert()
      }
    },

    /** Makes the proposal the text of the message. What the user has written beside it meanwhile stays. */
    writeIntoBody(applied: AppliedDraft): void {
      const contents = fields.v2PreviewContainers.map(pair => {
        const html = renewImages(regionHtml(applied, pair), editor)
        return { pair, content: parseCanonicalTemplate(html, document).content }
      })
      for (const { pair, content } of contents) {
        findPreviewElement(editor, pair.generatedId)?.replaceWith(content)
        const original = findPreviewElement(editor, pair.originalId)
        if (original) removeForGood(original)
      }
      forgetPairs()
    },

    /** Takes a waiting proposal out of the message for the next turn: the prompt is about the text without it. */
    hideWaitingProposal(): void {
      earlier = fields.v2Preview
      revert()
    },
    /** Shows the earlier proposal again once the turn has ended, unless there is something newer. */
    restoreWaitingProposal(): void {
      const proposal = earlier
      earlier = null
      if (!proposal || proposal !== fields.v2Preview || !session.isOpen) return
      const { applied, before, interactionId } = proposal
      const bodyHtml = readWholeBody(session)
      const isOvertaken = panel.findGenerated() !== null || fields.hasEnvelopeOnlyResult
      const { snapshot: known } = buildEditorSnapshot({ ...before, textBeforeCursor: null })
      const { snapshot } = buildEditorSnapshot({ ...before, bodyHtml, textBeforeCursor: null })
      const current = isOvertaken ? null : rebaseProposal(applied, known, snapshot, editor)
      if (!current) {
        forgetProposal(proposal)
        return
      }
      fields.v2Preview = { ...proposal, applied: current, before: { ...before, bodyHtml } }
      const answer = fields.v2InteractionHistory.findLast(
        entry => entry.role === 'assistant' && entry.metadata.interaction_id === interactionId,
      )
      show(current, snapshot, answer?.role === 'assistant' ? answer.metadata.proposal.operations : [])
    },
  }
}

const hasPlace = (editor: Element, node: Node, offset: number): boolean =>
  editor.contains(node) && offset <= (node instanceof CharacterData ? node.length : node.childNodes.length)

const regionHtml = ({ segments, bodyHtml }: AppliedDraft, { segmentId }: AiWritePreviewPair): string =>
  segmentId === undefined ? bodyHtml : (segments.find(({ id }) => id === segmentId)?.html ?? '')

const changedSegmentIds = (applied: AppliedDraft, base: EditorSnapshot): readonly string[] => {
  const before = new Map(base.segments.map(({ id, html }) => [id, html]))
  const after = new Map(applied.segments.map(({ id, html }) => [id, html]))
  return [...before.keys(), ...after.keys()].filter(id => (before.get(id) ?? '') !== (after.get(id) ?? ''))
}

/** Whether one of the operations that change this part wants its paragraphs shown whole. */
const showsParagraphs = (
  operations: Operations,
  { selections }: EditorSnapshot,
  segmentId: string | undefined,
): boolean =>
  operations.some(operation => {
    if (operation.type !== 'replace_body' && operation.type !== 'replace_selection') return false
    if (operation.preview_mode !== 'paragraph') return false
    const { type, target_id: id } = operation
    if (segmentId === undefined) return true
    return type === 'replace_body'
      ? id === BODY_TARGET_ID || id === segmentId
      : selections[id]?.segmentId === segmentId
  })
