// Opens and closes the assistant in a message, and puts the caret where it belongs afterwards.

import { useEventListener } from '@vueuse/core'
import { computed, nextTick, onScopeDispose, shallowRef } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { setAiWriteSpaceTrigger } from '#renderer/core/preferences/preference-setters.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { dismissToast, showToast } from '#renderer/core/toasts.ts'
import type { ComposerMode } from '#shared/types/compose.ts'
import { findQuoteBoundary } from '../../body/quote-boundary.ts'
import type { ComposerContext } from '../../composer-context.ts'
import type { createBodyInput } from '../../editor/body-input.ts'
import type { createCaretPlacement } from '../../editor/caret-placement.ts'
import { captureRangeIn, restoreSelection } from '../../editor/links/links.ts'
import { listSignatureBlocks } from '../../signatures/signature-placement.ts'
import { isInsideAiWriteAnchor } from '../marks.ts'
import { hasVisibleContent } from '../session/join-halves.ts'
import type { AiWriteCommitIntent, AiWriteTrigger } from '../session/session-state.ts'
import { resolveAiWriteMode } from './context.ts'

const OPTOUT_TOAST_MS = 10_000

export const createAiWriteOpening = (
  composer: ComposerContext<typeof createBodyInput | typeof createCaretPlacement>,
) => {
  const { inputs, state, editor, aiSession, aiPanel, actions } = composer
  const { track } = useTracking()

  /** The assistant opens by itself only once in the life of a composer. */
  let hasOpenedByItself = false
  /**
   * Without an accepted text the message is as it was, and must not become a draft only because the panel was there.
   */
  let hasAccepted = false
  /** Counts the panels that the space bar has opened and nobody has used. */
  const unusedSpacePanels = shallowRef(0)
  let optoutToast: string | null = null

  const open = (trigger: AiWriteTrigger, savedRange: Range | null) => {
    hasAccepted = false
    return aiSession.open({ trigger, savedRange, hasSelection: savedRange?.collapsed === false })
  }

  /** Gives the text the focus, and a caret if it had none. */
  const focusText = (options?: FocusOptions): void => {
    const body = editor.value
    if (!body) return
    const hadCaret = captureRangeIn(body) !== null
    body.focus(options)
    if (!hadCaret) actions.parkCaretBeforeSignature()
  }

  /** Puts the caret below the panel, so that a user who simply writes the answer need not think about it. */
  const putCaretBelowPanel = (): void => {
    const line = aiSession.anchorEl?.nextElementSibling
    if (line && document.activeElement === editor.value) getSelection()?.collapse(line, 0)
  }

  // After a return from the panel by keyboard the browser sets no caret, and what the user types would be lost.
  useEventListener(editor, 'focus', () => {
    const caret = editor.value && captureRangeIn(editor.value)
    if (!caret || isInsideAiWriteAnchor(caret.startContainer)) putCaretBelowPanel()
  })

  /** Closes the panel. Only an accepted text makes the message a changed one. */
  const closeAiWrite = (intent: AiWriteCommitIntent): void => {
    if (!aiSession.isOpen) return
    aiSession.commit(intent)
    if (hasAccepted) actions.onBodyInput()
  }

  const dismissSpaceOptoutToast = (): void => {
    if (optoutToast) dismissToast(optoutToast)
    optoutToast = null
  }
  onScopeDispose(dismissSpaceOptoutToast)

  const trackSpaceTrigger = (enabled: boolean, source: string): void =>
    track('settings_ai_write_space_trigger_changed', { enabled: String(enabled), source })

  const undoSpaceOptout = async (): Promise<void> => {
    optoutToast = null
    if (!(await setAiWriteSpaceTrigger(true, { retireOptout: false }))) return
    unusedSpacePanels.value = 0
    trackSpaceTrigger(true, 'toast_undo')
  }

  return {
    openAiWrite(trigger: 'toolbar' | 'shortcut' | 'space' = 'toolbar'): void {
      const body = editor.value
      if (!body || state.isSending) return
      if (aiSession.isOpen) {
        // Above an answer the panel opens by itself, and leaves the keyboard in the text.
        aiPanel.value?.showPrompt()
        return
      }
      if (trigger === 'toolbar') focusText({ preventScroll: true })
      const range = captureRangeIn(body)
      if (range) {
        excludeNextLine(range)
        excludeSignatureAndQuote(range, body, inputs.mode)
      }
      state.aiDraftBaseline = null
      const selectionLength = range?.toString().length ?? 0
      const { placement } = open(trigger, range)
      const mode = resolveAiWriteMode(inputs.mode)
      track('ai_write_opened', { trigger, mode, has_selection: aiSession.hasTextSelection })
      if (aiSession.hasTextSelection && placement === 'bottom-fallback')
        track('ai_write_open_failed', {
          trigger,
          reason: 'anchor_insert_fallback',
          selection_len: selectionLength,
        })
    },

    /** Opens the assistant by itself above an answer, or with a prompt that the user has typed elsewhere. */
    async fireAutoReplyOpenOnce(kind: ComposerMode): Promise<void> {
      if (hasOpenedByItself) return
      const mode = resolveAiWriteMode(kind)
      const prompt = mode === 'compose' ? '' : (inputs.replyAiPrompt?.trim() ?? '')
      if (!prompt && kind !== 'reply' && kind !== 'replyAll') return
      hasOpenedByItself = true
      if (!prompt && !appPreferences.aiWriteAutoOpenOnReply) return
      open(prompt ? 'toolbar' : 'auto_reply', null)
      if (!prompt) putCaretBelowPanel()
      track('ai_write_opened', {
        trigger: prompt ? 'reply_prompt' : 'auto_reply',
        mode,
        has_selection: false,
      })
      if (!prompt) return
      await nextTick()
      aiPanel.value?.prefillPrompt(prompt)
    },
    /** For a composer that has got its parked panel back: no other one opens by itself. */
    skipAutoReplyOpen(): void {
      hasOpenedByItself = true
    },

    closeAiWrite,

    recordAcceptance(): void {
      hasAccepted = true
    },

    async handleCursorAiWriteClose(): Promise<void> {
      // After an accepted text, that decides where the caret is.
      const range = hasAccepted ? null : aiSession.savedRange
      closeAiWrite('close')
      await nextTick()
      const body = editor.value
      if (!range || !body?.contains(range.commonAncestorContainer)) return focusText()
      const caret = range.cloneRange()
      caret.collapse(false)
      restoreSelection(body, caret)
    },

    handleAiWriteDismissed({ hadPrompt }: Readonly<{ hadPrompt: boolean }>): void {
      if (!hadPrompt && aiSession.openTrigger === 'space') unusedSpacePanels.value++
    },
    handleAiWriteGenerationStart(): void {
      if (aiSession.openTrigger === 'space') unusedSpacePanels.value = 0
    },

    /** Offers to switch the space bar off once the user has closed such a panel unused. */
    showSpaceOptout: computed(
      () =>
        appPreferences.aiWriteSpaceTrigger &&
        !appPreferences.aiWriteSpaceOptoutRetired &&
        aiSession.openTrigger === 'space' &&
        unusedSpacePanels.value > 0,
    ),
    async handleSpaceOptout(): Promise<void> {
      if (!(await setAiWriteSpaceTrigger(false))) return
      trackSpaceTrigger(false, 'panel')
      dismissSpaceOptoutToast()
      if (state.composerUnmounted) return
      const { t } = i18n.global
      optoutToast = showToast({
        tone: 'success',
        text: t('aiWrite.spaceOptout.toast'),
        subtext: t('aiWrite.spaceOptout.toastWhere'),
        duration: OPTOUT_TOAST_MS,
        hideClose: true,
        action: { label: t('aiWrite.spaceOptout.undo'), onClick: undoSpaceOptout },
        secondaryAction: {
          label: t('aiWrite.spaceOptout.gotIt'),
          onClick: () => {
            optoutToast = null
          },
        },
        logKey: 'aiWrite.spaceOptout.toast',
      })
    },
  }
}

