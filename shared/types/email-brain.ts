import type { WireWriteMode } from '#shared/mail/write-mode.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import type { SkillSchedule } from './agent-home.ts'

/** The assistant's draft and the text that the user made of it, both without signatures. */
export type AiDraftEdit = Readonly<{
  aiOriginalHtml: string
  finalHtml: string
  mode: WireWriteMode
  subject: string
  toCount: number
  ccCount: number
  bccCount: number
  firstRecipientName: string | null
}>

export const PERSONA_STATUSES = [
  'ready',
  'generating',
  'missing',
  'failed',
  'forbidden',
  'not_logged_in',
  'http_error',
  'unknown',
] as const

/** What the assistant has learned about the user, or why it cannot be shown. */
export type PersonaEnvelope = Readonly<{
  status: (typeof PERSONA_STATUSES)[number]
  /** Markdown. */
  bodyMd: string
  updatedAt: string | null
  error: string | null
  profile: StructuredProfile | null
  recentActivity: RecentActivity | null
  /** Only in the answer to an edited draft. */
  draftEditLearn: EmailBrainDraftEditLearn | null
}>

/** The profile as the server has sent it. Only the fields of this type have been checked. */
export type StructuredProfile = Readonly<{
  meta: Readonly<{ ownerName: string; emailsAnalyzed: number; factsLearned: number; updatedAt?: unknown }>
  sections: readonly unknown[]
}>

/**
 * The result of a second classifier for a row, card or to-do. A server sends it only to users who compare
 * the two.
 */
export type SecondOpinion = Readonly<{
  zaraCategoryId?: string
  zaraCategoryName?: string
  zaraConfidence?: number
  /** Whether both classifiers chose the same category. */
  zaraAgreement?: boolean
}>

export type RecentActivity = Readonly<{
  entries: readonly Readonly<{
    at: string
    account: string
    /** Markdown. */
    summaryMd: string
    changedDimensions: readonly string[]
    addedEvidenceCount: number
    agentVersion: string | null
  }>[]
  lastRefreshAt: string | null
  errors: number
}>

/** What the server has learned from one edited draft. */
export type EmailBrainDraftEditLearn = Readonly<{
  learned: boolean
  sectionUpdatesApplied: number
  summaryMd: string | null
  whatChanged: readonly string[]
  skipReason: string | null
}>

export type BrainRefreshState = Readonly<{
  refreshing: boolean
  source: 'timer' | 'open'
  /** Set only while an earlier persona is still shown. */
  error: string | null
}>

export type BrainRebuildPhase = 'rebuilding' | 'ready' | 'failed' | 'insufficient_mail' | 'no_bound_mailbox'

export type BrainRebuildState = Readonly<{
  rebuilding: boolean
  phase: BrainRebuildPhase
  /** A whole number up to 100. Null while the server sends none. */
  percent: number | null
  error: string | null
}>

/** The persona as this device has stored it. */
export type CachedPersona = Readonly<{
  persona: PersonaEnvelope | null
  /** Epoch milliseconds. */
  fetchedAt: number | null
  /** Progress or result of the last rebuild that was asked for. */
  rebuild: BrainRebuildState | null
}>

/** One row or card of the persona. */
export type PersonaItemKey = Readonly<{ sectionId: string; itemId: string }>

export type PersonaFixResult = PersonaItemKey &
  Readonly<{
    itemKind: 'row' | 'card'
    /** The item as the server has rewritten it. */
    item: WireRecord
  }>

export type WritingRuleChange = Readonly<{ itemId: string; text?: string; enabled?: boolean }>

/** Tells the user what the assistant has learned from an edited draft. */
export type LearningToastEvent = Readonly<{
  /** Markdown, never empty. */
  summary: string
  whatChanged: readonly string[]
  sectionUpdatesApplied: number
  /** Epoch milliseconds. */
  at: number
}>

export const MAX_CATEGORIES = 20

/** One of the groups into which the assistant sorts mail. */
export type InboxCategory = Readonly<{
  /** Empty until the server has stored the category. */
  id: string
  name: string
  /** Tells the assistant what belongs here. */
  description: string
  collapseView: boolean
}>

/** The user's categories. The first has the highest priority. */
export type CategorySnapshot = Readonly<{
  categories: readonly InboxCategory[]
  /** Whether the user has never saved a list of their own. */
  isDefault: boolean
  defaultCategories: readonly InboxCategory[]
}>

/** A change of the categories that the assistant proposes. Nothing is stored yet. */
export type AgentCommand = Readonly<{ kind: 'add_category' }> & Omit<InboxCategory, 'id'>

/** Texts keyed by locale. */
export type LocaleTexts = Readonly<Record<string, string>>

type SkillTexts = Readonly<{
  slug: string
  displayName: string
  displayNameI18n?: LocaleTexts
  description: string
  descriptionI18n?: LocaleTexts
  /** When the skill runs by itself. */
  triggerSummary: string
}>

/** While it is "generating", the condition that the server has stored is out of date. */
export type TriggerSummaryStatus = 'generating' | 'ready'

/** A skill that the assistant applies to the user's mail. */
export type EmailSkill = SkillTexts &
  Readonly<{
    triggerSummaryStatus: TriggerSummaryStatus
    /** Who has written the condition. */
    triggerSummarySource: 'user' | 'auto'
    enabled: boolean
    /** Whether the user lets the skill run unattended. */
    autoExecute: boolean
    triggerKind: 'auto' | 'on_demand'
    schedule?: EmailSkillSchedule | undefined
    revision?: string
  }>

export type EmailSkillSchedule = SkillSchedule

/** A skill in the published catalogue. */
export type LibrarySkillCard = SkillTexts &
  Readonly<{
    publisherDorovId: string
    publisherDisplayName: string
    icon: string
    installed: boolean
  }>
