// Reads the rule that the agent proposes, from a block of JSON in one of its messages.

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
  /** The condition in words. */
  when: string
  /** What the rule does, in words. */
  actions: readonly string[]
  /** "quick" runs without the agent. */
  runtime?: (typeof RUNTIMES)[number]
  /** Labels for the actions that run without the agent. */
  quickActions?: readonly string[]
  /** The instructions for the agent. */
  agentPrompt?: string
  quickAction?: RuleQuickAction
  /** Never used together with `quickAction`. */
  quickSteps?: readonly RuleStep[]
  /** The complete definition. The agent writes it when it changes an existing rule. */
  body?: string
}>

type Demands = Readonly<{
  /** Accepts a rule without a name, a condition or any action. */
  allowEmpty: boolean
  requireBody?: boolean
}>

const RUNTIMES = ['quick', 'agent'] as const

/**
 * Ends before the next line that begins with a fence. JSON never contains such a line, and an unclosed block must not include
 * the next one.
 */
const SNAPSHOT_BLOCK = new RegExp(
  `(?:^|\\n)[ \\t]*${EMAIL_RULE_FENCE}\\s*(\\{[^]*?)(?=\\n[ \\t]*\`\`\`)`,
  'g',
)

/**
 * Reads the proposal in a message. A changed rule needs neither a name nor a condition here, because its definition contains
 * everything, and a rule that runs on demand has no condition.
 */
export const parseEmailRuleDraft = (message: string, isEdit: boolean): EmailRuleDraft | null =>
  parseSnapshot(message, { allowEmpty: isEdit, requireBody: isEdit })

/** Returns the last valid proposal. */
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

/** Whether the rule would do anything. Counts only the actions that its runtime uses. */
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

/** The server stores a condition on one line. */
const normalizeTriggerDraft = (when: string): string => onOneLine(when).trim()

const filledTexts = (list: readonly unknown[]): readonly string[] =>
  stringsIn(list).flatMap(text => text.trim() || [])
