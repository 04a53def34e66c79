// Finds what the user has typed in the prompt that the agent gets.

import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import { filledText, recordOf } from '#shared/read-fields.ts'
import { cutText } from '#shared/text/cut.ts'
import type { AgentAsk } from '../agent-session.ts'

const LONGEST_TITLE = 40

/** Returns the text that the message's bubble shows. */
export const typedWordsOf = ({ prompt, sessionState }: AgentAsk): string => {
  const words = stripAgentPromptMetadata(prompt)
  return words && (filledText(recordOf(sessionState).commandName) ?? words)
}

/** Returns a title for a new conversation, which is the beginning of its first prompt. */
export const projectTitleOf = (prompt: string): string => {
  const words = stripAgentPromptMetadata(prompt).replaceAll(/\s+/g, ' ').trim()
  return cutText(words, LONGEST_TITLE) || 'Vedovud Agent Chat'
}
