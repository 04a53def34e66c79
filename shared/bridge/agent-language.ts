import type { AgentLanguageState } from '#shared/types/session.ts'
import { plainOperation } from './table.ts'

/**
 * The language in which the assistant writes. The server stores it, and both operations reject when it does
 * not answer.
 */
export const agentLanguageTable = {
  get: plainOperation<[], AgentLanguageState>(),
  /** Returns the language then in effect, which can be another one. */
  set: plainOperation<[language: string], AgentLanguageState>(),
} as const
