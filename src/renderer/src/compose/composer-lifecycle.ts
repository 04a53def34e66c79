// What happens when a composer appears and when it goes, in order.

import { nextTick } from 'vue'
import { parseCanonicalHtml } from '#renderer/core/html/canonical-parse.ts'
import { normalizeEditorHtml } from '#renderer/core/html/editor-html.ts'
import { rewritePtToPx } from '#renderer/core/html/scrub-html.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { sanitizePastedColors } from './color-scrub.ts'
import type { ComposerContext } from './composer-context.ts'

type Needed = 'syncBody' | 'bodyHasContent'

/**
 * The host of these steps calls `mount` once the editor element exists, and `unmount` when the
 * composer goes.
 */
export const createLifecycle = (composer: ComposerContext<Needed>) => {
  const { inputs, emit, state, editor, recipientRows, actions } = composer
  const { track } = useTracking()

  /** Not by an editing command: the fill is no step of undo. */
  const fillEditor = (): void => {
    if (!editor.value) return
    const html = rewritePtToPx(normalizeEditorHtml(state.body))
    const content = parseCanonicalHtml(html, document)
    const { colorsStripped: colors, backgroundsStripped: backgrounds } = sanitizePastedColors(content)
    if (colors > 0 || backgrounds > 0) track('compose_draft_colors_sanitized', { colors, backgrounds })
    // `childNodes` is live and shrinks as nodes move, so it is spread into a fixed list first.
    editor.value.replaceChildren(...content.childNodes)
    // The clean-up above may have changed the HTML, so `state.body` is read back from the editor
    // before emptiness is judged.
    actions.syncBody()
    state.bodyIsEmpty = !actions.bodyHasContent()
  }

  const focusFirstField = (): void => {
    const startsWithPeople = inputs.mode === 'new' || inputs.mode === 'forward' || inputs.focusRecipients
    if (startsWithPeople) recipientRows.to.value?.focusInput()
    else editor.value?.focus()
  }

  return {
    async mount(): Promise<void> {
      fillEditor()
      // Makes later editing commands write styles as CSS instead of as presentational tags.
      document.execCommand('styleWithCSS', false, 'true')
      focusFirstField()
      await nextTick()
      // The composer may have closed during the wait, and then the host must not hear of a
      // baseline.
      if (state.composerUnmounted) return
      // Cleared only after the first render, so that the fill does not count as an edit by the
      // user.
      state.priming = false
      if (inputs.mode !== 'draft') return
      emit('baseline-ready')
      emit('inline-inheritance-done')
    },

    unmount(): void {
      state.composerUnmounted = true
    },
  }
}
