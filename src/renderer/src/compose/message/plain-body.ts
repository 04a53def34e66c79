/*
 * Tells whether the body has content, from the editor or, without one, from the stored HTML. Input
 * refreshes that flag before the edit is reported.
 */
import type { ComposerContext } from '../composer-context.ts'
import { hasBodyContent, hasHtmlContent } from '../editor/body-content-test.ts'

export const createPlainBody = ({
  state,
  editor,
  actions,
}: ComposerContext<'bodyHasContent' | 'onBodyEdited'>) => ({
  bodyHasContent: (): boolean => (editor.value ? hasBodyContent(editor.value) : hasHtmlContent(state.body)),

  onBodyInput(_event?: Event): void {
    state.bodyIsEmpty = !actions.bodyHasContent()
    actions.onBodyEdited()
  },
})
