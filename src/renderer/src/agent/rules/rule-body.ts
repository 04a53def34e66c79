// Writes the text that the server stores for a new rule. It contains either a block that the server carries out itself, or
// instructions for the agent.

import { QUICK_ACTION_FENCE } from '#shared/agent/rule-formats.ts'
import { onOneLine } from '../context/anchors.ts'
import { disableActionBlocks } from './action-blocks.ts'
import type { EmailRuleDraft } from './rule-draft.ts'
import type { RuleQuickAction, RuleStep } from './rule-steps.ts'

export type RuleActionBody = Readonly<{
  body: string
  quickAction?: RuleQuickAction
  quickSteps?: readonly RuleStep[]
}>

export const buildRuleActionBody = (draft: EmailRuleDraft): RuleActionBody => {
  const { actions, quickActions = [], runtime, agentPrompt = '', quickAction, quickSteps = [] } = draft
  const summary = actions.length > 0 ? actions : quickActions
  if (runtime !== 'agent' && quickSteps.length > 0)
    return { body: blockWithSummary(quickSteps, summary), quickSteps }
  if (runtime !== 'agent' && quickAction)
    return { body: blockWithSummary([quickAction], summary), quickAction }
  if (runtime === 'agent' && agentPrompt.trim()) return { body: disableActionBlocks(agentPrompt.trim()) }
  return { body: `For the matching email:\n${bulletList(summary)}` }
}

const blockWithSummary = (steps: readonly RuleStep[], summary: readonly string[]): string =>
  `${stepListBlock(steps)}\n\n${bulletList(summary.length > 0 ? summary : steps.map(({ action }) => action))}`

/** Uses a list even for a single step. */
export const stepListBlock = (steps: readonly RuleStep[]): string =>
  [QUICK_ACTION_FENCE, ...steps.flatMap(stepLines), '```'].join('\n')

/** Writes names and addresses as JSON texts, so that none of them can end its line. */
const stepLines = (step: RuleStep): readonly string[] => [
  `- action: ${step.action}`,
  ...('permanent' in step ? ['  permanent: true'] : []),
  ...('folder' in step ? [`  folder: ${JSON.stringify(step.folder)}`] : []),
  ...('label' in step ? [`  label: ${JSON.stringify(step.label)}`] : []),
  ...('to' in step ? ['  to:', ...step.to.map(address => `    - ${JSON.stringify(address)}`)] : []),
]

const bulletList = (entries: readonly string[]): string =>
  entries.map(entry => `- ${disableActionBlocks(onOneLine(entry))}`).join('\n')
