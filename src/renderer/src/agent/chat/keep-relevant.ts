/*
 * Turns a list of e-mail sources in the chat into a follow-up prompt that asks the agent to search
 * again with its semantic filter. The fixed opening sentence also serves as a marker: a later
 * click finds it in the stored messages and passes over those requests, so the criterion comes
 * from the user's own question.
 */
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import type { TurnEmailSourcesBlock } from '../session/types.ts'
import type { ChatContext } from './chat-context.ts'

/**
 * Also the text by which `isRelevanceFilterPrompt` knows a request, so after a change here,
 * messages sent with the former wording count as ordinary questions.
 */
const OPENING =
  'The emails you listed for my request are too broad to scan by hand. Re-run the same mailbox window (same account, folder, and time range) using the semantic email filter, and keep only the emails that actually bear on my request.'

/** Asks the agent to keep only those of its e-mails that answer the user's question. */
export const createRelevanceFilter =
  ({ conversation, blocks, scrollToEnd }: ChatContext) =>
  (sources: TurnEmailSourcesBlock): void => {
    if (conversation.busy.value || conversation.executionBlocked.value) return
    /** Recognises earlier requests of this kind, whose bubbles show only a label. */
    const isFilter = (messageId: string): boolean =>
      conversation.messages.value.some(
        ({ id, content }) => id === messageId && isRelevanceFilterPrompt(content),
      )
    // The nearest suitable question above the list counts. With a question, a list, a filter
    // request and a second list, filtering the second list skips the request and quotes the
    // question again.
    const question = blocks.value
      .slice(0, blocks.value.indexOf(sources))
      .findLast(block => block.type === 'user' && !isFilter(block.msgId))
    const request = question?.type === 'user' ? stripAgentPromptMetadata(question.content) : ''
    scrollToEnd()
    const displayText = i18n.global.t('agent.qev.referencedKeepRelevant')
    conversation.send(buildRelevanceFilterPrompt(request), [], [], { displayText, byButton: true })
  }

export const buildRelevanceFilterPrompt = (request: string): string => {
  const criterion = request.trim()
  return [
    OPENING,
    criterion
      ? `Relevance criterion — what my request was actually about: "${criterion}"`
      : 'Relevance criterion: derive it from my original request in this conversation.',
    'Answer from the matched emails only, and include the matched / uncertain / scanned counts.',
  ].join(' ')
}

const isRelevanceFilterPrompt = (prompt: string): boolean => prompt.includes(OPENING)
