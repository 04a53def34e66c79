// Stores the language in which the assistant writes. The state lives as long as the dialog: a page of the settings may
// be left while a choice is being saved.

import { computed, ref } from 'vue'
import { callMainPlain } from '#renderer/core/bridge.ts'
import { uiLocale } from '#renderer/core/i18n/i18n.ts'
import { useAgentLanguage } from '#renderer/core/preferences/agent-language.ts'
import { confirmStored } from '#renderer/core/preferences/write-preference.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'

export const useAgentLanguageChoice = () => {
  const store = useAgentLanguage()
  const { track } = useTracking()
  /** The chosen language while it is not saved yet. */
  const wanted = ref<string | null>(null)
  const shownLanguage = computed(() => wanted.value ?? store.contentLanguage(uiLocale()))
  let lastChoice = 0
  let lastSave = Promise.resolve()

  const save = async (language: string, epoch: number): Promise<void> => {
    const answer = await callMainPlain(main => main.agentLanguage?.set(language))
    if (epoch !== store.resetEpoch()) return
    confirmStored('agentLanguage', answer.success ? { success: true, data: true } : answer)
    if (!answer.success) return track('settings_agent_language_change_failed', { language })
    const { agentLanguage, source = 'agent_i18n_set' } = answer.data
    store.setLanguage(agentLanguage, source)
    track('settings_agent_language_changed', { language: agentLanguage })
  }

  return {
    shownLanguage,
    agentLanguageReady: computed(() => store.loaded || store.agentLanguage !== ''),
    loadAgentLanguage: (): Promise<void> => store.refresh(),

    /** Saves one choice after the other, so that the last one is also the last for the server. */
    applyAgentLanguage(language: string): void {
      if (language === shownLanguage.value) return
      const choice = ++lastChoice
      const epoch = store.resetEpoch()
      wanted.value = language
      track('settings_agent_language_change_started', { language })
      lastSave = lastSave.then(async () => {
        if (choice !== lastChoice) return
        if (epoch === store.resetEpoch()) await save(language, epoch)
        if (choice === lastChoice) wanted.value = null
      })
    },
  }
}

export type AgentLanguageChoice = ReturnType<typeof useAgentLanguageChoice>
