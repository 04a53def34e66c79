// Saves the new rule of a conversation. Anything that the user confirms later in the same conversation changes that rule,
// even after a restart or when an answer of the server was lost.

import { useEventBus } from '@vueuse/core'
import { computed, ref, shallowRef, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { useDezarudAgentFeature } from '#renderer/core/dezarud-agent-feature.ts'
import { ruleCommitRequestId } from '#shared/agent/rule-commit-id.ts'
import { digestOf } from '#shared/digest.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type { EmailSkill } from '#shared/types/email-brain.ts'
import type { RuleCommitParams, RuleRunMode } from '#shared/types/email-rules.ts'
import { buildRuleActionBody } from '../../rules/rule-body.ts'
import type { EmailRuleDraft } from '../../rules/rule-draft.ts'
import type { RuleCommitStatus } from '../../rules/rule-status.ts'
import {
  forgetSavedRule,
  readPendingCommit,
  readSavedRule,
  rememberPendingCommit,
  rememberSavedRule,
  type SavedRuleRecord,
} from '../../rules/saved-rule.ts'
import type { RuleAgentSelection } from '../../rules/seed-lines.ts'

type CommitFailure = Exclude<RuleCommitStatus, 'saved_enabled' | 'saved_on_demand'>

type Conversation = Readonly<{
  draft: () => EmailRuleDraft | null
  /** The id of the conversation's project. Empty until there is one, and then nothing can be saved. */
  scope: () => string
  /** The agent that the user has chosen to run the rule. */
  agent: () => RuleAgentSelection | null
  /** Whether the user can save now. */
  canSave: () => boolean
}>

/** The statuses with which the server reports that it no longer has the rule. */
const GONE_STATUSES: readonly unknown[] = [404, 410]

export const useNewRule = ({ draft, scope, agent, canSave }: Conversation) => {
  const { enabled: isAgentFeatureOn } = useDezarudAgentFeature()
  const savedRule = shallowRef<SavedRuleRecord | null>(null)
  const committingMode = ref<RuleRunMode | null>(null)
  /** The failure of the last attempt, and the draft that it was for. */
  const failure = shallowRef<Readonly<{ draftKey: string; status: CommitFailure }> | null>(null)

  const refreshRunMode = async (): Promise<void> => {
    const saved = savedRule.value
    if (!saved) return
    const skills = await callMain(main => main.emailBrain?.getSkills())
    if (!skills.success || savedRule.value !== saved || committingMode.value) return
    savedRule.value = withCurrentRunMode(saved, skills.data)
  }
  watch(
    scope,
    project => {
      savedRule.value = readSavedRule(project)
      void refreshRunMode()
    },
    { immediate: true, flush: 'sync' },
  )
  whenServersAnswerAgain(() => void refreshRunMode())

  // The conversation can be open in two views, which must not create a rule each.
  const changes = useEventBus<Readonly<{ scope: string; record: SavedRuleRecord | null }>>('savedRule')
  changes.on(changed => {
    if (changed.scope === scope()) savedRule.value = changed.record
  })
  const keep = (record: SavedRuleRecord | null): void => {
    savedRule.value = record
    changes.emit({ scope: scope(), record })
  }

  const remember = (record: SavedRuleRecord): void => {
    rememberSavedRule(scope(), record)
    keep(record)
  }
  const forget = (): void => {
    forgetSavedRule(scope())
    keep(null)
  }

  const switchRunMode = async (saved: SavedRuleRecord, runMode: RuleRunMode) => {
    const { slug, revision, draftKey } = saved
    const change = { slug, autoExecute: runMode === 'auto_execute' }
    const answer = await callMain(main => main.emailBrain?.setSkillAutoExecute(change))
    if (answer.success) remember({ slug, revision, draftKey, runMode })
    return answer
  }

  const commit = async (
    rule: EmailRuleDraft,
    runMode: RuleRunMode,
    mayCreateAgain = true,
  ): Promise<CommitFailure | null> => {
    const executor = agent()
    if (executor && !isAgentFeatureOn.value) return 'agent_disabled'
    const draftKey = keyOf(rule)
    const saved = savedRule.value
    const commitAsNew = (): Promise<CommitFailure | null> => {
      forget()
      return commit(rule, runMode, false)
    }

    if (saved?.draftKey === draftKey) {
      if (saved.runMode === runMode && !saved.unconfirmed) return null
      const answer = await switchRunMode(saved, runMode)
      if (answer.success) return null
      if (mayCreateAgain && GONE_STATUSES.includes(answer.error.status)) return commitAsNew()
      return runMode === 'auto_execute' ? 'enable_failed' : 'error'
    }

    const params: RuleCommitParams = omitUndefined({
      title: rule.name,
      triggerCondition: rule.when,
      actionBodyMd: buildRuleActionBody(rule).body,
      dezarudAgentId: executor?.id,
      runMode,
      // If the same commit is repeated, the server only confirms the rule that has been deleted since. A new scope makes it
      // another commit.
      idempotencyScope: mayCreateAgain ? scope() : `${scope()}:${crypto.randomUUID()}`,
      slug: saved?.slug,
      expectedRevision: saved?.revision,
      pendingRequestId: readPendingCommit(scope()),
    })
    // Stored before the request, because the application can end before the answer arrives.
    if (!params.pendingRequestId) rememberPendingCommit(scope(), ruleCommitRequestId(params))
    const answer = await callMain(main => main.emailBrain?.commitRule(params))
    if (!answer.success) return 'error'
    const outcome = answer.data
    switch (outcome.kind) {
      case 'saved': {
        const { slug, revision, runMode: confirmedMode } = outcome.receipt
        rememberPendingCommit(scope(), null)
        remember({ slug, revision, runMode: confirmedMode, draftKey })
        return null
      }
      case 'enable_failed':
        if (!outcome.slug) return 'error'
        rememberPendingCommit(scope(), null)
        remember({ slug: outcome.slug, revision: outcome.revision, runMode: 'on_demand', draftKey })
        return 'enable_failed'
      case 'unknown': {
        const { slug, revision = saved?.revision ?? '', requestId } = outcome
        if (slug)
          remember({
            slug,
            revision,
            runMode: saved?.runMode ?? 'on_demand',
            draftKey: '',
            unconfirmed: true,
          })
        if (requestId) rememberPendingCommit(scope(), requestId)
        return 'error'
      }
      case 'rule_gone':
        rememberPendingCommit(scope(), null)
        if (mayCreateAgain) return commitAsNew()
        forget()
        return 'error'
      case 'conflict':
        return 'conflict'
      case 'rejected':
        // Nothing is left to find out about this request. An earlier one may still be open.
        if (!params.pendingRequestId) rememberPendingCommit(scope(), null)
        return 'error'
    }
  }

  const draftKey = computed(() => {
    const rule = draft()
    return rule && keyOf(rule)
  })
  /** Whether the server has exactly this draft. */
  const isSettled = computed(() => savedRule.value !== null && savedRule.value.draftKey === draftKey.value)
  const commitStatus = computed((): RuleCommitStatus | null => {
    if (failure.value?.draftKey === draftKey.value) return failure.value?.status ?? null
    if (!isSettled.value) return null
    return savedRule.value?.runMode === 'auto_execute' ? 'saved_enabled' : 'saved_on_demand'
  })

  return {
    draftKey,
    savedRule,
    committingMode,
    isSettled,
    commitStatus,
    /** Part of the rule is saved, but not in the state that the user wants. */
    commitStale: computed(() => savedRule.value !== null && !isSaved(commitStatus.value)),

    /** Returns false when saving has failed. */
    async commitNewRule(runMode: RuleRunMode): Promise<boolean> {
      const rule = draft()
      if (!rule || committingMode.value || !scope() || !canSave()) return true
      committingMode.value = runMode
      failure.value = null
      try {
        const status = await commit(rule, runMode)
        if (status) failure.value = { draftKey: keyOf(rule), status }
        return !status
      } finally {
        committingMode.value = null
      }
    },
  }
}

const isSaved = (status: RuleCommitStatus | null): boolean =>
  status === 'saved_enabled' || status === 'saved_on_demand' || status === 'enable_failed'

/**
 * Updates the record to the state on the server: the user may have disabled or deleted the rule in the list of skills, or on
 * another device.
 */
const withCurrentRunMode = (saved: SavedRuleRecord, skills: readonly EmailSkill[]): SavedRuleRecord => {
  const skill = skills.find(({ slug }) => slug === saved.slug)
  // The next save still names the rule. Only its answer tells reliably whether the rule is gone, so that no second one is
  // created.
  if (!skill) return { ...saved, draftKey: '' }
  return { ...saved, runMode: skill.autoExecute ? 'auto_execute' : 'on_demand' }
}

/** Identifies a rule by the content that the server stores, regardless of the text around it. */
const keyOf = (rule: EmailRuleDraft): string => {
  const content = JSON.stringify([rule.name, rule.when, buildRuleActionBody(rule).body])
  return digestOf(content).toBase64({ alphabet: 'base64url' })
}
