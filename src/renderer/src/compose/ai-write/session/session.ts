// The assistant's session in one editor: it places the panel, shows what is proposed, and knows the body without
// either.

import { computed, proxyRefs, type Ref, shallowRef } from 'vue'
import { scrollSmoothlyTo } from '#renderer/composables/smooth-scroll.ts'
import { useKeymapContext } from '#renderer/core/keymap/contexts.ts'
import { getLogger } from '#renderer/core/logger.ts'
import {
  deserializeEditorRange,
  type SerializedEditorRange,
  serializeEditorRange,
} from '../../editor/editor-ranges.ts'
import { elementAt } from '../../editor/element-at.ts'
import { captureRangeIn } from '../../editor/links/links.ts'
import {
  AI_WRITE_ANCHOR_SELECTOR,
  AI_WRITE_GENERATED_SELECTOR,
  AI_WRITE_PLACEHOLDER_SELECTOR,
  AI_WRITE_PREVIEW_SELECTOR,
  isInsideAiWriteAnchor,
} from '../marks.ts'
import {
  acceptPreview,
  discardPreview,
  findPreviewElement,
  removeAnchor,
  serializeCleanBody,
} from './clean-body.ts'
import { flattenBlocksForInline } from './inline-flow.ts'
import { SPLIT_AFTER, SPLIT_BEFORE } from './join-halves.ts'
import { insertAnchorAtRange, insertAnchorAtTop } from './place-anchor.ts'
import { findReplaceableRange, setTextAside } from './replaced-text.ts'
import { scrubAnswer } from './scrub-answer.ts'
import { clearSelectionHighlight, showSelectionHighlight } from './selection-highlight.ts'
import type {
  AiWriteInitialMode,
  AiWriteSession,
  AiWriteSessionState,
  AiWriteSplit,
  AiWriteStreamHandle,
  AiWriteTrigger,
} from './session-state.ts'

export { aiWriteBodyTextKey } from './clean-body.ts'

/**
 * Set inline on the answer's container while it is a proposal. `releaseAnswerAtCaret` takes the
 * style off again when the answer becomes ordinary text.
 */
const HIGHLIGHT_STYLE = 'background-color:var(--color-ai-accent-soft);'
const STRIKETHROUGH_STYLE =
  'color:var(--color-text-tertiary);text-decoration:line-through;text-decoration-color:var(--color-error);'

type AiWriteOperations = Pick<
  AiWriteSession,
  | 'acceptPreview'
  | 'adopt'
  | 'beginStreaming'
  | 'commit'
  | 'discardPreview'
  | 'handleHostInput'
  | 'open'
  | 'prepareRegeneration'
  | 'serializeBody'
  | 'settleStreaming'
>

