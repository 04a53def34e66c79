// Builds a request: what the server is told of the draft and of the conversation so far.

import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import type { AiWriteRequest } from '#shared/types/ai-write.ts'
import { removeEmbeddedPictures } from '../embedded-pictures.ts'
import type { AiWriteChatTurn } from '../panel-state.ts'
import type { AiWriteSession } from '../session/session-state.ts'
import type { PanelContext } from './panel-context.ts'
import { isControlTurn } from './stream-decoding.ts'

/**
 * Sends one main piece of context: the selected or proposed text if there is any, else the text
 * around the cursor, else the whole draft. Embedded pictures are removed from the selection, the
 * history and the draft.
 */
export const buildRequestData = (
  panel: PanelContext,
  prompt: string,
  conversation: readonly AiWriteChatTurn[],
): AiWriteRequest => {
  const { inputs, log } = panel
  const { session, mode } = inputs
  /** An answer that knows one field less is better than none. */
  const readOr = <Value>(absent: Value, read: () => Value, warning: string): Value => {
    try {
      return read()
    } catch (error) {
      log.warn(warning, error)
      return absent
    }
  }
  // The first text that is not empty wins: the selection, the proposal in the message, then the
  // last draft in the conversation. A selection that cannot be read counts as empty.
  const selected =
    readOr('', () => readSelectionHtml(session), 'Failed to clone savedRange contents') ||
    panel.findGenerated()?.innerHTML ||
    (findLastDraftTurn(conversation)?.content ?? '')
  const cursor = readOr(null, inputs.getCursorContext, 'Failed to get cursor context')
  const hasCursorText = Boolean(cursor?.text_before_cursor || cursor?.text_after_cursor)
  const isBegun = hasControlOnlyHistory(conversation)
  // The body is serialized only when nothing else gives context and the assistant has not yet
  // answered with control turns alone.
  const draft =
    selected || isBegun || hasCursorText
      ? ''
      : readOr('', session.serializeBody, 'Failed to get editor content for draft context')
  // Later spreads win over earlier keys of the same name, so their order matters. Spreading null
  // or false adds nothing.
  return {
    user_prompt: prompt,
    user_selection_text: removeEmbeddedPictures(selected),
    mode,
    language: panel.contentLanguage(),
    chat_history: conversation.map(({ type, content }) => ({
      role: type,
      content: removeEmbeddedPictures(content),
    })),
    supports_tool_status: true,
    ...(appPreferences.aiWriteAgenticEnabled && { ai_write_agentic: true }),
    ...cursor,
    ...inputs.emailContext,
    ...(isBegun && !selected && { ai_write_intent: hasCursorText ? 'insert' : mode }),
    ...(draft.trim() && { existing_draft_content: removeEmbeddedPictures(draft) }),
  }
}

/**
 * Skips control turns, which hold no draft text.
 */
export const findLastDraftTurn = (conversation: readonly AiWriteChatTurn[]): AiWriteChatTurn | undefined =>
  conversation.findLast(turn => turn.type === 'assistant' && !isControlTurn(turn))

/** Whether the assistant has answered, but has written nothing yet. */
const hasControlOnlyHistory = (conversation: readonly AiWriteChatTurn[]): boolean => {
  const answers = conversation.filter(({ type }) => type === 'assistant')
  // `every` is true for an empty list, so the length check keeps a new conversation from counting
  // as begun.
  return answers.length > 0 && answers.every(isControlTurn)
}

const readSelectionHtml = ({ hasTextSelection, savedRange }: AiWriteSession): string => {
  if (!hasTextSelection || !savedRange || savedRange.collapsed) return ''
  const holder = document.createElement('div')
  // Copies the nodes, so the message keeps its own.
  holder.append(savedRange.cloneContents())
  return holder.innerHTML || savedRange.toString()
}
