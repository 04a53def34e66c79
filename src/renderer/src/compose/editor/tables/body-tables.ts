import type { ComposerContext } from '../../composer-context.ts'
import { navigateComposeTable } from './tables.ts'
import { useComposeTablesFeature } from './tables-gate.ts'

export const createBodyTables = ({ editor }: ComposerContext) => {
  const { enabled } = useComposeTablesFeature()
  return {
    offersTables: enabled,
    /** True when the key has moved the caret within a table. Its changes come through `onBodyInput` by themselves. */
    offerKeyToTables: (event: KeyboardEvent): boolean =>
      enabled.value && editor.value !== null && navigateComposeTable(editor.value, event),
  }
}
