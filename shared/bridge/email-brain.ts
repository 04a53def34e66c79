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
  /**
   * Finds recent mail that a rule's condition would match. Where nobody can tell, succeeds with the reason.
   */
  previewRuleMatches: operation<[request: RulePreviewRequest], RulePreviewResult>(),
  commitRule: operation<[rule: RuleCommitParams], RuleCommitOutcome>(),
  createInboxRules: operation<[request: InboxRulesCreateParams], InboxRulesCreateOutcome>(),
  listRuleActivity: operation<[page?: Partial<RuleActivityParams>], RuleActivityPage>(),

  /** Reads from the device. `onUpdated` tells when something has changed. */
  getCached: operation<[], CachedPersona>(),
  /** Returns at once, as `rebuild` and `recordAiDraftEdit` do. Events tell the rest. */
  refresh: operation<[], true>(),
  rebuild: operation<[], true>(),
  /** An edit whose two texts are equal is dropped. */
  recordAiDraftEdit: operation<[edit: AiDraftEdit], true>(),
  /** Rewrites a row or card as the user asks. */
  fixItem: operation<[request: PersonaItemKey & Readonly<{ prompt: string }>], PersonaFixResult>(),
  forgetItem: operation<[item: PersonaItemKey], true>(),
  addWritingRule: operation<[rule: Readonly<{ text: string }>], true>(),
  setWritingRule: operation<[change: WritingRuleChange], true>(),
  deleteWritingRule: operation<[rule: Readonly<{ itemId: string }>], true>(),
  setLearningToastSilenced: operation<[preference: Readonly<{ silenced: boolean }>], true>(),

  getCategories: operation<[], CategorySnapshot>(),
  /** Replaces the whole list, and returns it as stored. */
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
  /** An empty condition lets the assistant choose one again. */
  setSkillTrigger: operation<
    [change: Readonly<{ slug: string; triggerSummary: string }>],
    TriggerSummaryStatus
  >(),
  /** Ends the unattended runs: a skill has either those or a schedule. */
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
