// Hands a conversation of the writing panel over to the agent, which then knows the draft.

import { AI_WRITE_CONTEXT_OPENING } from '#shared/agent/prompt-metadata.ts'
import { cutText } from '#shared/text/cut.ts'
import { removeEmbeddedPictures } from '../embedded-pictures.ts'
import type { AiWritePanelState } from '../panel-state.ts'

export type AiWriteAgentHandoff = Readonly<{
  question: string
  title: string
  context: string
}>

type HandedDraft = Readonly<{
  from: string
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  subject: string
  bodyHtml: string
}>

const EXPLANATION =
  'The current draft is authoritative. Earlier assistant claims are not verified facts. The proposal below has NOT been accepted. This is a local draft snapshot, not a saved message identifier.'
/**
 * Counted in UTF-16 units. It bounds the body of the current draft alone; the conversation and the
 * proposal are passed on at full length.
 */
const MAX_BODY_LENGTH = 40_000

/** What the agent gets. Null before the user has asked anything. */
export const buildAiWriteAgentHandoff = (
  draft: HandedDraft,
  { prompt, chatHistory, v2Preview }: Pick<AiWritePanelState, 'prompt' | 'chatHistory' | 'v2Preview'>,
  t: (key: string) => string,
): AiWriteAgentHandoff | null => {
  // The `||` matters: a prompt of blanks trims to an empty string, which `??` would keep. So " "
  // after a user turn " Shorter " gives "Shorter".
  const question = prompt.trim() || chatHistory.findLast(({ type }) => type === 'user')?.content.trim()
  if (!question) return null
  // This has to come before the length is measured. The replacer below runs only while the JSON is
  // written, when a long picture would already have used up the limit.
  const bodyHtml = removeEmbeddedPictures(draft.bodyHtml)
  const context = {
    current_draft: {
      ...draft,
      bodyHtml: bodyHtml.length > MAX_BODY_LENGTH ? `${cutText(bodyHtml, MAX_BODY_LENGTH)} […]` : bodyHtml,
    },
    conversation: chatHistory,
    unaccepted_proposal: v2Preview?.applied ?? null,
  }
  return {
    question,
    title: draft.subject || t('aiWrite.agentHandoff.draft'),
    context: `${AI_WRITE_CONTEXT_OPENING} ${EXPLANATION}\n${JSON.stringify(context, removePictures)}`,
  }
}

/**
 * `JSON.stringify` calls this for nested values too, so it reaches the turns and the segments of
 * the proposal. Objects and arrays are returned unchanged, so that the walk goes on into them.
 */
const removePictures = (_: string, value: unknown): unknown =>
  typeof value === 'string' ? removeEmbeddedPictures(value) : value
