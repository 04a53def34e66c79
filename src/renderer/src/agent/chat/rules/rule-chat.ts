// A conversation in which the user creates or changes a rule for their mail. The agent only makes proposals: the card below
// the conversation shows the latest one, and saves it when the user confirms.

import { computed, onScopeDispose, proxyRefs, ref, shallowRef, watch } from 'vue'
import { useEmailBrainStore } from '#renderer/brain/brain-store.ts'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { EMAIL_RULE_FENCE, RULE_CATALOG_MARKER } from '#shared/agent/rule-formats.ts'
import { useNativeAgentShellStore } from '../../agent-shell-store.ts'
import { useEmailAutomations } from '../../automations-switch.ts'
import { deriveOnce } from '../../blocks/derive-once.ts'
import { parseEmailRuleDraft } from '../../rules/rule-draft.ts'
import type { RuleCommitStatus, RuleSaveState } from '../../rules/rule-status.ts'
import { parseEmailRuleAgent, parseEmailRuleTarget } from '../../rules/seed-lines.ts'
import type { AgentMessage } from '../../session/types.ts'
import type { ChatContext } from '../chat-context.ts'
import { useNewRule } from './rule-commit.ts'
import { type RuleEditProblem, useRuleEditing } from './rule-editing.ts'
import { useRulePreview } from './rule-preview.ts'

/** The buttons on the card. "save" stores a new rule that runs only when the user starts it. */
export type RuleChoice = 'enable' | 'save' | 'revise'

type RuleChatContext = Pick<
  ChatContext,
  'inputs' | 'projectId' | 'firstPrompt' | 'scrollToEnd' | 'composer'
> &
  Readonly<{
    conversation: Pick<
      ChatContext['conversation'],
      | 'messages'
      | 'busy'
      | 'loadingHistory'
      | 'executionBlocked'
      | 'hasOlderMessages'
      | 'loadOlderMessages'
      | 'send'
    >
  }>

export type RuleChat = ReturnType<typeof useRuleChat>

const REVISION_REQUEST =
  'Please help me revise this draft. Ask what I want to change. The app saves the rule only when I confirm it again, updating the same automation — do not save, install or enable anything yourself.'

const hasDraft = deriveOnce(
  ({ role, content }: AgentMessage) => role === 'assistant' && content.includes(EMAIL_RULE_FENCE),
)

const draftOf = deriveOnce((message: AgentMessage, isEdit: boolean) =>
  hasDraft(message) ? parseEmailRuleDraft(message.content, isEdit) : null,
)

