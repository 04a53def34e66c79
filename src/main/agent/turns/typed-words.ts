// What the user has typed of what the agent gets.

import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import { parseJson, textOf } from '#shared/outside-values.ts'
import { filledText, recordOf, wireList } from '#shared/read-fields.ts'
import type { AgentAsk } from '../agent-session.ts'
import type { Remains } from './unheard-words.ts'

/** As its bubble shows it. */
export const typedWordsOf = ({ prompt, sessionState }: Pick<AgentAsk, 'prompt' | 'sessionState'>): string => {
  const words = stripAgentPromptMetadata(prompt)
  return words && (filledText(recordOf(sessionState).commandName) ?? words)
}

export const typedWordsIn = ({ firstAsk, unheard }: Remains): readonly string[] => [
  ...(firstAsk ? [typedWordsOf(firstAsk)] : []),
  ...(unheard?.ask ? [typedWordsOfFrame(unheard.ask.frame.frame)] : []),
  ...(unheard?.prompts ?? []).map(([, prompt]) => typedWordsOf(prompt)),
]

const typedWordsOfFrame = (frame: string): string => {
  const { parts, message_session_state: sessionState } = recordOf(recordOf(parseJson(frame)).payload)
  const prompt = wireList(parts)
    .map(part => textOf(recordOf(part).text))
    .join('')
  return typedWordsOf({ prompt, sessionState })
}