/** `onBail` is called when a session ends because the body or the composer has changed around it. */
export const useAiWriteSession = (
  editorRef: Readonly<Ref<HTMLElement | null>>,
  onBail?: () => void,
): AiWriteSession => {
  const log = getLogger('AiWriteSession')
  // Each step puts a whole new object here, because a shallow ref does not notice changes inside
  // its value. `open` leads to `idle`, `beginStreaming` to `streaming`, `settleStreaming` to
  // `settled`, and `commit` from any of these back to `closed`. A regeneration goes from `settled`
  // to `streaming` again.
  const state = shallowRef<AiWriteSessionState>({ kind: 'closed' })
  const initialMode = shallowRef<AiWriteInitialMode>('ai_write')
  const openTrigger = shallowRef<AiWriteTrigger | null>(null)

  /** The place of the selection whose text an answer replaces. */
  let replacedSelection: SerializedEditorRange | null = null

  /** Anchors that the user has deleted with the text around them. Undo can restore them. */
  const deletedAnchors: DeletedAnchor[] = []

  const open = computed(() => (state.value.kind === 'closed' ? null : state.value))
  // Null in `closed` and `idle`, whose states have no `preview` field.
  const preview = computed(() => ('preview' in state.value ? state.value.preview : null))
  const isOpen = computed(() => open.value !== null)
  useKeymapContext('aiWrite.open', isOpen)

  /** Restores the replaced text, and the selection over it. */
  const discard = (editor: HTMLElement): void => {
    // This has to come first. `beginStreaming` serialized the selection before it set the text
    // aside, so the stored place fits the body only once that text is back.
    discardPreview(editor)
    const { savedRange = null } = open.value ?? {}
    const restored = replacedSelection && deserializeEditorRange(replacedSelection, editor)
    replacedSelection = null
    if (!savedRange || !restored) return
    // The range object is changed in place, not replaced: the state holds the same object, and
    // `commit` clears the highlight through it.
    savedRange.setStart(restored.startContainer, restored.startOffset)
    savedRange.setEnd(restored.endContainer, restored.endOffset)
    showSelectionHighlight(savedRange)
  }

  /** Removes anchors that an undo has restored. Their session has ended, so nothing else would remove them. */
  const dropRevivedAnchors = (): void => {
    const editor = editorRef.value
    // Entries stay in the list after the clean-up, so a later undo that brings the same element
    // back is handled as well.
    const revived = deletedAnchors.filter(({ anchor }) => editor?.contains(anchor))
    if (!editor || revived.length === 0) return
    for (const { split, answer } of revived) {
      // The answer is removed through the stored element, since `releaseAnswerAtCaret` has taken
      // its id and a lookup by id would miss it.
      split?.beforeEl.setAttribute(SPLIT_BEFORE, 'true')
      answer?.remove()
    }
    discardPreview(editor)
    removeAnchor(editor)
  }

  const bail = (): void => {
    // An error in the callback is only logged, so that `commit` still cleans the body and closes
    // the session.
    try {
      onBail?.()
    } catch (error) {
      log.warn('onBail callback threw', error)
    }
  }

  /** The editor for a new session, or null if none can begin. */
  const claimEditor = (operation: 'open' | 'adopt'): HTMLElement | null => {
    const { kind } = state.value
    if (kind !== 'closed') log.warn(`${operation}() called while session ${kind}; ignoring`)
    else if (!editorRef.value) log.warn(`${operation}() called with no editor ref`)
    return kind === 'closed' ? editorRef.value : null
  }

  // The state is still `closed` wherever this is called, so a refused `adopt` leaves no session
  // behind and a later `open` can succeed.
  const refuseToAdopt = (reason: string): false => {
    log.warn(`adopt() failed reason:${reason}`)
    return false
  }

  const createHandle = (container: HTMLElement, isInline: boolean): AiWriteStreamHandle => ({
    container,
    appendChunk(html) {
      const editor = editorRef.value
      // Chunks that arrive after the container has left the editor, for instance through a discard
      // or a regeneration, are dropped.
      if (!html || !editor?.contains(container)) return
      const answer = scrubAnswer(html, editor)
      // The content is replaced, not extended, so every call must pass the whole answer so far:
      // "Hel" and then "Hello", not "Hel" and then "lo".
      container.innerHTML = isInline ? flattenBlocksForInline(answer) : answer
    },
  })

  const operations: AiWriteOperations = {
    open({ trigger, savedRange, hasSelection }) {
      const editor = claimEditor('open')
      if (!editor) return { placement: 'editor-top' }
      forgetForeignMarks(editor)
      // A saved range can be missing or lie outside this editor. The panel then goes to the top of
      // the body.
      const isInEditor = savedRange && editor.contains(savedRange.commonAncestorContainer)
      const { anchor, split, placement } = isInEditor
        ? insertAnchorAtRange(savedRange, editor, hasSelection, log)
        : insertAnchorAtTop(editor)
      initialMode.value = trigger === 'auto_reply' ? 'reply_suggestions' : 'ai_write'
      openTrigger.value = trigger
      state.value = { kind: 'idle', anchor, split, savedRange, hasSelection }
      if (hasSelection) showSelectionHighlight(savedRange)
      // The scroll waits until the calling code has run to its end. The anchor may be gone by
      // then, hence the check.
      void Promise.resolve().then(() => {
        if (anchor.isConnected) scrollSmoothlyTo(anchor, 'center')
      })
      return { placement }
    },

    adopt({ kind, hasSelection, initialMode: mode, selection, preview: parked }) {
      const editor = claimEditor('adopt')
      if (!editor) return false
      const anchors = editor.querySelectorAll<HTMLElement>(AI_WRITE_ANCHOR_SELECTOR)
      const [anchor] = anchors
      // Exactly one anchor must be in the body. With none there is no place for the panel, and
      // with two it is unclear which one belongs to the session.
      if (!anchor || anchors.length > 1) return refuseToAdopt(`anchor_count count:${anchors.length}`)
      const split = adoptSplit(editor)
      const savedRange = selection && deserializeEditorRange(selection, editor)
      const fields = { anchor, split, savedRange, hasSelection }
      if (kind === 'idle') {
        // An idle session still needs its range to replace the selected text. With a preview that
        // text has already been dealt with, so there a range that cannot be found is accepted as
        // null.
        if (hasSelection && !savedRange) return refuseToAdopt('selection_unresolvable')
        state.value = { kind, ...fields }
        if (hasSelection) showSelectionHighlight(savedRange)
      } else {
        // The answer's container must be in the body, and so must that of the replaced text if the
        // parked preview names one.
        const isWhole =
          parked &&
          findPreviewElement(editor, parked.generatedContainerId) &&
          (!parked.originalContainerId || findPreviewElement(editor, parked.originalContainerId))
        if (!isWhole) return refuseToAdopt('preview_missing')
        // The preview and its metadata are copied, so that the session does not share these
        // objects with the caller.
        state.value = {
          kind,
          ...fields,
          preview: { ...parked, metadata: parked.metadata && { ...parked.metadata } },
        }
      }
      initialMode.value = mode
      openTrigger.value = null
      return true
    },

    beginStreaming(place) {
      const editor = editorRef.value
      if (!open.value) log.warn('beginStreaming() called in state closed; ignoring')
      if (!open.value || !editor) return null
      const { anchor, split, savedRange, hasSelection } = open.value
      clearSelectionHighlight(savedRange)

      // A placeholder means that `prepareRegeneration` has just taken out the former answer. The
      // new one goes into the same spot, and no text is set aside a second time.
      const placeholder = editor.querySelector<HTMLElement>(AI_WRITE_PLACEHOLDER_SELECTOR)
      const selected =
        placeholder || !place.isReplacementMode
          ? null
          : findReplaceableRange(place.selectedRangeForStrikethrough, editor)
      // A paragraph cannot hold blocks.
      const isInline = placeholder
        ? placeholder.dataset.aiWriteInline === 'true'
        : place.isInline || isInParagraph(selected?.commonAncestorContainer ?? anchor)
      const createContainer = (prefix: string, style: string): HTMLElement => {
        const container = document.createElement(isInline ? 'span' : 'div')
        // The prefix keeps the two ids apart when both containers are made in the same
        // millisecond: at 1000 they are `ai-generated-1000` and `ai-original-1000`.
        container.id = `${prefix}${Date.now()}`
        container.style.cssText = style
        return container
      }
      const container = createContainer('ai-generated-', HIGHLIGHT_STYLE)
      // The answer has the direction that it will have in the message, whatever that of the UI is.
      container.dir = 'auto'
      let { isReplacementMode } = place
      let originalContainerId: string | null = null
      if (placeholder) {
        placeholder.replaceWith(container)
        // `preview` still describes the former run here, because the state is replaced only at the
        // end. Its original container stays in the body, so its id has to be carried over, or a
        // later accept or discard could not find the replaced text.
        if (preview.value) ({ isReplacementMode, originalContainerId } = preview.value)
      } else if (selected) {
        // Must happen before `setTextAside` moves the nodes, as `discard` looks the place up in
        // the restored body.
        replacedSelection = savedRange && serializeEditorRange(savedRange, editor)
        const replaced = createContainer('ai-original-', STRIKETHROUGH_STYLE)
        setTextAside(selected, replaced, container)
        originalContainerId = replaced.id
      } else {
        // Without a range that can be replaced, the answer is inserted next to the panel and the
        // preview is recorded as an insertion.
        if (isReplacementMode) log.warn('replacement-mode setup failed')
        isReplacementMode = false
        // In a divided paragraph an inline answer continues the first half. If that half is gone,
        // or there was no division, it goes right before the anchor.
        if (isInline && split?.beforeEl.isConnected) split.beforeEl.append(container)
        else anchor.before(container)
      }
      state.value = {
        kind: 'streaming',
        anchor,
        split,
        savedRange,
        hasSelection,
        preview: {
          generatedContainerId: container.id,
          originalContainerId,
          isReplacementMode,
          isInline,
          metadata: null,
        },
      }
      return createHandle(container, isInline)
    },

    prepareRegeneration() {
      const answer =
        editorRef.value && findPreviewElement(editorRef.value, preview.value?.generatedContainerId)
      if (!answer) return null
      const placeholder = document.createElement('span')
      placeholder.id = 'ai-regeneration-placeholder'
      placeholder.style.display = 'none'
      // Records the former layout for `beginStreaming`, which can no longer see the answer: a
      // `span` was inline, a `div` was not.
      if (answer.matches('span')) placeholder.dataset.aiWriteInline = 'true'
      // The state is left alone, so `preview` keeps the id of the original container until
      // `beginStreaming` reads it. The detached answer goes to the caller.
      answer.replaceWith(placeholder)
      return answer
    },

    settleStreaming(metadata) {
      const { value } = state
      // A call in any other state does nothing, so an answer that ends after `commit` cannot
      // reopen the session.
      if (value.kind === 'streaming')
        state.value = { ...value, kind: 'settled', preview: { ...value.preview, metadata } }
    },

    acceptPreview: () => editorRef.value && acceptPreview(editorRef.value, preview.value),
    discardPreview() {
      if (editorRef.value) discard(editorRef.value)
    },

    commit(intent) {
      // A second `commit` is harmless: it changes nothing and does not call `onBail` again.
      if (!open.value) return { metadata: null }
      const { savedRange } = open.value
      // Read before the state closes, since `preview` is null from then on.
      const metadata = preview.value?.metadata ?? null
      // The callback runs while the session is still open and the body still holds the preview.
      if (intent === 'bail') bail()
      const editor = editorRef.value
      if (editor) {
        // `accept` keeps the answer, `close` neither accepts nor discards it, and the other
        // intents bring the replaced text back. The anchor goes in every case.
        if (intent === 'accept') acceptPreview(editor, preview.value)
        else if (intent !== 'close') discard(editor)
        removeAnchor(editor)
      }
      // Has to follow `discard`, which shows the highlight again over the restored selection.
      clearSelectionHighlight(savedRange)
      state.value = { kind: 'closed' }
      openTrigger.value = null
      replacedSelection = null
      return { metadata }
    },

    handleHostInput({ target }) {
      if (!open.value) {
        dropRevivedAnchors()
        return true
      }
      // False tells the caller that the input came from the panel and not from the body.
      if (target instanceof Node && isInsideAiWriteAnchor(target)) return false
      const { anchor, split, hasSelection } = open.value
      // A user who deletes all text deletes the panel's place too.
      const isDeleted = !anchor.isConnected
      // The answer has to be released before `commit`, whose discard would otherwise take it away
      // together with what the user has just typed into it.
      if (isDeleted) deletedAnchors.push({ anchor, split, answer: releaseAnswerAtCaret(editorRef.value) })
      // Typing in the body ends a session that was opened on a selection. Without a selection the
      // session goes on as long as its anchor is in the body.
      if (hasSelection || isDeleted) operations.commit('bail')
      return true
    },

    serializeBody(selection) {
      const editor = editorRef.value
      if (!editor) return ''
      // The body is cleaned while a session is open, and also when a selection is passed.
      // Otherwise the plain `innerHTML` will do.
      return isOpen.value || selection ? serializeCleanBody(editor, selection) : editor.innerHTML
    },
  }

  return proxyRefs({
    state,
    isOpen,
    isStreaming: computed(() => state.value.kind === 'streaming'),
    hasContent: computed(() => {
      const editor = editorRef.value
      const generated = editor && findPreviewElement(editor, preview.value?.generatedContainerId)
      // Only white space counts as empty. Markup without text, such as `<br>`, counts as content.
      return Boolean(generated?.innerHTML.trim())
    }),
    anchorEl: computed(() => open.value?.anchor ?? null),
    savedRange: computed(() => open.value?.savedRange ?? null),
    hasTextSelection: computed(() => open.value?.hasSelection ?? false),
    initialMode,
    openTrigger,
    ...operations,
  })
}

