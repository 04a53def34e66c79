import { createPinia, setActivePinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useAgentActivity } from './agent-activity.ts'

test('a window that the user has left before the code of the agent came opens no store of it', async () => {
  const pinia = createPinia()
  setActivePinia(pinia)
  const scope = effectScope()
  scope.run(useAgentActivity)
  scope.stop()
  await vi.dynamicImportSettled()
  expect(pinia.state.value).toEqual({})
})
