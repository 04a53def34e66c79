import type {
  AiDraftEdit,
  BrainRebuildState,
  BrainRefreshState,
  CachedPersona,
  LearningToastEvent,
  PersonaFixResult,
  PersonaItemKey,
  WritingRuleChange,
} from '#shared/types/email-brain.ts'
import type {
  InboxRulesCreateOutcome,
  InboxRulesCreateParams,
  RuleActivityPage,
  RuleActivityParams,
  RuleCommitOutcome,
  RuleCommitParams,
  RulePreviewRequest,
  RulePreviewResult,
} from '#shared/types/email-rules.ts'
import { event, operation } from './table.ts'

/** What the assistant learns about the user, and the rules that it follows. */
export const emailBrainTable = {
  /** Recent mail that the condition of a rule would catch. Where nobody can tell, the answer is a success with the reason. */
  previewRuleMatches: operation<[request: RulePreviewRequest], RulePreviewResult>(),
  commitRule: operation<[rule: RuleCommitParams], RuleCommitOutcome>(),
  createInboxRules: operation<[request: InboxRulesCreateParams], InboxRulesCreateOutcome>(),
  listRuleActivity: operation<[page?: Partial<RuleActivityParams>], RuleActivityPage>(),

  /** Asks no server. Whatever changes it is told by `onUpdated`. */
  getCached: operation<[], CachedPersona>(),
  /** This and the next two answer at once; the events tell the rest. */
  refresh: operation<[], true>(),
  rebuild: operation<[], true>(),
  /** An edit whose two texts are equal is dropped. */
  recordAiDraftEdit: operation<[edit: AiDraftEdit], true>(),
  /** Rewrites a row or card by an instruction of the user. */
  fixItem: operation<[request: PersonaItemKey & Readonly<{ prompt: string }>], PersonaFixResult>(),
  forgetItem: operation<[item: PersonaItemKey], true>(),
  addWritingRule: operation<[rule: Readonly<{ text: string }>], true>(),
  setWritingRule: operation<[change: WritingRuleChange], true>(),
  deleteWritingRule: operation<[rule: Readonly<{ itemId: string }>], true>(),
  setLearningToastSilenced: operation<[preference: Readonly<{ silenced: boolean }>], true>(),

  onUpdated: event(),
  onRefreshState: event<BrainRefreshState>(),
  onRebuildState: event<BrainRebuildState>(),
  onLearningToast: event<LearningToastEvent>(),
} as const
