// What the user is told of the rule that a conversation creates or changes: how far it is saved, what it does, and what of
// that cannot be taken back.

import { draftHasExecution, type EmailRuleDraft } from './rule-draft.ts'
import type { RuleStep } from './rule-steps.ts'
import type { EmailRuleTarget } from './seed-lines.ts'

export type RuleSaveState = Readonly<{
  draft: EmailRuleDraft | null
  /** The rule that is changed. A new one has none. */
  target: EmailRuleTarget | null
  saving: boolean
  /** The agent is answering. */
  updating: boolean
  /** The change differs from what is saved. */
  dirty: boolean
  saved: boolean
  /** The user has asked the agent for another version. */
  requested: boolean
  /** The new rule differs from what was saved of it. */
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

/** The keys are those of messages. */
export const describeRuleStatus = (state: RuleSaveState) => {
  const { draft, commitStatus } = state
  return {
    statusKey: findStatusKey(state),
    savedNoticeKey: findSavedNoticeKey(state),
    commitErrorKey: (commitStatus && COMMIT_ERRORS[commitStatus]) ?? null,
    savedAsShown: commitStatus === 'saved_enabled' || commitStatus === 'saved_on_demand',
    newRuleComplete: draft !== null && draft.name !== '' && draft.when !== '' && draftHasExecution(draft),
    quickActionList: listQuickActions(draft),
    risks: listRisks(draft),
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

/** In the agent's words where it has found any. */
const listQuickActions = (draft: EmailRuleDraft | null): readonly string[] => {
  if (!draft) return []
  const { quickActions = [], actions } = draft
  if (quickActions.length > 0) return quickActions
  return actions.length > 0 ? actions : stepsOf(draft).map(({ action }) => action)
}

/** An agent run carries out none of the steps. */
const listRisks = (draft: EmailRuleDraft | null): readonly Risk[] =>
  !draft || draft.runtime === 'agent'
    ? []
    : stepsOf(draft).flatMap(step => {
        if (step.action === 'forward') return { key: `${KEYS}.ruleRiskForward`, to: step.to.join(', ') }
        if (step.action !== 'delete') return []
        return { key: `${KEYS}.${step.permanent ? 'ruleRiskDeletePermanent' : 'ruleRiskDelete'}` }
      })
