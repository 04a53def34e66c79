// What the user has typed of what the agent gets.

import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import { filledText, recordOf } from '#shared/read-fields.ts'
import type { AgentAsk } from '../agent-session.ts'

/** As its bubble shows it. */
export const typedWordsOf = ({ prompt, sessionState }: AgentAsk): string => {
  const words = stripAgentPromptMetadata(prompt)
  return words && (filledText(recordOf(sessionState).commandName) ?? words)
}
