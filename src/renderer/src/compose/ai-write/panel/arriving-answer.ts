// Shows an answer in the message while it arrives. What waited there before comes back if nothing takes its place.

import { escapeHtml } from '#shared/mail/plain-html.ts'
import type { RecipientField } from '../../recipients/chip-moves.ts'
import type { AiWriteMetadata, AiWriteTurnMetadata } from '../panel-state.ts'
import { hasVisibleContent } from '../session/join-halves.ts'
import type { AiWriteStreamHandle } from '../session/session-state.ts'
import { isInsideLine } from './answer-place.ts'
import { readAnswer } from './draft-stream.ts'
import { createFrameWriter } from './frame-writer.ts'
import type { PanelContext } from './panel-context.ts'
import type { AiWriteV1Terminal } from './turn-funnel.ts'

export type ArrivingAnswer = ReturnType<typeof createArrivingAnswer>

/**
 * Pieces go in through `take`, and `finish`, `stop` or `remove` ends the answer. Each write reads
 * the whole collected text again, because a later piece can change what the earlier ones mean.
 */
export const createArrivingAnswer = (
  { inputs, fields, log }: PanelContext,
  abortController: AbortController,
) => {
  const { session, editorElement } = inputs
  // Read once at the start, since `write` overwrites `fields.generatedMetadata`. `remove` puts
  // this value back, and `finish` compares against it.
  const { generatedMetadata: earlierMetadata, currentReqId, envelopeBefore } = fields
  let earlier: Element | null = null
  let stream: AiWriteStreamHandle | null = null
  let text = ''

  // Copies the ids only while `stream` is set. So it has to run after `stream` is assigned in
  // `begin`, and again after it is set to null in `remove`, where it clears them.
  const followPreview = (): void => {
    const preview = 'preview' in session.state ? session.state.preview : null
    fields.generatedContentContainerId = stream && preview ? preview.generatedContainerId : null
    fields.originalContentContainerId = stream && preview ? preview.originalContainerId : null
    fields.isReplacementMode = stream !== null && preview?.isReplacementMode === true
  }

  // Runs from the first write that has text to show. An answer with only a question or an envelope
  // normally never gets here, and the message stays as it was.
  const begin = (): void => {
    earlier = session.prepareRegeneration()
    stream = session.beginStreaming({
      isInline: isInsideLine(session, editorElement),
      isReplacementMode: session.hasTextSelection,
      selectedRangeForStrikethrough: session.savedRange,
    })
    followPreview()
  }

  const remove = (): void => {
    // A frame that still waits would write the dropped text again.
    writer.cancel()
    fields.generatedMetadata = earlierMetadata
    // With an earlier answer, its nodes move back into the container. Otherwise the preview goes
    // altogether.
    if (earlier) stream?.container.replaceChildren(...earlier.childNodes)
    else if (stream) {
      session.discardPreview()
      stream = null
      followPreview()
    }
    session.settleStreaming(earlierMetadata)
  }

  /** The state of each field when the answer that changes it was asked for. */
  const beforeOf = (metadata: AiWriteMetadata): Pick<AiWriteMetadata, 'before'> => {
    if (!envelopeBefore) return {}
    const earlier = earlierMetadata?.before ?? envelopeBefore
    // A field that this answer names takes its value from `envelopeBefore`, the others from the
    // earlier proposal. If the earlier one changed the subject and this one only `to`, the subject
    // from before the first change is kept.
    const placeOf = (field: 'subject' | RecipientField) => (field in metadata ? envelopeBefore : earlier)
    return {
      before: {
        subject: placeOf('subject').subject,
        to: placeOf('to').to,
        cc: placeOf('cc').cc,
        bcc: placeOf('bcc').bcc,
      },
    }
  }

  const write = (isWhole: boolean): string | null => {
    const { question, metadata, html } = readAnswer(text, isWhole)
    if (!stream && html.trim()) begin()
    // Where this answer says nothing of subject and recipients, the earlier proposal stays.
    fields.generatedMetadata = metadata
      ? { ...earlierMetadata, ...metadata, ...beforeOf(metadata) }
      : earlierMetadata
    // A container that has left the page can show nothing more, so the request ends. Otherwise
    // `appendChunk` gets the whole text so far, not just the new piece.
    if (stream && !stream.container.isConnected) {
      log.warn(`container detached mid-stream, aborting reqId:${currentReqId ?? '-'}`)
      abortController.abort()
    } else if (stream) keepPanelInView(html ? () => stream?.appendChunk(html) : clear)
    return question
  }
  // Text that was shown can turn out to be none: "direc" counts as text, but "direct" at the end
  // is the reply kind and leaves an empty string.
  const clear = (): void => stream?.container.replaceChildren()
  const writer = createFrameWriter(() => write(false))

  const keepPanelInView = (change: () => void): void => {
    const anchor = session.anchorEl
    const area = editorElement.parentElement?.getBoundingClientRect()
    // Measured before the change, which can push the panel down. With the area ending at 600, a
    // panel ending at 601 still counts as in view, one at 602 does not, and the page is then left
    // where the user scrolled it.
    const wasInView = anchor && area && anchor.getBoundingClientRect().bottom <= area.bottom + 1
    change()
    if (wasInView) anchor.scrollIntoView({ block: 'nearest' })
  }

  const addTurn = (content: string, metadata: AiWriteTurnMetadata | null): void => {
    fields.chatHistory = [...fields.chatHistory, { type: 'assistant', content, metadata }]
  }

  /** Keeps the arrived text as a result. False when there is none that the user could accept. */
  const keepText = (): boolean => {
    if (!stream || !hasVisibleContent(stream.container)) return false
    session.settleStreaming(fields.generatedMetadata)
    fields.hasGeneratedContent = true
    fields.hasEnvelopeOnlyResult = false
    fields.clarifyQuestion = null
    // Records the text as it stands in the message, without the envelope and the server's remarks
    // that `text` still contains.
    addTurn(stream.container.innerHTML, fields.generatedMetadata)
    return true
  }

  return {
    take(piece: string): void {
      text += piece
      writer.request()
    },

    finish(): AiWriteV1Terminal {
      // The write below covers everything, so the waiting frame is not needed.
      writer.cancel()
      const question = write(true)
      // A question leaves no text in the message.
      if (keepText()) return 'content'
      // Taken before `remove`, which resets the field to the earlier metadata.
      const { generatedMetadata: metadata } = fields
      remove()
      if (question) {
        fields.clarifyQuestion = question
        addTurn(`<clarify>${escapeHtml(question)}</clarify>`, { kind: 'clarify' })
        return 'clarify'
      }
      // `write` assigns the earlier object itself when the answer has no metadata, so the same
      // object means that nothing new came.
      if (!metadata || metadata === earlierMetadata) return 'empty'
      fields.generatedMetadata = metadata
      fields.hasEnvelopeOnlyResult = true
      fields.clarifyQuestion = null
      addTurn(text, { ...metadata, kind: 'envelope' })
      return 'envelope'
    },

    /** Ends the answer early. What has arrived stays as a result. */
    stop(): void {
      // Brings in pieces that still wait for a frame, so that `keepText` judges all that has
      // arrived.
      writer.flush()
      if (!keepText()) remove()
    },
    remove,
  }
}
