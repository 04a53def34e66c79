// Shows a translation of the draft over the composer's text, and lets the user choose the language.

import { computed, ref, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import {
  resolveDefaultTranslateLanguage,
  type TranslateLanguage,
} from '#renderer/core/formats/translate-languages.ts'
import { createTrackedResizeObserver } from '#renderer/core/perf/resize-observers.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { composerModeToWire } from '#shared/mail/write-mode.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createWireBody } from '../message/wire-body.ts'

export const createTranslateOverlay = (composer: ComposerContext<typeof createWireBody>) => {
  const { inputs, state, root, bodyArea, aiWrite, actions } = composer
  const { locale } = useI18n()
  const pickedLanguage = shallowRef<TranslateLanguage | null>(null)
  /** The button at which the menu of languages is open. */
  const translateLangAnchor = shallowRef<Element | null>(null)
  /**
   * The text that is translated. A copy, because `state.body` changes with each save and with each uploaded picture.
   */
  const translatedBody = ref('')
  const translateOverlayTopPx = ref(0)
  const translateOverlayHeightPx = ref(0)

  const coverBodyArea = (): void => {
    const area = bodyArea.value?.getBoundingClientRect()
    const frame = root.value?.getBoundingClientRect()
    if (!area || !frame) return
    translateOverlayTopPx.value = Math.max(0, Math.round(area.top - frame.top))
    translateOverlayHeightPx.value = Math.round(area.height)
  }
  // Follows the text, which moves when the header grows or shrinks with the recipients.
  watch(
    () => state.showTranslatePreview,
    (isShown, _, onCleanup) => {
      if (!isShown || !root.value || !bodyArea.value) return
      coverBodyArea()
      const observer = createTrackedResizeObserver('InlineComposer:translateOverlayTop', coverBodyArea)
      observer.observe(root.value)
      observer.observe(bodyArea.value)
      onCleanup(() => observer.disconnect())
    },
    { flush: 'post' },
  )

  const closeTranslatePreview = (): void => {
    state.showTranslatePreview = false
  }
  // The assistant's panel opens in the text below the translation.
  watch(aiWrite.isOpen, closeTranslatePreview)

  const readTranslatedBody = (): void => {
    actions.syncBody()
    translatedBody.value = state.body
  }

  // A new text closes the preview.
  composer.bodyEdited.on(() => {
    if (state.showTranslatePreview) readTranslatedBody()
  })

  const openTranslatePreview = (): void => {
    if (state.showTranslatePreview) return
    readTranslatedBody()
    state.showTranslatePreview = true
    mailTelemetry.composeTranslatePreviewOpened({ mode: composerModeToWire(inputs.mode) ?? inputs.mode })
    featureFunnel.start('ai_translate', {
      surface: 'composer',
      accountProvider: providerKindFromAccountId(state.fromAccountId),
    })
  }

  return {
    translatedBody,
    translateOverlayTopPx,
    translateOverlayHeightPx,
    translateLangAnchor,
    previewLanguage: computed(() => pickedLanguage.value ?? resolveDefaultTranslateLanguage(locale.value)),
    openTranslatePreview,
    closeTranslatePreview,
    openTranslateLangMenu(anchor: Element): void {
      translateLangAnchor.value = anchor
    },
    pickTranslateLanguage(language: TranslateLanguage): void {
      pickedLanguage.value = language
      openTranslatePreview()
    },
  }
}
