import type { AiDraftEdit } from '#shared/types/email-brain.ts'
import type { RulePreviewRequest, RulePreviewResult } from '#shared/types/email-rules.ts'
import { operation } from './table.ts'

/** What the assistant learns about the user, and the rules that it follows. */
export const emailBrainTable = {
  /** Recent mail that the condition of a rule would catch. Where nobody can tell, the answer is a success with the reason. */
  previewRuleMatches: operation<[request: RulePreviewRequest], RulePreviewResult>(),
} as const

/** The part that learns from the user's changes. It joins that table with its handler. */
export const draftLearningTable = {
  /** A record whose two texts are equal is dropped. */
  recordAiDraftEdit: operation<[edit: AiDraftEdit], true>(),
} as const
