// The rules that the assistant follows. A commit and its receipt are stored in one transaction, so that a
// repeated request returns the same rule.

import { QUICK_ACTION_FENCE } from '#shared/agent/rule-formats.ts'
import type { RuleRunMode } from '#shared/types/email-rules.ts'
import { skillSchedules } from '../../ai/brain/skill-schedules.ts'
import { type Answer, json } from '../../answers.ts'
import { keptRecords } from '../../store/kept.ts'
import type { UserStore } from '../../store/user-store.ts'

export type SmartRule = Readonly<{
  slug: string
  title: string
  triggerCondition: string
  actionBodyMd: string
  runMode: RuleRunMode
  /** A condition in the user's own words, which replaces `triggerCondition`. */
  ownCondition?: string | undefined
  /** Set only for a skill from the catalogue. */
  publisherId?: string | undefined
  dezarudAgentId?: string | undefined
  /** Increases with each change of the condition or the body. */
  revision: number
  createdAt: number
}>

type Commit = Readonly<{
  requestId: string
  /** The rule to change. Absent for a new one. */
  slug?: string | undefined
  expectedRevision?: string | undefined
  /** Returns whether a skill of another kind has this name. Schedules identify all skills by name alone. */
  isTaken(slug: string): boolean
  content: Omit<SmartRule, 'slug' | 'revision' | 'createdAt' | 'ownCondition' | 'publisherId'>
}>

const SAMPLE_RULE_AGE_MS = 60 * 86_400_000

export const smartRules = keptRecords<SmartRule>('smart-rule', () => ({
  invoices: {
    slug: 'invoices',
    title: 'Invoices',
    triggerCondition: 'invoices',
    actionBodyMd: 'For the matching email:\n- note the amount and the date on which it is due',
    runMode: 'auto_execute',
    revision: 1,
    createdAt: Date.now() - SAMPLE_RULE_AGE_MS,
  },
  'meeting-notes': {
    slug: 'meeting-notes',
    title: 'Meeting notes',
    triggerCondition: 'meeting',
    actionBodyMd: 'For the matching email:\n- sum up what was agreed',
    runMode: 'on_demand',
    revision: 3,
    createdAt: Date.now() - SAMPLE_RULE_AGE_MS,
  },
}))

export const conditionOf = ({ ownCondition, triggerCondition }: SmartRule): string =>
  ownCondition ?? triggerCondition

/** The answers to commits by their request id. */
const ruleReceipts = keptRecords<object>('rule-receipt')

export const isQuickRule = ({ actionBodyMd }: SmartRule): boolean =>
  actionBodyMd.startsWith(QUICK_ACTION_FENCE)

export const commitRule = (
  store: UserStore,
  { requestId, slug, expectedRevision, isTaken, content }: Commit,
): Answer => {
  const [rules, receipts] = [store.of(smartRules), store.of(ruleReceipts)]
  const schedules = store.of(skillSchedules)
  const known = receipts.get(requestId)
  if (known) return json(known)
  const before = slug ? rules.get(slug) : undefined
  if (slug && !before) return ruleRefusal(404, 'skill_not_found', 'This rule no longer exists')
  if (before && expectedRevision && expectedRevision !== String(before.revision))
    return ruleRefusal(409, 'revision_conflict', 'The rule has been changed elsewhere')

  const rule: SmartRule = {
    ...content,
    // Only the request for a new rule names the agent that carries it out.
    dezarudAgentId: content.dezarudAgentId ?? before?.dezarudAgentId,
    slug: before?.slug ?? freeSlug(content.title, name => isTaken(name) || rules.get(name) !== undefined),
    revision: (before?.revision ?? 0) + 1,
    createdAt: before?.createdAt ?? Date.now(),
  }
  const receipt = {
    status: 'complete',
    request_id: requestId,
    rule: {
      slug: rule.slug,
      revision: String(rule.revision),
      trigger_condition: rule.triggerCondition,
      run_mode: rule.runMode,
      execution_kind: isQuickRule(rule) ? 'quick_action' : 'agent',
    },
  }
  store.transaction(() => {
    rules.set(rule.slug, rule)
    receipts.set(requestId, receipt)
    // A rule runs either on a schedule or when mail arrives.
    if (rule.runMode === 'auto_execute') schedules.delete(rule.slug)
  })
  return json(receipt)
}

export const readReceipt = (store: UserStore, requestId: string): Answer => {
  const receipt = store.of(ruleReceipts).get(requestId)
  return receipt
    ? json(receipt)
    : ruleRefusal(404, 'receipt_not_found', 'Nothing was committed under this id')
}

export const ruleRefusal = (status: number, code: string, message: string): Answer =>
  json({ detail: { code, message } }, status)

const freeSlug = (title: string, isTaken: (slug: string) => boolean): string => {
  const words = title
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '')
  const base = words || 'rule'
  let slug = base
  for (let number = 2; isTaken(slug); number++) slug = `${base}-${number}`
  return slug
}
