// What the user has typed of what the agent gets.

import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import { filledText, recordOf } from '#shared/read-fields.ts'
import type { AgentAsk } from '../agent-session.ts'
import { readAsk } from '../sandbox/write-frames.ts'
import type { Remains } from './unheard-words.ts'

/** As its bubble shows it. */
export const typedWordsOf = ({ prompt, sessionState }: AgentAsk): string => {
  const words = stripAgentPromptMetadata(prompt)
  return words && (filledText(recordOf(sessionState).commandName) ?? words)
}

export const typedWordsIn = ({ firstAsk, unheard }: Remains): readonly string[] => [
  ...(firstAsk ? [typedWordsOf(firstAsk)] : []),
  ...(unheard?.ask ? [typedWordsOf(readAsk(unheard.ask.frame.frame))] : []),
  ...(unheard?.prompts ?? []).map(([, prompt]) => typedWordsOf(prompt)),
]
