import type { AgentLanguageState } from '#shared/types/session.ts'
import { plainOperation } from './table.ts'

/** The language in which the assistant writes. The server keeps it, and both operations reject when it does not answer. */
export const agentLanguageTable = {
  get: plainOperation<[], AgentLanguageState>(),
  /** Answers what is in effect then, which can be another language. */
  set: plainOperation<[language: string], AgentLanguageState>(),
} as const
