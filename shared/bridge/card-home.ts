import type {
  CardAiGenerateRequest,
  CardCompleteRequest,
  CardHomeDraft,
  CardHomeSummary,
} from '#shared/types/card-home.ts'
import { operation } from './table.ts'

/** The day's mail as cards. */
export const cardHomeTable = {
  getSummary: operation<[], CardHomeSummary>(),
  complete: operation<[request: CardCompleteRequest], true>(),
  /** Uses the texts of the summary that was read last. */
  aiGenerate: operation<[request: CardAiGenerateRequest], Readonly<{ draft: CardHomeDraft }>>(),
} as const
