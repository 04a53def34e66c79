/*
 * Stops the effect scope while the dynamic import is still pending, then checks that the
 * composable's late answer has added no store to Pinia's state.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useAgentActivity } from './agent-activity.ts'

test('creates no store of the agent if the screen is closed before the agent’s code has loaded', async () => {
  const pinia = createPinia()
  setActivePinia(pinia)
  const scope = effectScope()
  scope.run(useAgentActivity)
  scope.stop()
  await vi.dynamicImportSettled()
  expect(pinia.state.value).toEqual({})
})
