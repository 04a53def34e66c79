import type {
  AgentCommand,
  AiDraftEdit,
  BrainRebuildState,
  BrainRefreshState,
  CachedPersona,
  CategorySnapshot,
  EmailSkill,
  EmailSkillSchedule,
  InboxCategory,
  LearningToastEvent,
  LibrarySkillCard,
  PersonaFixResult,
  PersonaItemKey,
  TriggerSummaryStatus,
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

  getCategories: operation<[], CategorySnapshot>(),
  /** Replaces the whole list, and answers it as stored. */
  saveCategories: operation<
    [request: Readonly<{ categories: readonly InboxCategory[] }>],
    readonly InboxCategory[]
  >(),
  fixCategory: operation<
    [request: Readonly<{ itemId: string; prompt: string }>],
    Readonly<{ category: InboxCategory }>
  >(),
  addCategoryViaPrompt: operation<
    [request: Readonly<{ prompt: string }>],
    Readonly<{ command: AgentCommand }>
  >(),

  getSkills: operation<[], readonly EmailSkill[]>(),
  getLibrarySkills: operation<[], readonly LibrarySkillCard[]>(),
  installLibrarySkill: operation<[skill: Readonly<{ publisherDorovId: string; slug: string }>], true>(),
  uninstallSkill: operation<[skill: Readonly<{ slug: string }>], true>(),
  setSkillAutoExecute: operation<
    [change: Readonly<{ slug: string; autoExecute: boolean }>],
    TriggerSummaryStatus
  >(),
  /** An empty condition gives the choice back to the assistant. */
  setSkillTrigger: operation<
    [change: Readonly<{ slug: string; triggerSummary: string }>],
    TriggerSummaryStatus
  >(),
  /** Ends the unattended runs: a skill has one or the other. */
  setSkillSchedule: operation<
    [
      change: Readonly<{
        slug: string
        scheduleConfig: Readonly<Record<string, unknown>>
        timeZoneCity: string
        emailDelivery?: boolean
        emailDeliveryAccounts?: readonly string[] | null
      }>,
    ],
    EmailSkillSchedule | null
  >(),
  deleteSkillSchedule: operation<[skill: Readonly<{ slug: string }>], true>(),

  onUpdated: event(),
  onRefreshState: event<BrainRefreshState>(),
  onRebuildState: event<BrainRebuildState>(),
  onLearningToast: event<LearningToastEvent>(),
} as const
