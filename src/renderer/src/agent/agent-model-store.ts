// Which model an internal user has chosen for conversations with the agent. The device keeps the choice.

import { until } from '@vueuse/core'
import { defineStore, storeToRefs } from 'pinia'
import { computed, shallowRef } from 'vue'
import { useInternalFeature } from '#renderer/core/internal-feature.ts'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import { AGENT_MODELS, AUTO_MODEL, DEFAULT_MODEL } from './models.ts'

const STORAGE_KEY = 'vedovud.agentModel'

export const useAgentModelStore = defineStore('agentModel', () => {
  const chosen = shallowRef(readStoredModel())
  return {
    selectedAgentModel: computed(() => chosen.value ?? DEFAULT_MODEL),
    hasExplicitAgentModelSelection: computed(() => chosen.value !== null),

    writeSelectedModel(name: string): void {
      const model = name === AUTO_MODEL ? null : name
      try {
        if (model === null) localStorage.removeItem(STORAGE_KEY)
        else localStorage.setItem(STORAGE_KEY, model)
      } catch {
        // The choice was not stored: the menu keeps showing the one that the next start will find.
        return
      }
      chosen.value = model
    },
  }
})

/** Returns null when nothing was chosen, and forgets a model that is no longer offered. */
const readStoredModel = (): string | null => {
  const stored = localStorage.getItem(STORAGE_KEY)
  if (stored === null) return null
  if (stored !== AUTO_MODEL && AGENT_MODELS.some(({ name }) => name === stored)) return stored
  localStorage.removeItem(STORAGE_KEY)
  return null
}

/** Whether this user is offered a choice of the model. */
export const useAgentModelSelector = () => {
  const { isEnabled, preference } = useInternalFeature('vedovud-agent-model-selector-enabled')
  const { isDogfood, dogfoodLoaded } = storeToRefs(useInternalUser())
  return { isDogfood, dogfoodLoaded, selectorEnabled: preference, showModelSelector: isEnabled }
}

/** The model with which a conversation begins. Undefined for users who are offered no choice: then the server chooses. */
export const effectiveAgentModel = async (): Promise<string | undefined> => {
  const { selectedAgentModel, hasExplicitAgentModelSelection } = useAgentModelStore()
  if (!hasExplicitAgentModelSelection) return undefined
  const { dogfoodLoaded, showModelSelector } = useAgentModelSelector()
  // For a user who has signed in after another one, the backend may never send this unasked.
  if (!dogfoodLoaded.value) void useInternalUser().load()
  await until(dogfoodLoaded).toBe(true)
  return showModelSelector.value ? selectedAgentModel : undefined
}
