// Rules for the user's mail: those that the assistant follows, and the filters that lie in the mailbox itself.

export const RULE_RUN_MODES = ['on_demand', 'auto_execute'] as const
export type RuleRunMode = (typeof RULE_RUN_MODES)[number]

/** The text fields are in the user's own words. */
export type RulePreviewRequest = Readonly<{
  condition: string
  actions?: readonly string[]
  /** How far back mail is looked at. */
  days?: number
  limit?: number
}>

/** Mail that a condition would catch. */
export type RuleMatchSample = Readonly<{
  /** Of the conversation where the server has answered, of the message in an estimate. */
  id: string
  subject: string
  from: string
  snippet: string
  date: string | null
  wouldDo?: string
  /** 0 to 1, only in an estimate. */
  score?: number
}>

export type RulePreviewResult = Readonly<{
  applied: boolean
  /** "client" is an estimate made on this device. Absent where there was nothing to ask. */
  source?: 'server' | 'client'
  samples: readonly RuleMatchSample[]
  /** May exceed the samples. */
  totalMatched?: number
  /** Why there is no preview. */
  reason?: string
}>

export type RuleCommitParams = Readonly<{
  title: string
  triggerCondition: string
  /** Markdown. */
  actionBodyMd: string
  runMode: RuleRunMode
  /** Names the conversation in which the rule was worked out. */
  idempotencyScope: string
  /** Of the rule that is changed, and the revision from which the change began. A new rule has neither. */
  slug?: string | undefined
  expectedRevision?: string | undefined
  dezarudAgentId?: string | undefined
  /** Of an earlier commit in the same conversation whose outcome was "unknown". */
  pendingRequestId?: string | undefined
}>

/** A rule as the server has stored it. */
export type PublishedRule = Readonly<{
  slug: string
  revision: string
  triggerCondition: string
  runMode: RuleRunMode
  executionKind: string
}>

export type RuleCommitOutcome =
  | Readonly<{ kind: 'saved'; receipt: PublishedRule }>
  /** Saved, but it does not run by itself as it should. */
  | Readonly<{ kind: 'enable_failed'; slug: string; revision: string }>
  /** Somebody else has changed the rule since. */
  | Readonly<{ kind: 'conflict'; code: string }>
  | Readonly<{ kind: 'rule_gone' }>
  | Readonly<{ kind: 'rejected'; code: string; status: number }>
  /** Saved or not: the next commit settles it with this request id. */
  | Readonly<{ kind: 'unknown'; requestId: string; slug?: string; revision?: string }>

export type InboxRulesCreateParams = Readonly<{
  account: string
  provider: string
  rules: readonly Readonly<{
    id: string
    conditions: Readonly<Record<string, unknown>>
    actions: Readonly<Record<string, unknown>>
  }>[]
  applyToExisting: boolean
  /** Creates none, and applies those that still exist. */
  existingOnly?: boolean | undefined
}>

export const INBOX_RULE_STATUSES = ['created', 'already_exists', 'permission_denied', 'failed'] as const

export type InboxRuleResult = Readonly<{
  id: string
  status: (typeof INBOX_RULE_STATUSES)[number]
  /** What has become of the mail that was there already. */
  backfill?: Readonly<{ ok: boolean; processed?: number; truncated?: true; unsupported?: true }>
}>

/** The permission that the mailbox still has to grant. */
export type InboxRulesReauth = Readonly<{ platform: 'google' | 'outlook'; scopes: string }>

/** Why the user cannot grant it. */
export const INBOX_RULES_REAUTH_BLOCKS = ['admin_consent', 'shared_mailbox', 'not_owner'] as const

export type InboxRulesCreateOutcome =
  | Readonly<{
      kind: 'done'
      results: readonly InboxRuleResult[]
      reauth?: InboxRulesReauth
      reauthBlocked?: (typeof INBOX_RULES_REAUTH_BLOCKS)[number]
    }>
  /** Another batch for this mailbox is still at work. */
  | Readonly<{ kind: 'busy' }>
  | Readonly<{ kind: 'rejected'; code: string; ruleId?: string }>
  | Readonly<{ kind: 'unavailable' }>

export const RULE_RUN_STATUSES = ['QUEUED', 'RUNNING', 'SUCCESS', 'FAILED', 'TIMEOUT', 'CANCELLED'] as const
export const RULE_TRIGGER_TYPES = ['schedule', 'email_agent', 'quick_action'] as const

export type RuleActivityParams = Readonly<{
  limit: number
  offset: number
  ruleSlug?: string
  statuses?: readonly (typeof RULE_RUN_STATUSES)[number][]
}>

export type RuleRun = Readonly<{
  runId: string
  /** In upper case: one of `RULE_RUN_STATUSES`, or one that the server has got since. */
  status: string
  startedAt: string | null
  finishedAt: string | null
  createdAt: string | null
  /** Holds what the run has made. */
  projectId: string | null
  ruleSlug: string | null
  ruleOwnerDorovId: string | null
  ruleRevision: string | null
  triggerType: (typeof RULE_TRIGGER_TYPES)[number] | null
  emailRef: Readonly<{ accountEmail?: string; threadId?: string; messageId?: string }> | null
}>

export type RuleActivityPage = Readonly<{
  runs: readonly RuleRun[]
  hasMore: boolean
  limit: number
  offset: number
  /** How long the server keeps runs. */
  retentionDays: number | null
  /** Rules can be handed to agents of the team chat. */
  dezarudDelegation?: true
}>
