/*
 * Checks which model a conversation begins with and when a stored choice is kept, refused or
 * forgotten. `openStore` puts the bridge, an empty storage and a new Pinia in place before it
 * imports the store, which reads the stored choice as it is created. The tests then change the
 * choice, the storage or the user and ask `effectiveAgentModel` again. After each test the stubbed
 * storage and the loaded modules are dropped, so that nothing carries over.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, expect, test, vi } from 'vitest'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { createMemoryStorage } from '#tests/support/memory-storage.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { AGENT_MODELS, modelIcon } from './models.ts'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.resetModules()
})

/** Starts the window with this stored choice. */
const openStore = async (stored: string | null, isDogfood = true, hasPicker = true) => {
  const { push } = openPageBridge({
    userCenter: { getInfo: () => ({ isDogfood }) as UserCenterInfo },
    config: { getDogfoodPrefs: () => ({ 'vedovud-agent-model-selector-enabled': hasPicker }) },
  })
  vi.stubGlobal('localStorage', createMemoryStorage())
  if (stored) localStorage.setItem('vedovud.agentModel', stored)
  setActivePinia(createPinia())
  // Re-imported for each test, because a window loads the switches of internal users only once.
  const { effectiveAgentModel, useAgentModelStore } = await import('./agent-model-store.ts')
  return { effectiveAgentModel, useAgentModelStore, push }
}

// Only the first row passes both checks. 'auto' and a name that is not offered become null when
// the store reads them, so the answer is undefined before the user is looked at. The second and
// third rows hold a valid choice and are stopped by the selector switch.
test.for([
  ['kimi-k2p6', true, true, 'kimi-k2p6'],
  ['kimi-k2p6', true, false, undefined],
  ['kimi-k2p6', false, true, undefined],
  ['auto', true, true, undefined],
  ['no-longer-offered', true, true, undefined],
  [null, true, true, undefined],
] as const)(
  'with the choice %s, internal: %s, picker: %s, a conversation begins with %s',
  async ([stored, isDogfood, hasPicker, model]) => {
    const { effectiveAgentModel } = await openStore(stored, isDogfood, hasPicker)
    expect(await effectiveAgentModel()).toBe(model)
  },
)

test('a choice applies to the next conversation, and only if the device could store it', async () => {
  const { effectiveAgentModel, useAgentModelStore } = await openStore('no-longer-offered')
  const choice = useAgentModelStore()
  expect(localStorage.getItem('vedovud.agentModel')).toBeNull()
  expect([choice.selectedAgentModel, choice.hasExplicitAgentModelSelection]).toEqual(['gpt-5.6-luna', false])

  choice.writeSelectedModel('gpt-5.4')
  expect(await effectiveAgentModel()).toBe('gpt-5.4')
  // Only `setItem` fails, so the removal further down still works.
  vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new DOMException('Full', 'QuotaExceededError')
  })
  choice.writeSelectedModel('kimi-k2p6')
  expect(choice.selectedAgentModel).toBe('gpt-5.4')
  // A new Pinia creates the store again from the storage, as a restart does.
  setActivePinia(createPinia())
  expect(await effectiveAgentModel()).toBe('gpt-5.4')

  useAgentModelStore().writeSelectedModel('auto')
  expect(await effectiveAgentModel()).toBeUndefined()
  expect(localStorage.getItem('vedovud.agentModel')).toBeNull()
})

test('a conversation begins after a change of user, even if the backend sends nothing about the new one', async () => {
  const { effectiveAgentModel, push } = await openStore('kimi-k2p6')
  expect(await effectiveAgentModel()).toBe('kimi-k2p6')
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  // No push about the user follows the sign-out. A wait for one would never end, so the function
  // has to load the user itself.
  expect(await effectiveAgentModel()).toBe('kimi-k2p6')
})

test('the models of each maker have an icon', () => {
  // The set merges equal icons, so the lengths below count different icons, not models.
  const iconsOf = (...names: readonly string[]) => [...new Set(names.map(modelIcon))]
  const [claude] = iconsOf('claude-sonnet-5', 'unknown', '')
  expect(iconsOf('auto', 'minimax-m3')).toEqual([''])
  expect(iconsOf('O3-mini', 'gpt-5.4')).toHaveLength(1)
  expect(modelIcon()).toBe(claude)
  expect(iconsOf(...AGENT_MODELS.map(({ name }) => name))).toHaveLength(6)
})
