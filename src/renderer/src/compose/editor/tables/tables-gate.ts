import { type ComputedRef, computed } from 'vue'
import { useInternalUser } from '#renderer/core/internal-user.ts'

/** Whether the signed-in user's composer offers tables: so far only that of internal users does. */
export const useComposeTablesFeature = (): Readonly<{ enabled: ComputedRef<boolean> }> => {
  const user = useInternalUser()
  return { enabled: computed(() => user.isDogfood) }
}
