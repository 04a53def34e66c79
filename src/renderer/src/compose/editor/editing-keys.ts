// Handles keys in the body before the browser does. Formatting and links have shortcuts instead.

import { parseEvent } from '#renderer/core/keymap/combo.ts'
import { belongsToInputMethod } from '#renderer/core/keymap/input-method.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import type { createAiWriteAccept } from '../ai-write/host/accept.ts'
import { isOnEmptyLine } from '../ai-write/host/empty-line-hint.ts'
import type { createAiWriteOpening } from '../ai-write/host/open.ts'
import { isInsideAiWriteAnchor, reachesIntoAiWrite } from '../ai-write/marks.ts'
import { isTextDisplaced } from '../ai-write/session/join-halves.ts'
import type { ComposerContext } from '../composer-context.ts'
import { PLAIN_TEXT_MARK } from '../format/clear-formatting.ts'
import type { createImageSelection } from '../pictures/image-selection.ts'
import type { createBodyInput } from './body-input.ts'
import type { createBodyMentions } from './body-mentions.ts'
import type { createCaretPlacement } from './caret-placement.ts'
import { autolinkBeforeCaret } from './links/autolink.ts'
import { captureRangeIn } from './links/links.ts'
import { removeRestoredNodes } from './removed-nodes.ts'
import { SeparatorHistory } from './separator-history.ts'
import { findSeparatorAtCaret, removeSeparator, separatorDirectionForInputType } from './separators.ts'
import type { createBodyTables } from './tables/body-tables.ts'
import type { createTextBelowPanel } from './text-below-panel.ts'

type Needed =
  | typeof createCaretPlacement
  | typeof createTextBelowPanel
  | typeof createImageSelection
  | typeof createBodyMentions
  | typeof createBodyTables
  | typeof createBodyInput
  | typeof createAiWriteOpening
  | typeof createAiWriteAccept
type HistoryStep = 'undo' | 'redo'

const HISTORY_INPUTS: Readonly<Record<string, HistoryStep>> = { historyUndo: 'undo', historyRedo: 'redo' }

