// Describes the state of a rule for the user: whether it is saved, what it does, and which actions cannot be undone.

import { readActionBlocks } from './action-blocks.ts'
import { draftHasExecution, type EmailRuleDraft } from './rule-draft.ts'
import type { RuleStep } from './rule-steps.ts'
import type { EmailRuleTarget } from './seed-lines.ts'

export type RuleSaveState = Readonly<{
  draft: EmailRuleDraft | null
  /** The existing rule that is being changed. Null for a new rule. */
  target: EmailRuleTarget | null
  saving: boolean
  /** The agent is answering. */
  updating: boolean
  /** The change differs from the saved rule. */
  dirty: boolean
  saved: boolean
  /** The user has asked the agent for another version. */
  requested: boolean
  /** The new rule differs from its saved version. */
  commitStale: boolean
  commitStatus: RuleCommitStatus | null
}>

export type RuleCommitStatus =
  'saved_enabled' | 'saved_on_demand' | 'enable_failed' | 'agent_disabled' | 'conflict' | 'error'

type Risk = Readonly<{ key: string; to?: string }>

const KEYS = 'emailbrain.skills'

const COMMIT_ERRORS: Partial<Readonly<Record<RuleCommitStatus, string>>> = {
  agent_disabled: `${KEYS}.automationAgentDisabled`,
  enable_failed: `${KEYS}.ruleEnableFailed`,
  conflict: `${KEYS}.ruleSaveConflict`,
  error: `${KEYS}.ruleSaveFailed`,
}

/** All keys are keys of messages. */
export const describeRuleStatus = (state: RuleSaveState) => {
  const { draft, commitStatus } = state
  const storedSteps = readStoredSteps(state)
  return {
    statusKey: findStatusKey(state),
    savedNoticeKey: findSavedNoticeKey(state),
    commitErrorKey: (commitStatus && COMMIT_ERRORS[commitStatus]) ?? null,
    savedAsShown: commitStatus === 'saved_enabled' || commitStatus === 'saved_on_demand',
    newRuleComplete: draft !== null && draft.name !== '' && draft.when !== '' && draftHasExecution(draft),
    quickActionList: listQuickActions(draft, storedSteps),
    risks: listRisks(draft, storedSteps),
  }
}

const findStatusKey = (state: RuleSaveState): string => {
  if (state.saving) return `${KEYS}.ruleSaving`
  if (state.updating) return `${KEYS}.previewUpdating`
  if (!state.target) return findNewRuleKey(state)
  if (state.dirty) return `${KEYS}.unsavedChanges`
  return state.saved ? `${KEYS}.changesSaved` : `${KEYS}.existingRule`
}

const findNewRuleKey = ({ commitStale, commitStatus, requested }: RuleSaveState): string => {
  if (commitStale) return `${KEYS}.unsavedChanges`
  if (commitStatus === 'saved_enabled') return `${KEYS}.ruleSavedEnabled`
  if (commitStatus === 'saved_on_demand' || commitStatus === 'enable_failed')
    return `${KEYS}.ruleSavedOnDemand`
  return requested && !commitStatus ? `${KEYS}.previewRequested` : `${KEYS}.previewDraft`
}

const findSavedNoticeKey = (state: RuleSaveState): string | null => {
  const { saving, target, saved, dirty, commitStale, commitStatus } = state
  if (saving) return null
  if (target) return saved && !dirty ? `${KEYS}.changesSaved` : null
  if (commitStale) return null
  if (commitStatus === 'saved_enabled') return `${KEYS}.ruleSavedEnabled`
  return commitStatus === 'saved_on_demand' ? `${KEYS}.ruleSavedOnDemand` : null
}

const stepsOf = ({ quickSteps, quickAction }: EmailRuleDraft): readonly RuleStep[] =>
  quickSteps ?? (quickAction ? [quickAction] : [])

/** Returns no steps if the agent runs the rule. */
const carriedOutSteps = (draft: EmailRuleDraft): readonly RuleStep[] =>
  draft.runtime === 'agent' ? [] : stepsOf(draft)

/**
 * Reads the steps that the server would carry out for a changed rule. Its whole text is stored as the agent has written it,
 * whatever else the proposal says.
 */
const readStoredSteps = ({ draft, target }: RuleSaveState): ReturnType<typeof readActionBlocks> =>
  target && draft?.body ? readActionBlocks(draft.body) : []

/** Lists the actions in the agent's words if there are any, and adds every step that the agent has not mentioned. */
const listQuickActions = (
  draft: EmailRuleDraft | null,
  storedSteps: readonly (RuleStep | null)[],
): readonly string[] => {
  if (!draft) return []
  const { quickActions = [], actions } = draft
  const named = new Set(carriedOutSteps(draft).map(step => JSON.stringify(step)))
  const unnamed = storedSteps.flatMap(step => (step && !named.has(JSON.stringify(step)) ? step.action : []))
  const words = quickActions.length > 0 ? quickActions : actions
  return [...(words.length > 0 ? words : stepsOf(draft).map(({ action }) => action)), ...unnamed]
}

const listRisks = (
  draft: EmailRuleDraft | null,
  storedSteps: readonly (RuleStep | null)[],
): readonly Risk[] => {
  const steps = [...(draft ? carriedOutSteps(draft) : []), ...storedSteps]
  const risks = steps.flatMap(step => riskOf(step) ?? [])
  return [...new Map(risks.map(risk => [JSON.stringify(risk), risk])).values()]
}

const riskOf = (step: RuleStep | null): Risk | undefined => {
  if (!step) return { key: `${KEYS}.ruleRiskUnread` }
  if (step.action === 'forward') return { key: `${KEYS}.ruleRiskForward`, to: step.to.join(', ') }
  if (step.action !== 'delete') return undefined
  return { key: `${KEYS}.${step.permanent ? 'ruleRiskDeletePermanent' : 'ruleRiskDelete'}` }
}
