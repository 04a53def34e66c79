// Saves a rule that was changed in a conversation.

import type { RuleCommitOutcome, RuleCommitParams, RuleRunMode } from '#shared/types/email-rules.ts'
import { stripSkillFrontmatter } from './rule-definition.ts'
import type { EmailRuleTarget } from './seed-lines.ts'

export type RuleEdit = Readonly<{
  target: EmailRuleTarget
  /** From which the change began. */
  revision: string
  title: string
  when: string
  /** The complete definition. */
  body: string
  /** The id of the conversation's project. */
  scope: string
  /** Of an earlier save that ended as "unknown". */
  pendingRequestId?: string | undefined
  /** The rule's own when absent. */
  runMode?: RuleRunMode | undefined
}>

/** What the server is asked. Null stands for a failed call. */
export type RuleEditServer = Readonly<{
  commitRule: (rule: RuleCommitParams) => Promise<RuleCommitOutcome | null>
  /** As the rule runs now. */
  readRunMode: (slug: string) => Promise<RuleRunMode | 'missing' | null>
  /** Answers whether it runs by itself again. */
  enableAutoExecute: (slug: string) => Promise<boolean>
}>

export type RuleEditOutcome =
  | Readonly<{ kind: 'saved'; revision: string }>
  /** Saved, but it no longer runs by itself. */
  | Readonly<{ kind: 'enable_failed'; revision: string }>
  /** Changed elsewhere since `revision`. */
  | Readonly<{ kind: 'conflict' }>
  | Readonly<{ kind: 'gone' }>
  /** Saved or not: the next save settles it with this id. */
  | Readonly<{ kind: 'unknown'; requestId: string }>
  /** As far as anybody knows, nothing was saved. */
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
