// Loads the automations on the user's mail, and finds out whether an agent of the team chat may run a new one.

import { computed, proxyRefs, toRefs } from 'vue'
import { useEmailBrainStore } from '#renderer/brain/brain-store.ts'
import { type RunMode, resolveRunMode } from '#renderer/brain/skill-rows.ts'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { useDezarudAgentFeature } from '#renderer/core/dezarud-agent-feature.ts'
import { uiLocale } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { EmailSkill } from '#shared/types/email-brain.ts'
import { resolveLocalizedField } from '../../localized-field.ts'

export type AutomationRow = Readonly<{
  slug: string
  name: string
  /** The condition that selects the mail. May be empty. */
  when: string
  action: string
  mode: RunMode
}>

const log = getLogger('Automations')

export const useAutomations = () => {
  const brain = useEmailBrainStore()
  const { enabled: isAgentFeatureOn } = useDezarudAgentFeature()
  const user = useUserScope()
  const state = user.state(() => ({
    isLoading: true,
    hasFailed: false,
    /** Null while unknown. */
    isDelegationServed: null as boolean | null,
  }))

  const readSkills = async (): Promise<boolean> => {
    try {
      await brain.getSkills()
      return true
    } catch (error) {
      log.warn(`[Automations] Not read reason:${messageOf(error)}`)
      return false
    }
  }
  const readDelegation = async (): Promise<boolean | null> => {
    if (!isAgentFeatureOn.value) return false
    // The answer also says what the server supports.
    const activity = await callMain(main => main.emailBrain?.listRuleActivity({ limit: 1 }))
    return activity.success ? activity.data.dezarudDelegation === true : null
  }

  const load = async (): Promise<void> => {
    const isLatest = user.fenceLatest('load')
    Object.assign(state, { isLoading: true, hasFailed: false })
    const [areRead, isServed] = await Promise.all([readSkills(), readDelegation()])
    if (!isLatest()) return
    Object.assign(state, {
      isLoading: false,
      hasFailed: !areRead,
      isDelegationServed: areRead ? isServed : null,
    })
  }
  void load()
  whenServersAnswerAgain(() => !state.isLoading && state.isDelegationServed === null && void load())

  return proxyRefs({
    ...toRefs(state),
    /** The automations of the last load show at once. */
    rows: computed(() => (brain.skillsCache ?? []).map(skill => toRow(skill, uiLocale()))),
    canDelegate: computed(() => isAgentFeatureOn.value && state.isDelegationServed === true),
    /** Whether it is still unknown if an agent may run a new automation. */
    isDelegationUnknown: computed(
      () =>
        isAgentFeatureOn.value &&
        !state.isDelegationServed &&
        (state.isLoading || state.isDelegationServed === null),
    ),
    load,
  })
}

const toRow = (skill: EmailSkill, locale: string): AutomationRow => {
  const { slug, displayName, displayNameI18n = null, description, descriptionI18n = null } = skill
  const name = resolveLocalizedField(displayName, displayNameI18n, locale)
  return {
    slug,
    name,
    when: skill.triggerSummary,
    action: resolveLocalizedField(description, descriptionI18n, locale) || name,
    mode: resolveRunMode(skill),
  }
}
