// Changes an existing rule after the user has confirmed the agent's proposal. Before that, the conversation has to know the
// current state of the rule.

import { useEventBus } from '@vueuse/core'
import { computed, ref, shallowRef, watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import type { RuleRunMode } from '#shared/types/email-rules.ts'
import { onOneLine } from '../../context/anchors.ts'
import { commitRuleEdit, type RuleEditServer } from '../../rules/commit-edit.ts'
import { type RuleBaseline, type RuleEditState, watchRuleBaseline } from '../../rules/edit-baseline.ts'
import { readLiveRule } from '../../rules/live-rule.ts'
import { sameRuleBody } from '../../rules/rule-definition.ts'
import type { EmailRuleDraft } from '../../rules/rule-draft.ts'
import { readPendingCommit, rememberPendingCommit } from '../../rules/saved-rule.ts'
import type { EmailRuleTarget } from '../../rules/seed-lines.ts'

type Conversation = Pick<RuleEditState, 'target' | 'messages' | 'loadingHistory'> &
  Readonly<{
    draft: () => EmailRuleDraft | null
    /** The id of the conversation's project. Empty until there is one, and then no mail rule can be saved. */
    scope: () => string
    /** True for a new conversation, whose first message contains the current rule. */
    isNew: boolean
    /** Whether the user can save now. */
    canSave: () => boolean
  }>

/**
 * "unread": the current state of the rule could not be read. "enable_failed": the rule is saved but no longer runs
 * automatically.
 */
export type RuleEditProblem = 'conflict' | 'gone' | 'unread' | 'enable_failed' | 'error'

export const useRuleEditing = (conversation: Conversation) => {
  const { target, draft, scope, isNew, canSave, messages, loadingHistory } = conversation
  const pending = shallowRef<RuleBaseline | null>(null)
  const ready = ref(false)
  const savedBody = ref<string | null>(null)
  const savedWhen = ref<string | null>(null)
  const savedRevision = ref<string | null>(null)
  const savedName = ref('')
  const saved = ref(false)
  const saving = ref(false)
  const failed = ref(false)
  const refusal = ref<'conflict' | 'gone' | null>(null)
  /** The last save has succeeded, but the rule no longer runs automatically. */
  const isDisabled = ref(false)
  /** Null to keep the rule's current mode. */
  const runModeToRestore = ref<RuleRunMode | null>(null)

  // --- The current state of the rule
  const reset = (): void => {
    for (const flag of [ready, saved, failed, isDisabled]) flag.value = false
    for (const text of [savedBody, savedWhen, savedRevision]) text.value = null
    savedName.value = target.value?.name ?? ''
    pending.value = null
    refusal.value = null
    runModeToRestore.value = null
  }

  const readings = ref(0)
  watch(
    [target, readings],
    async ([rule, reading], _before, onCleanup) => {
      reset()
      if (!rule) return
      if (isNew && reading === 0) {
        pending.value = rule
        return
      }
      let isCurrent = true
      onCleanup(() => {
        isCurrent = false
      })
      const live = await readLiveRule(rule)
      if (!isCurrent) return
      if (typeof live === 'string') {
        failed.value = true
        return
      }
      const { body, skill } = live
      if (skill) savedName.value = skill.displayName
      pending.value = { body, when: skill?.triggerSummary ?? rule.when, revision: skill?.revision ?? null }
    },
    { immediate: true },
  )
  // Another view of the same conversation can have saved the rule.
  const changes = useEventBus<string>('changedRule')
  changes.on(slug => {
    if (slug === target.value?.slug && !saving.value) readings.value++
  })
  watchRuleBaseline({
    pending,
    target,
    ready,
    loadingHistory,
    messages,
    body: savedBody,
    when: savedWhen,
    revision: savedRevision,
    saved,
    error: failed,
  })

  // --- What saving would change
  const savedCondition = (rule: EmailRuleTarget): string => savedWhen.value ?? rule.when
  /** A proposal can leave out the condition, and the rule then keeps its own. Without any, it could apply to all mail. */
  const conditionOf = (rule: EmailRuleTarget, change: EmailRuleDraft): string =>
    change.when || savedCondition(rule)

  const dirty = computed(() => {
    const [rule, change] = [target.value, draft()]
    if (!rule || !change?.body || !ready.value) return false
    if (!sameRuleBody(rule, change.body, savedBody.value ?? rule.body)) return true
    if (rule.source !== 'email') return false
    if (!isSameCondition(conditionOf(rule, change), savedCondition(rule))) return true
    return Boolean(savedRevision.value && change.name) && change.name !== savedName.value.trim()
  })

  const commitRuleChanges = async (
    rule: EmailRuleTarget,
    revision: string,
    change: EmailRuleDraft,
    body: string,
  ): Promise<boolean> => {
    const { name: title } = change
    const when = conditionOf(rule, change)
    const outcome = await commitRuleEdit(RULE_SERVER, {
      target: rule,
      revision,
      title,
      when,
      body,
      scope: scope(),
      pendingRequestId: readPendingCommit(scope()),
      runMode: runModeToRestore.value ?? undefined,
    })
    if (outcome.kind === 'unknown') rememberPendingCommit(scope(), outcome.requestId)
    else if (outcome.kind !== 'conflict' && outcome.kind !== 'error') rememberPendingCommit(scope(), null)
    switch (outcome.kind) {
      case 'saved':
        savedBody.value = body
        savedWhen.value = when
        savedRevision.value = outcome.revision
        savedName.value = title || rule.name
        runModeToRestore.value = null
        return true
      case 'enable_failed':
        savedRevision.value = outcome.revision
        runModeToRestore.value = 'auto_execute'
        isDisabled.value = true
        return false
      case 'conflict':
      case 'gone':
        refusal.value = outcome.kind
        return false
      case 'unknown':
      case 'error':
        return false
    }
  }

  /** Saves a skill of the agent, or a mail rule without revisions. */
  const saveDefinition = async (
    rule: EmailRuleTarget,
    change: EmailRuleDraft,
    body: string,
  ): Promise<boolean> => {
    const { slug, ownerDorovId, source } = rule
    const originalBody = savedBody.value ?? rule.body
    // If an earlier save failed only at the condition, the text is already saved.
    if (!sameRuleBody(rule, body, originalBody)) {
      const edit = { slug, ownerDorovId, body, originalBody }
      const answer = await callMain(main => main.nativeAgent?.skillEdit(edit))
      if (!answer.success) {
        // A text that was changed elsewhere is never overwritten, however often the user tries.
        const live = await readLiveRule(rule)
        const isOurs = (text: string) => [originalBody, body].some(known => sameRuleBody(rule, text, known))
        if (typeof live !== 'string' && !isOurs(live.body)) refusal.value = 'conflict'
        return false
      }
      savedBody.value = body
    }
    const when = conditionOf(rule, change)
    if (source === 'email' && !isSameCondition(when, savedCondition(rule))) {
      const trigger = { slug, triggerSummary: when }
      const answer = await callMain(main => main.emailBrain?.setSkillTrigger(trigger))
      if (!answer.success) return false
      savedWhen.value = when
    }
    return true
  }

  return {
    saving,
    saved,
    dirty,
    problem: computed((): RuleEditProblem | null => {
      if (refusal.value || !failed.value) return refusal.value
      if (!ready.value) return pending.value ? 'conflict' : 'unread'
      return isDisabled.value ? 'enable_failed' : 'error'
    }),
    readAgain: (): void => void readings.value++,

    /** Returns false when saving has failed. */
    async saveRuleChanges(): Promise<boolean> {
      const [rule, change] = [target.value, draft()]
      if (!rule || !change?.body || !dirty.value || saving.value || !canSave()) return true
      saving.value = true
      failed.value = false
      isDisabled.value = false
      refusal.value = null
      try {
        const revision = rule.source === 'email' && savedRevision.value
        const isSaved = revision
          ? await commitRuleChanges(rule, revision, change, change.body)
          : await saveDefinition(rule, change, change.body)
        if (isSaved) {
          saved.value = true
          changes.emit(rule.slug)
        } else failed.value = true
        return isSaved
      } finally {
        saving.value = false
      }
    },
  }
}

const RULE_SERVER: RuleEditServer = {
  async commitRule(rule) {
    const answer = await callMain(main => main.emailBrain?.commitRule(rule))
    return answer.success ? answer.data : null
  },
  async readRunMode(slug) {
    const skills = await callMain(main => main.emailBrain?.getSkills())
    if (!skills.success) return null
    const skill = skills.data.find(one => one.slug === slug)
    if (!skill) return 'missing'
    return skill.autoExecute ? 'auto_execute' : 'on_demand'
  },
  async enableAutoExecute(slug) {
    const change = { slug, autoExecute: true }
    return (await callMain(main => main.emailBrain?.setSkillAutoExecute(change))).success
  },
}

/** Ignores line breaks, because a proposal writes the condition on one line. */
const isSameCondition = (one: string, other: string): boolean =>
  onOneLine(one).trim() === onOneLine(other).trim()
