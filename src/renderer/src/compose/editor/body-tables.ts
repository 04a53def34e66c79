/*
 * Offers key presses in the body to table navigation, but only while the feature is enabled and
 * the editor element exists.
 */
import type { ComposerContext } from '../composer-context.ts'
import { navigateComposeTable } from './tables.ts'
import { useComposeTablesFeature } from './tables-gate.ts'

export const createBodyTables = ({ editor }: ComposerContext) => {
  const { enabled } = useComposeTablesFeature()
  return {
    offersTables: enabled,
    offerKeyToTables: (event: KeyboardEvent): boolean =>
      enabled.value && editor.value !== null && navigateComposeTable(editor.value, event),
  }
}
