import { type ComputedRef, computed } from 'vue'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import type { ComposerContext } from '../../composer-context.ts'
import { navigateComposeTable } from './tables.ts'

/** Whether the signed-in user's composer offers tables: so far only that of internal users does. */
export const useComposeTablesFeature = (): Readonly<{ enabled: ComputedRef<boolean> }> => {
  const user = useInternalUser()
  return { enabled: computed(() => user.isDogfood) }
}

export const createBodyTables = ({ editor }: ComposerContext) => {
  const { enabled } = useComposeTablesFeature()
  return {
    offersTables: enabled,
    /**
     * Offers a key to the tables. Returns whether it has moved the caret within one. Changes of the table come through
     * `onBodyInput` by themselves.
     */
    offerKeyToTables: (event: KeyboardEvent): boolean =>
      enabled.value && editor.value !== null && navigateComposeTable(editor.value, event),
  }
}
