import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import { cutText } from '#shared/text/cut.ts'

const MAXIMUM_LENGTH = 40

/** Names a new conversation after its first prompt. */
export const projectTitleOf = (prompt: string): string => {
  const words = stripAgentPromptMetadata(prompt).replaceAll(/\s+/g, ' ').trim()
  return cutText(words, MAXIMUM_LENGTH) || 'Vedovud Agent Chat'
}
