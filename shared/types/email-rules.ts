// Rules for the user's mail: those that the assistant follows, and the filters of the mail account itself.

export const RULE_RUN_MODES = ['on_demand', 'auto_execute'] as const
export type RuleRunMode = (typeof RULE_RUN_MODES)[number]

/** Asks which recent mail a rule would match. The texts are in the user's own words. */
export type RulePreviewRequest = Readonly<{
  condition: string
  actions?: readonly string[]
  /** How many days back to look. */
  days?: number
  limit?: number
}>

/** A message that the condition would match. */
export type RuleMatchSample = Readonly<{
  /** Id of the conversation when the server has answered, of the message in an estimate. */
  id: string
  subject: string
  from: string
  snippet: string
  date: string | null
  wouldDo?: string
  /** From 0 to 1, only in an estimate. */
  score?: number
}>

export type RulePreviewResult = Readonly<{
  applied: boolean
  /** "client" is an estimate made on this device. Absent when there was nothing to ask. */
  source?: 'server' | 'client'
  samples: readonly RuleMatchSample[]
  /** Can be higher than the number of samples. */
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
  /** Identifies the conversation in which the rule was worked out. */
  idempotencyScope: string
  /** The rule to change, and the revision on which the change is based. A new rule has neither. */
  slug?: string | undefined
  expectedRevision?: string | undefined
  dezarudAgentId?: string | undefined
  /** Id of an earlier commit in the same conversation whose outcome was "unknown". */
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
  /** The rule is saved, but does not run by itself as it should. */
  | Readonly<{ kind: 'enable_failed'; slug: string; revision: string }>
  /** Somebody else has changed the rule since. */
  | Readonly<{ kind: 'conflict'; code: string }>
  | Readonly<{ kind: 'rule_gone' }>
  | Readonly<{ kind: 'rejected'; code: string; status: number }>
  /** Nobody knows whether the rule was saved. The next commit settles it with this request id. */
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
  /** Creates no rules, and applies only those that still exist. */
  existingOnly?: boolean | undefined
}>

export const INBOX_RULE_STATUSES = ['created', 'already_exists', 'permission_denied', 'failed'] as const

export type InboxRuleResult = Readonly<{
  id: string
  status: (typeof INBOX_RULE_STATUSES)[number]
  /** Outcome for the mail that was there already. */
  backfill?: Readonly<{ ok: boolean; processed?: number; truncated?: true; unsupported?: true }>
}>

/** The permission that the account still has to grant. */
export type InboxRulesReauth = Readonly<{ platform: 'google' | 'outlook'; scopes: string }>

/** Why the user cannot grant the permission. */
export const INBOX_RULES_REAUTH_BLOCKS = ['admin_consent', 'shared_mailbox', 'not_owner'] as const

export type InboxRulesCreateOutcome =
  | Readonly<{
      kind: 'done'
      results: readonly InboxRuleResult[]
      reauth?: InboxRulesReauth
      reauthBlocked?: (typeof INBOX_RULES_REAUTH_BLOCKS)[number]
    }>
  /** Another batch for this account is still running. */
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
  /** In upper case: one of `RULE_RUN_STATUSES`, or one that the server has added since. */
  status: string
  startedAt: string | null
  finishedAt: string | null
  createdAt: string | null
  /** The project that holds the results of the run. */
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
  /** Set when rules can be handed to agents of the team chat. */
  dezarudDelegation?: true
}>
