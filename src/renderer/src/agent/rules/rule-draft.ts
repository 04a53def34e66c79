// The rule that the agent proposes in a conversation: a block of JSON in one of its messages.

import { EMAIL_RULE_FENCE } from '#shared/agent/rule-formats.ts'
import { parseJson, recordOf } from '#shared/outside-values.ts'
import {
  firstOf,
  isTextList,
  omitUndefined,
  stringsIn,
  trimmedText,
  wireList,
  wordOf,
} from '#shared/read-fields.ts'
import { onOneLine } from '../context/anchors.ts'
import {
  parseRuleQuickAction,
  parseRuleQuickSteps,
  type RuleQuickAction,
  type RuleStep,
} from './rule-steps.ts'

export type EmailRuleDraft = Readonly<{
  name: string
  /** The condition, in words. */
  when: string
  /** What the rule does, in words. */
  actions: readonly string[]
  /** "quick" needs no agent. */
  runtime?: (typeof RUNTIMES)[number]
  /** Labels of what it does without the agent. */
  quickActions?: readonly string[]
  /** What the agent has to do. */
  agentPrompt?: string
  quickAction?: RuleQuickAction
  /** Never beside `quickAction`. */
  quickSteps?: readonly RuleStep[]
  /** The complete definition, which the agent writes when it changes a rule. */
  body?: string
}>

type Demands = Readonly<{
  /** Takes a rule without a name, a condition or anything to do. */
  allowEmpty: boolean
  requireBody?: boolean
}>

const RUNTIMES = ['quick', 'agent'] as const

/**
 * Ends before the next line that begins with a fence: no JSON holds such a line, and a block that was never closed takes
 * nothing of the next one.
 */
const SNAPSHOT_BLOCK = new RegExp(
  `(?:^|\\n)[ \\t]*${EMAIL_RULE_FENCE}\\s*(\\{[^]*?)(?=\\n[ \\t]*\`\`\`)`,
  'g',
)

/**
 * What a message proposes. The definition of a rule that is changed says all there is to say, so that rule needs neither a
 * condition nor a name here: one that only runs on demand has no condition.
 */
export const parseEmailRuleDraft = (message: string, isEdit: boolean): EmailRuleDraft | null =>
  parseSnapshot(message, { allowEmpty: isEdit, requireBody: isEdit })

/** The last good one. */
export const parseSnapshot = (
  message: string,
  { allowEmpty, requireBody = false }: Demands,
): EmailRuleDraft | null => {
  const blocks = [...message.matchAll(SNAPSHOT_BLOCK)].toReversed()
  for (const [, json = ''] of blocks) {
    const draft = readDraft(parseJson(json))
    if (!draft || (requireBody && !draft.body?.trim())) continue
    if (allowEmpty || (draft.name && draft.when && draftHasExecution(draft))) return draft
  }
  return null
}

/** Whether the rule would do anything: only what its runtime uses counts. */
export const draftHasExecution = (draft: EmailRuleDraft): boolean => {
  const { actions, quickActions, runtime, agentPrompt, quickAction, quickSteps } = draft
  if (actions.length > 0 || quickActions) return true
  return Boolean(runtime === 'agent' ? agentPrompt : (quickAction ?? quickSteps))
}

const readDraft = (value: unknown): EmailRuleDraft | undefined => {
  const snapshot = recordOf(value)
  const { name, when, actions, runtime, body } = snapshot
  if (typeof name !== 'string' || typeof when !== 'string' || !isTextList(actions)) return undefined
  const quickActions = filledTexts(wireList(firstOf(snapshot, 'quick_actions', 'quickActions')))
  return omitUndefined({
    name: name.trim(),
    when: normalizeTriggerDraft(when),
    actions: filledTexts(actions),
    runtime: wordOf(RUNTIMES, runtime),
    quickActions: quickActions.length > 0 ? quickActions : undefined,
    agentPrompt: trimmedText(firstOf(snapshot, 'agent_prompt', 'agentPrompt')),
    ...readExecution(firstOf(snapshot, 'quick_action', 'quickAction')),
    body: typeof body === 'string' ? body : undefined,
  })
}

const readExecution = (raw: unknown): Pick<EmailRuleDraft, 'quickAction' | 'quickSteps'> => {
  const quickAction = parseRuleQuickAction(Array.isArray(raw) && raw.length === 1 ? raw[0] : raw)
  if (quickAction) return { quickAction }
  const quickSteps = parseRuleQuickSteps(raw)
  return quickSteps ? { quickSteps } : {}
}

/** The server keeps a condition as one line. */
const normalizeTriggerDraft = (when: string): string => onOneLine(when).trim()

const filledTexts = (list: readonly unknown[]): readonly string[] =>
  stringsIn(list).flatMap(text => text.trim() || [])
