import type { AiDraftEdit } from '#shared/types/email-brain.ts'
import { operation } from './table.ts'

/** What the assistant learns about the user. */
export const emailBrainTable = {
  /** A record whose two texts are equal is dropped. */
  recordAiDraftEdit: operation<[edit: AiDraftEdit], true>(),
} as const
