import { type ComputedRef, computed, onMounted } from 'vue'
import { callMainPlain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'

/** Whether the signed-in user's composer offers tables: so far only that of internal users does. */
export const useComposeTablesFeature = (): Readonly<{ enabled: ComputedRef<boolean> }> => {
  const user = useUserScope()
  const feature = user.state(() => ({ isEnabled: false }))
  onMounted(async () => {
    const isSameUser = user.fence()
    const answer = await callMainPlain(main => main.userCenter?.getInfo())
    if (isSameUser()) feature.isEnabled = answer.success && answer.data?.isDogfood === true
  })
  return { enabled: computed(() => feature.isEnabled) }
}