/**
 * Holds the elements themselves, because `dropRevivedAnchors` recognizes a restored anchor by
 * identity.
 */
type DeletedAnchor = Readonly<{ anchor: Element; split: AiWriteSplit | null; answer: Element | null }>

/**
 * Makes the answer around the caret ordinary text. What the user types over all text can stand in there, and would
 * disappear with it.
 */
const releaseAnswerAtCaret = (editor: HTMLElement | null): Element | null => {
  const caret = editor && captureRangeIn(editor)?.startContainer
  const answer = elementAt(caret)?.closest(AI_WRITE_GENERATED_SELECTOR) ?? null
  // These are the attributes that `beginStreaming` gave the container. Without its id, the
  // preview's lookup no longer finds it.
  for (const name of ['id', 'style', 'dir']) answer?.removeAttribute(name)
  return answer
}

/** Removes these ids from a quoted message, where the next discard would delete their text. */
const forgetForeignMarks = (editor: HTMLElement): void => {
  for (const element of editor.querySelectorAll(AI_WRITE_PREVIEW_SELECTOR)) element.removeAttribute('id')
}

/** Finds the halves of the divided paragraph. A half without the other one loses its mark. */
const adoptSplit = (editor: HTMLElement): AiWriteSplit | null => {
  const beforeEl = editor.querySelector(`[${SPLIT_BEFORE}="true"]`)
  const afterEl = editor.querySelector(`[${SPLIT_AFTER}="true"]`)
  // Only a complete pair is returned, so code that receives a split can rely on both halves.
  if (beforeEl && afterEl) return { beforeEl, afterEl }
  beforeEl?.removeAttribute(SPLIT_BEFORE)
  afterEl?.removeAttribute(SPLIT_AFTER)
  return null
}

/**
 * `closest` also tests the element itself, so a range that covers a whole `p` counts as inside a
 * paragraph.
 */
const isInParagraph = (node: Node): boolean => Boolean(elementAt(node)?.closest('p'))
