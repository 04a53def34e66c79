// Saves a rule that was changed in a conversation.

import type { RuleCommitOutcome, RuleCommitParams, RuleRunMode } from '#shared/types/email-rules.ts'
import { stripSkillFrontmatter } from './rule-definition.ts'
import type { EmailRuleTarget } from './seed-lines.ts'

export type RuleEdit = Readonly<{
  target: EmailRuleTarget
  /** The revision that the change is based on. */
  revision: string
  title: string
  when: string
  /** The complete definition. */
  body: string
  /** The id of the conversation's project. */
  scope: string
  /** The id of an earlier save that ended as "unknown". */
  pendingRequestId?: string | undefined
  /** Keeps the rule's current mode if missing. */
  runMode?: RuleRunMode | undefined
}>

/** The requests to the server. Null stands for a failed request. */
export type RuleEditServer = Readonly<{
  commitRule: (rule: RuleCommitParams) => Promise<RuleCommitOutcome | null>
  /** Reads the rule's current mode. */
  readRunMode: (slug: string) => Promise<RuleRunMode | 'missing' | null>
  /** Returns whether the rule runs automatically again. */
  enableAutoExecute: (slug: string) => Promise<boolean>
}>

export type RuleEditOutcome =
  | Readonly<{ kind: 'saved'; revision: string }>
  /** The rule was saved but no longer runs automatically. */
  | Readonly<{ kind: 'enable_failed'; revision: string }>
  /** The rule was changed elsewhere since `revision`. */
  | Readonly<{ kind: 'conflict' }>
  | Readonly<{ kind: 'gone' }>
  /** It is unknown whether the rule was saved. The next save finds out with this id. */
  | Readonly<{ kind: 'unknown'; requestId: string }>
  /** Probably nothing was saved. */
  | Readonly<{ kind: 'error' }>

export const commitRuleEdit = async (server: RuleEditServer, edit: RuleEdit): Promise<RuleEditOutcome> => {
  const { target, revision, title, when, scope, pendingRequestId } = edit
  const { slug } = target
  const actionBodyMd = stripSkillFrontmatter(edit.body)
  if (!actionBodyMd || !scope) return { kind: 'error' }

  const runMode = edit.runMode ?? (await server.readRunMode(slug))
  if (runMode === 'missing') return { kind: 'gone' }
  if (!runMode) return { kind: 'error' }

  const outcome = await server.commitRule({
    title: title.trim() || target.name,
    triggerCondition: when,
    actionBodyMd,
    runMode,
    idempotencyScope: scope,
    slug,
    expectedRevision: revision,
    ...(pendingRequestId && { pendingRequestId }),
  })
  if (!outcome) return { kind: 'error' }
  switch (outcome.kind) {
    case 'saved':
      return { kind: 'saved', revision: outcome.receipt.revision }
    case 'enable_failed': {
      const isEnabled = await server.enableAutoExecute(slug)
      return { kind: isEnabled ? 'saved' : 'enable_failed', revision: outcome.revision || revision }
    }
    case 'conflict':
      return { kind: 'conflict' }
    case 'rule_gone':
      return { kind: 'gone' }
    case 'unknown':
      return outcome.requestId ? { kind: 'unknown', requestId: outcome.requestId } : { kind: 'error' }
    case 'rejected':
      return { kind: 'error' }
  }
}
