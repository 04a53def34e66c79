import type { WireWriteMode } from '#shared/mail/write-mode.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import type { SkillSchedule } from './agent-home.ts'

/** A draft of the assistant beside what the user made of it, both without signatures. */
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

/** As the server has sent it: only what stands here has been checked. */
export type StructuredProfile = Readonly<{
  meta: Readonly<{ ownerName: string; emailsAnalyzed: number; factsLearned: number; updatedAt?: unknown }>
  sections: readonly unknown[]
}>

/** What a second classifier says of a row, card or to-do. A server sends it only to users who compare the two. */
export type SecondOpinion = Readonly<{
  zaraCategoryId?: string
  zaraCategoryName?: string
  zaraConfidence?: number
  /** It has come to the same category. */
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

/** What the server has made of one edited draft. */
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
  /** Only where an earlier persona still shows. */
  error: string | null
}>

export type BrainRebuildPhase = 'rebuilding' | 'ready' | 'failed' | 'insufficient_mail' | 'no_bound_mailbox'

export type BrainRebuildState = Readonly<{
  rebuilding: boolean
  phase: BrainRebuildPhase
  /** A whole number up to 100, null while the server names none. */
  percent: number | null
  error: string | null
}>

/** The persona as it lies on this device. */
export type CachedPersona = Readonly<{
  persona: PersonaEnvelope | null
  /** Milliseconds since 1970. */
  fetchedAt: number | null
  /** How the rebuild stands that was asked for last, or how it ended. */
  rebuild: BrainRebuildState | null
}>

/** One row or card of the persona. */
export type PersonaItemKey = Readonly<{ sectionId: string; itemId: string }>

export type PersonaFixResult = PersonaItemKey &
  Readonly<{
    itemKind: 'row' | 'card'
    /** As the server has written it anew. */
    item: WireRecord
  }>

export type WritingRuleChange = Readonly<{ itemId: string; text?: string; enabled?: boolean }>

/** Tells the user what the assistant has learned from an edited draft. */
export type LearningToastEvent = Readonly<{
  /** Markdown, never empty. */
  summary: string
  whatChanged: readonly string[]
  sectionUpdatesApplied: number
  /** Milliseconds since 1970. */
  at: number
}>

export const MAX_CATEGORIES = 20

/** One of the groups into which the assistant sorts. */
export type InboxCategory = Readonly<{
  /** Empty until the server has stored it. */
  id: string
  name: string
  /** Tells the assistant what belongs here. */
  description: string
  collapseView: boolean
}>

/** The first category has the highest priority. */
export type CategorySnapshot = Readonly<{
  categories: readonly InboxCategory[]
  /** The user has never saved a list of their own. */
  isDefault: boolean
  defaultCategories: readonly InboxCategory[]
}>

/** What the assistant proposes to do with the categories. Nothing is stored. */
export type AgentCommand = Readonly<{ kind: 'add_category' }> & Omit<InboxCategory, 'id'>

/** Texts by locale. */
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

/** What the assistant can do with the user's mail. */
export type EmailSkill = SkillTexts &
  Readonly<{
    triggerSummaryStatus: TriggerSummaryStatus
    /** Who has written the condition. */
    triggerSummarySource: 'user' | 'auto'
    enabled: boolean
    /** The user lets it run unattended. */
    autoExecute: boolean
    triggerKind: 'auto' | 'on_demand'
    schedule?: EmailSkillSchedule | undefined
    revision?: string
  }>

export type EmailSkillSchedule = SkillSchedule

/** A skill of the published catalogue. */
export type LibrarySkillCard = SkillTexts &
  Readonly<{
    publisherDorovId: string
    publisherDisplayName: string
    icon: string
    installed: boolean
  }>
