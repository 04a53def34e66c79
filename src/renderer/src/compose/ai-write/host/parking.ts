// Parks the open assistant when its composer closes, and restores it when the same message is opened again.

import { nextTick } from 'vue'
import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import type { ComposerContext } from '../../composer-context.ts'
import type { createBodySync } from '../../editor/body-sync.ts'
import { serializeEditorRange } from '../../editor/editor-ranges.ts'
import type { createWireBody } from '../../message/wire-body.ts'
import { serialiseInlineImagesForWire } from '../../pictures/image-wire-form.ts'
import type { createSignatureChange } from '../../signatures/signature-change.ts'
import { AI_WRITE_ANCHOR_SELECTOR } from '../marks.ts'
import { type AiWriteParkedState, type ParkedAiWriteState, promptOnlyPanelState } from '../park-store.ts'
import { findPreviewElement } from '../session/clean-body.ts'
import { aiWriteBodyTextKey } from '../session/session.ts'
import type { createAiWriteOpening } from './open.ts'

export const createAiWriteParking = (
  composer: ComposerContext<
    typeof createSignatureChange | typeof createBodySync | typeof createAiWriteOpening | typeof createWireBody
  >,
) => {
  const { inputs, state, editor, bodyArea, aiSession, aiPanel, log, actions } = composer
  const { track } = useTracking()

  /**
   * Puts the parked body back into the editor. False when the message has changed meanwhile: the editor then stays as
   * it was.
   */
  const showParkedBody = (body: HTMLElement, parked: ParkedAiWriteState): boolean => {
    if (!showsSame(body.innerHTML, parked.cleanBody)) return false
    const present = [...body.childNodes]
    // The addresses of the pictures ended with their composer, so the pictures cite their files again.
    const content = parseCanonicalInert(serialiseInlineImagesForWire(parked.editorHtml))
    actions.holdPictures(content)
    body.replaceChildren(...content.childNodes)
    if (aiSession.adopt({ ...parked.session, selection: parked.selection })) return true
    body.replaceChildren(...present)
    track('ai_write_park_dropped', { reason: 'adopt_failed' })
    return false
  }

  return {
    /** The panel as it is now, or null while it is closed. Nothing is kept of an answer that is still being written. */
    captureAiWriteState(): AiWriteParkedState | null {
      const [body, methods] = [editor.value, aiPanel.value]
      if (!body || !methods || !aiSession.isOpen) return null
      methods.dropRunningTurn()
      const panel = methods.exportState()
      const { generatedContainerId, originalContainerId, isReplacementMode, generatedMetadata } = panel
      const generated = findPreviewElement(body, generatedContainerId)
      const preview = generated && {
        generatedContainerId: generated.id,
        originalContainerId,
        isReplacementMode,
        isInline: generated.matches('span'),
        metadata: generatedMetadata,
      }
      const { savedRange, hasTextSelection, initialMode } = aiSession
      return {
        editorHtml: methods.readWithAnchorInPlace(() => editorHtmlWithEmptyAnchor(body)),
        cleanBody: aiSession.serializeBody(),
        scrollTop: bodyArea.value?.scrollTop ?? 0,
        waitingSignature: actions.waitingSignature(),
        selection: !preview && hasTextSelection && savedRange ? serializeEditorRange(savedRange, body) : null,
        session: {
          kind: preview ? 'settled' : 'idle',
          hasSelection: hasTextSelection,
          initialMode,
          preview,
        },
        panel,
      }
    },

    /**
     * Opens the parked panel again. Call it once, before the pictures of the body are bound. The panel itself follows
     * with the next render.
     */
    async restoreAiWriteState(): Promise<void> {
      const { aiWriteRestore: parked } = inputs
      const body = editor.value
      if (!parked || !body || aiSession.isOpen) return
      actions.skipAutoReplyOpen()
      const isWhole = showParkedBody(body, parked)
      if (!isWhole) {
        // A panel that has opened by itself above an answer leaves the keyboard in the text.
        const trigger = parked.session.initialMode === 'reply_suggestions' ? 'auto_reply' : 'toolbar'
        aiSession.open({ trigger, savedRange: null, hasSelection: false })
      }
      actions.syncBody()
      state.bodyIsEmpty = !composer.bodyHasContent()

      const result = isWhole ? 'full' : 'panel_only'
      const age_ms = Math.max(0, Date.now() - parked.capturedAt)
      const had_generated = parked.panel.hasGeneratedContent || parked.session.preview !== null
      log.info(`AI Write session restored result:${result} age_ms:${age_ms} had_generated:${had_generated}`)
      track('ai_write_restored', { result, age_ms, had_generated })

      await nextTick()
      aiPanel.value?.importState(isWhole ? parked.panel : promptOnlyPanelState(parked.panel))
      if (parked.waitingSignature !== null) actions.applyWaitingSignature(parked.waitingSignature)
      if (!isWhole) return
      // The panel has its height only after this render.
      await nextTick()
      if (bodyArea.value) bodyArea.value.scrollTop = parked.scrollTop
    },
  }
}

/** The editor's HTML without the panel, which belongs to Vue and comes back by itself. */
const editorHtmlWithEmptyAnchor = (editor: HTMLElement): string => {
  // In a document of its own the copies of the pictures load nothing.
  const copy = document.implementation.createHTMLDocument('').importNode(editor, true)
  for (const anchor of copy.querySelectorAll(AI_WRITE_ANCHOR_SELECTOR)) anchor.replaceChildren()
  return copy.innerHTML
}

/**
 * Whether both bodies show the same. Their pictures are counted too: one that was still uploading may have come into
 * the draft since.
 */
const showsSame = (one: string, other: string): boolean =>
  aiWriteBodyTextKey(one) === aiWriteBodyTextKey(other) && countPictures(one) === countPictures(other)

const countPictures = (html: string): number =>
  parseCanonicalInert(serialiseInlineImagesForWire(html)).querySelectorAll('img').length