export const useRuleChat = ({
  inputs,
  conversation,
  projectId,
  firstPrompt,
  scrollToEnd,
  composer,
}: RuleChatContext) => {
  const { messages, busy, loadingHistory, executionBlocked, hasOlderMessages } = conversation
  const shell = useNativeAgentShellStore()
  const brain = useEmailBrainStore()
  const { automationsEnabled } = useEmailAutomations()
  const scope = (): string => projectId.value ?? ''

  // --- What the conversation is about
  const { projectId: resumedProject, seed: ownSeed = '', embedded } = inputs
  const seed = computed(() => (resumedProject ? firstPrompt.value : ownSeed))
  const target = computed(() => parseEmailRuleTarget(seed.value))
  const agent = computed(() => (target.value ? null : parseEmailRuleAgent(seed.value)))
  const isRuleChat = computed(() => target.value !== null || seed.value.includes(RULE_CATALOG_MARKER))
  const draft = computed(() => {
    if (!isRuleChat.value) return null
    const isEdit = target.value !== null
    const proposal = messages.value.findLast(message => draftOf(message, isEdit))
    return proposal ? draftOf(proposal, isEdit) : null
  })
  const isOffered = computed(() => automationsEnabled.value && isRuleChat.value)

  // The server sends the beginning of a long conversation as a summary, which does not say whether it is about a rule. So
  // older messages are loaded until the beginning is there.
  const firstKnownId = computed(() => {
    if (isRuleChat.value || loadingHistory.value || !hasOlderMessages.value) return null
    return messages.value.some(message => hasDraft(message)) ? messages.value[0]?.id : null
  })
  const readBeginning = (): void => {
    if (firstKnownId.value) void conversation.loadOlderMessages()
  }
  watch(firstKnownId, readBeginning, { immediate: true })
  whenServersAnswerAgain(readBeginning)

  // --- Saving the rule
  const canSave = (): boolean => automationsEnabled.value && !busy.value
  const rule = { draft: () => draft.value, scope, canSave }
  const newRule = useNewRule({ ...rule, agent: () => agent.value })
  const { committingMode, commitStatus, draftKey } = newRule
  const editing = useRuleEditing({ ...rule, target, messages, loadingHistory, isNew: !resumedProject })
  const preview = useRulePreview(() => (isOffered.value ? draft.value : null))

  const isSaving = computed(() => editing.saving.value || committingMode.value !== null)
  const isUnsaved = computed(() => {
    if (!isOffered.value || !draft.value) return false
    return target.value ? editing.dirty.value : !newRule.isSettled.value
  })

  let hasLeftScreen = false
  onScopeDispose(() => {
    hasLeftScreen = true
  })
  /** Shows a message if saving fails after the card has closed. An open card shows the failure itself. */
  const reportLateFailure = async (saving: Promise<boolean>): Promise<void> => {
    const tellFailure = brain.prepareFailure()
    if (!(await saving) && hasLeftScreen) tellFailure('emailbrain.skills.ruleSaveFailed')
  }

  const requestedKey = ref<string | null>(null)
  const revise = (): void => {
    if (!canSave() || !draft.value || executionBlocked.value) return
    requestedKey.value = draftKey.value
    scrollToEnd()
    conversation.send(`${REVISION_REQUEST}\n\n${JSON.stringify(draft.value)}`, [], [], {
      displayText: i18n.global.t('emailbrain.skills.previewRevise'),
      byButton: true,
    })
    // The user can answer the agent's question what to change.
    composer.value?.focus()
  }

  // --- Leaving the conversation
  const leaving = ref(false)
  const deferredStep = shallowRef<(() => void) | null>(null)
  const guard = (step: () => void): boolean => {
    deferredStep.value = step
    // No question while the rule is being saved: nothing is lost unless that fails.
    leaving.value = !isSaving.value
    return true
  }
  watch(isSaving, () => {
    const step = deferredStep.value
    if (isSaving.value || leaving.value || !step) return
    if (isUnsaved.value) {
      leaving.value = true
      return
    }
    deferredStep.value = null
    step()
  })
  const hasWorked = ref(false)
  watch(busy, isBusy => (hasWorked.value ||= isBusy), { immediate: true })
  // A user who only reads a past conversation has nothing to lose, and a column has no other chat to go to.
  const isGuarded = computed(() => !embedded && hasWorked.value && isUnsaved.value)
  watch(isGuarded, isOn => shell.setChatLeaveGuard(isOn ? guard : null), { flush: 'sync' })
  onScopeDispose(() => {
    if (isGuarded.value) shell.setChatLeaveGuard(null)
  })

  const showRules = (): void => {
    const { source, slug } = target.value ?? {}
    shell.openSkillsManagerAfterInstall(slug ? `${source}:${slug}` : '')
  }

  return proxyRefs({
    isRuleChat,
    isOffered,
    /** The conversation changes an existing rule. */
    isEditing: computed(() => target.value !== null),
    draft,
    agent,
    samples: preview.samples,
    previewState: preview.previewState,
    problem: editing.problem,
    readAgain: editing.readAgain,
    committingMode,
    isSaving,
    /** Whether the buttons can be pressed. */
    canChoose: computed(() => canSave() && !isSaving.value),
    canSaveChanges: editing.dirty,
    saveState: computed(
      (): RuleSaveState => ({
        draft: draft.value,
        target: target.value,
        saving: isSaving.value,
        updating: busy.value,
        dirty: editing.dirty.value,
        saved: editing.saved.value,
        requested: requestedKey.value !== null && requestedKey.value === draftKey.value,
        commitStale: newRule.commitStale.value,
        commitStatus: target.value ? statusOf(editing.problem.value) : commitStatus.value,
      }),
    ),

    confirmRule(choice: RuleChoice): void {
      if (choice === 'revise') revise()
      else if (target.value) void reportLateFailure(editing.saveRuleChanges())
      else void reportLateFailure(newRule.commitNewRule(choice === 'enable' ? 'auto_execute' : 'on_demand'))
    },

    /** True while the user is asked whether to leave without saving. */
    leaving,
    stay(): void {
      leaving.value = false
      deferredStep.value = null
    },
    /** False in a column, which has no list of rules to return to. */
    canReturn: !embedded,
    returnToRules(): void {
      if (isSaving.value) return
      deferredStep.value = null
      if (isUnsaved.value) leaving.value = true
      else showRules()
    },
    discardRuleAndLeave(): void {
      const step = deferredStep.value ?? showRules
      leaving.value = false
      deferredStep.value = null
      shell.setChatLeaveGuard(null)
      step()
    },
  })
}

/** The card has its own texts for the other two problems. */
const statusOf = (problem: RuleEditProblem | null): RuleCommitStatus | null =>
  problem === 'gone' || problem === 'unread' ? null : problem
