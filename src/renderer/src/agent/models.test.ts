/*
 * Checks which model name a new conversation starts with, given a stored choice, an internal or
 * external user and the switch for the picker. Only an offered model, chosen by an internal user
 * who has the picker, is passed on.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, expect, test, vi } from 'vitest'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { createMemoryStorage } from '#tests/support/memory-storage.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'

afterEach(() => {
  vi.unstubAllGlobals()
  // Each case needs a newly evaluated models.ts, or the switches loaded by the first case would
  // remain.
  vi.resetModules()
})

test.for([
  ['kimi-k2p6', true, true, 'kimi-k2p6'],
  ['kimi-k2p6', true, false, undefined],
  ['kimi-k2p6', false, true, undefined],
  ['auto', true, true, undefined],
  ['no-longer-offered', true, true, undefined],
  [null, true, true, undefined],
] as const)(
  'with the choice %s, internal: %s, picker: %s, a conversation begins with %s',
  async ([chosen, isDogfood, hasPicker, model]) => {
    openPageBridge({
      userCenter: { getInfo: () => ({ isDogfood }) as UserCenterInfo },
      config: { getDogfoodPrefs: () => ({ 'vedovud-agent-model-selector-enabled': hasPicker }) },
    })
    vi.stubGlobal('localStorage', createMemoryStorage())
    // For null the key stays absent, as before any choice.
    if (chosen) localStorage.setItem('vedovud.agentModel', chosen)
    setActivePinia(createPinia())
    // The switches of internal users are loaded once for the life of a window.
    const { effectiveAgentModel } = await import('./models.ts')
    expect(await effectiveAgentModel()).toBe(model)
  },
)
