// What the user has typed of what the agent gets.

import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import { filledText, recordOf } from '#shared/read-fields.ts'
import { cutText } from '#shared/text/cut.ts'
import type { AgentAsk } from '../agent-session.ts'

const LONGEST_TITLE = 40

/** As its bubble shows it. */
export const typedWordsOf = ({ prompt, sessionState }: AgentAsk): string => {
  const words = stripAgentPromptMetadata(prompt)
  return words && (filledText(recordOf(sessionState).commandName) ?? words)
}

/** Names a new conversation after its first prompt. */
export const projectTitleOf = (prompt: string): string => {
  const words = stripAgentPromptMetadata(prompt).replaceAll(/\s+/g, ' ').trim()
  return cutText(words, LONGEST_TITLE) || 'Vedovud Agent Chat'
}