export const createEditingKeys = (composer: ComposerContext<Needed>) => {
  const { state, editor, aiWrite, actions } = composer
  const separators = new SeparatorHistory()
  const ownText = {
    /** The HTML without the assistant's panel, which changes all the time. */
    get innerHTML() {
      return aiWrite.serializeBody()
    },
  }

  /** Undoes or redoes what the browser's own history does not know. False when the browser's step comes first. */
  const applyOwnHistory = (step: HistoryStep): boolean => {
    const body = editor.value
    if (!body) return false
    const isDone = separators[step](ownText, ({ node, offset }) => {
      if (body.contains(node)) getSelection()?.collapse(node, offset)
      actions.onBodyInput()
    })
    // An earlier body would replace the whole text, and with it a proposal that waits in it, or text that the panel
    // divides.
    const isWhole = !aiWrite.isWorking() && !isTextDisplaced(body)
    return isDone || (isWhole && actions.stepThroughAnswers(step))
  }

  /** Deletes a separator line directly beside the caret. */
  const deleteSeparator = (body: HTMLElement, inputType: string): boolean => {
    const direction = separatorDirectionForInputType(inputType)
    const caret = captureRangeIn(body)
    if (!direction || !caret?.collapsed || isInsideAiWriteAnchor(caret.startContainer)) return false
    const { startContainer: node, startOffset: offset } = caret
    const separator = findSeparatorAtCaret(body, node, offset, direction)
    if (!separator) return false
    const edit = removeSeparator(separator)
    actions.onBodyInput()
    separators.recordDelete(edit, { node, offset }, ownText.innerHTML)
    return true
  }

  composer.bodyChanged.on(event => {
    if (!(event instanceof InputEvent)) return
    if (!(event.inputType in HISTORY_INPUTS)) separators.noteEdit()
    else if (editor.value) removeRestoredNodes(editor.value)
  })

  return {
    onBodyKeydown(event: KeyboardEvent): void {
      if (!editor.value || belongsToInputMethod(event) || aiWrite.isWorking() || state.isSending) return
      if (isInsideAiWriteAnchor(event.target as Node)) return
      if (actions.offerKeyToMentions(event)) {
        event.stopPropagation()
        return
      }
      if (actions.offerKeyToImage(event)) {
        event.preventDefault()
        event.stopPropagation()
        return
      }
      actions.ensureSelectionAnchoredInEditor()
      actions.moveCaretOutOfPanel()
      if (actions.offerKeyToTables(event)) return
      if (actions.offerKeyToTextBelowPanel(event)) {
        event.preventDefault()
        return
      }
      // The panel opens by itself above an answer, and the user writes below it.
      const isAssistantOpen = aiWrite.isOpen()
      const step = historyStepOf(event)
      if (step && applyOwnHistory(step)) {
        event.preventDefault()
        event.stopPropagation()
      }
      if (event.key === 'Enter' || event.code === 'Space') autolinkBeforeCaret(editor.value)
      if (!isAssistantOpen && asksForAssistant(event, editor.value)) {
        event.preventDefault()
        event.stopPropagation()
        actions.openAiWrite('space')
      }
    },

    onBodyBeforeInput(event: InputEvent): void {
      if (state.isSending) {
        // A change would not be in the message any more. The body stays editable, so that a failed send leaves the
        // caret there.
        event.preventDefault()
        return
      }
      if (!editor.value || event.isComposing || isInsideAiWriteAnchor(event.target as Node)) return
      // Erases this character together with the one before it: nobody sees it, so to erase it alone would seem to do
      // nothing.
      if (
        event.inputType === 'deleteContentBackward' &&
        isBehindPlainTextMark(editor.value, aiWrite.isOpen())
      )
        document.execCommand('delete')
      if (aiWrite.isOpen()) {
        // The browser would move the user's line into the answer, and a discard would delete it.
        const isAtPanel =
          captureRangeIn(editor.value)?.collapsed &&
          event.getTargetRanges().some(range => reachesIntoAiWrite(range, event.currentTarget as Element))
        // The browser's undo also changes the message when it is pressed in the panel.
        const isHistoryWrong = event.inputType in HISTORY_INPUTS && isTextDisplaced(editor.value)
        if (isAtPanel || isHistoryWrong) {
          event.preventDefault()
          return
        }
        if (isInsideAiWriteAnchor(document.activeElement)) return
      }
      const step = HISTORY_INPUTS[event.inputType]
      const isDone = step ? applyOwnHistory(step) : deleteSeparator(editor.value, event.inputType)
      if (isDone) event.preventDefault()
    },
  }
}

const isBehindPlainTextMark = (body: HTMLElement, isAssistantOpen: boolean): boolean => {
  const caret = captureRangeIn(body)
  if (!caret?.collapsed || !(caret.startContainer instanceof Text)) return false
  const { startContainer: text, startOffset: offset } = caret
  if (text.data[offset - 1] !== PLAIN_TEXT_MARK) return false
  if (!isAssistantOpen || offset > 1) return true
  // With no letter in between, the browser would go on deleting into the panel.
  const before = text.previousSibling
  if (!before?.textContent) return false
  const erased = { startContainer: before, startOffset: 0, endContainer: text, endOffset: offset }
  return !reachesIntoAiWrite(new StaticRange(erased), body)
}

const asksForAssistant = (event: KeyboardEvent, body: HTMLElement): boolean => {
  const isBare = !(event.ctrlKey || event.metaKey || event.altKey || event.shiftKey)
  if (event.code !== 'Space' || !isBare || !appPreferences.aiWriteSpaceTrigger) return false
  const caret = captureRangeIn(body)
  return caret !== null && isOnEmptyLine(caret, body)
}

const historyStepOf = (event: KeyboardEvent): HistoryStep | null => {
  const { ctrlKey, metaKey, altKey, shiftKey } = event
  if (altKey || !(ctrlKey || metaKey)) return null
  const { key } = parseEvent(event)
  if (key === 'z') return shiftKey ? 'redo' : 'undo'
  return key === 'y' && !metaKey ? 'redo' : null
}