/** Takes the start of the next line out of the selection, which a triple click adds. */
const excludeNextLine = (range: Range): void => {
  while (!range.collapsed && range.endOffset === 0 && !range.endContainer.contains(range.startContainer))
    range.setEndBefore(range.endContainer)
}

/**
 * Takes signature and quote out of the selection. A user who selects the whole message means what they have written,
 * and the rest would go with it when the answer is accepted.
 */
const excludeSignatureAndQuote = (range: Range, body: HTMLElement, mode: ComposerMode): void => {
  const quote = findQuoteBoundary(body)
  // In a new message another program's quote is what the user has put there.
  const isKept = quote && !(mode === 'new' && quote.kind === 'foreign_container')
  for (const kept of [...(isKept ? [quote.element] : []), ...listSignatureBlocks(body)]) {
    const place = new Range()
    place.setStartBefore(kept)
    const isBetween =
      range.compareBoundaryPoints(Range.START_TO_START, place) < 0 &&
      range.compareBoundaryPoints(Range.START_TO_END, place) > 0
    if (!isBetween) continue
    range.setEndBefore(kept)
    excludeEmptyLines(range)
  }
}

const excludeEmptyLines = (range: Range): void => {
  while (!range.collapsed && range.endOffset > 0) {
    const { endContainer, endOffset } = range
    const last = new Range()
    last.setStart(endContainer, endOffset - 1)
    last.setEnd(endContainer, endOffset)
    if (hasVisibleContent(last.cloneContents())) return
    range.setEnd(endContainer, endOffset - 1)
  }
}
