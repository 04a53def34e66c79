// Translates the open message in its frame: it replaces each piece of text. Nothing else in the document changes,
// except for an attribute of its root.

import { computed, type Ref, ref, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import {
  resolveDefaultTranslateLanguage,
  type TranslateLanguage,
} from '#renderer/core/formats/translate-languages.ts'
import {
  getDocumentPart,
  getParentElement,
  listTextNodes,
  matchesSelector,
  removeAttribute,
  setAttribute,
} from '#renderer/core/html/dom-access.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { useTranslationRun } from '#renderer/core/translation-run.ts'
import { localeDir } from '#shared/locales/registry.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { TRANSLATED_ATTRIBUTE } from './body/frame-document.ts'
import type { OpenEmail } from './detail-types.ts'

type OriginalText = Readonly<{ node: Text; text: string }>

export type EmailTranslation = ReturnType<typeof useEmailTranslation>

const TAG = 'MailDetailPanel'
const log = getLogger(TAG)

/** The texts that are not translated. The chip is the frame's own label of a file. */
const UNTRANSLATED = 'script, style, noscript, .inline-att-chip, .inline-att-chip *'

/** `frameDocument` is the shown document. The translation ends when it changes. */
export const useEmailTranslation = (
  email: () => OpenEmail | null,
  frameDocument: Readonly<Ref<Document | null>>,
) => {
  const { t, locale } = useI18n()
  const { track } = useTracking()

  /** The language of the translation. Set from its start until the original text is shown again. */
  const currentTargetLanguage = shallowRef<TranslateLanguage | null>(null)
  const isTranslating = ref(false)
  const translationFailedCount = ref(0)
  const hasTranslationFailed = ref(false)
  let originalTextNodes: ReadonlyMap<string, OriginalText> = new Map()

  const run = useTranslationRun(TAG, {
    onNode({ nodeId, status, translatedText }) {
      const original = originalTextNodes.get(nodeId)
      if (original && status === 'success' && translatedText) original.node.data = translatedText
    },
    onDone({ nodeCount, failedCount, durationMs }) {
      isTranslating.value = false
      translationFailedCount.value = failedCount
      track('mail_translate_succeeded', {
        target_language: languageName(),
        duration_ms: durationMs,
        node_count: nodeCount,
        failed_node_count: failedCount,
      })
    },
    onFailure(message) {
      const reason = message.trim() || 'unknown'
      log.error(`[${TAG}] translate failed reason:${reason}`)
      track('mail_translate_failed', { target_language: languageName(), reason })
      revertTranslation()
      hasTranslationFailed.value = true
    },
  })

  const languageName = () => currentTargetLanguage.value?.name ?? 'unknown'

  const resetTranslation = (): void => {
    void run.cancel()
    originalTextNodes = new Map()
    currentTargetLanguage.value = null
    isTranslating.value = false
    translationFailedCount.value = 0
    hasTranslationFailed.value = false
  }

  const revertTranslation = (): void => {
    for (const { node, text } of originalTextNodes.values()) node.data = text
    if (frameDocument.value)
      removeAttribute(getDocumentPart(frameDocument.value, 'documentElement'), TRANSLATED_ATTRIBUTE)
    resetTranslation()
  }

  const translateInto = async (target: TranslateLanguage): Promise<void> => {
    revertTranslation()
    const shown = frameDocument.value
    if (!shown) return log.warn(`[${TAG}] translate skipped reason:no_iframe_doc`)
    currentTargetLanguage.value = target
    isTranslating.value = true
    const openEmail = email()
    if (!openEmail) return

    const texts = listTranslatableTexts(shown, t('mail.detail.imagePlaceholder'))
    if (texts.length === 0) {
      resetTranslation()
      return log.warn(`[${TAG}] translate skipped reason:no_text_nodes`)
    }
    originalTextNodes = new Map(texts.map((node, index) => [`n-${index}`, { node, text: node.data }]))
    setAttribute(getDocumentPart(shown, 'documentElement'), TRANSLATED_ATTRIBUTE, localeDir(target.code))
    const { id: emailId, accountId } = openEmail
    track('mail_translate_started', {
      source: 'email_detail',
      account_provider: providerKindFromAccountId(accountId),
      target_language: target.name,
      node_count: texts.length,
    })
    log.info(`[${TAG}] translate start email_id:${emailId} target:${target.code} nodes:${texts.length}`)
    const nodes = Array.from(originalTextNodes, ([node_id, { text }]) => ({ node_id, text }))
    await run.start({ emailId, accountId, targetLanguage: target.name, nodes })
  }

  /** Translates the message. Without a language it switches between the original and the user's own language. */
  const handleTranslate = (target?: TranslateLanguage): void => {
    if (target || !currentTargetLanguage.value) {
      void translateInto(target ?? resolveDefaultTranslateLanguage(locale.value))
      return
    }
    revertTranslation()
    track('mail_translate_show_original')
  }

  // The document also changes for the same message: allowed pictures or another theme bring one with the original
  // text.
  const onDocumentChanged = (shown: Document | null): void => {
    const hasFailed = hasTranslationFailed.value
    resetTranslation()
    // A failure can also cause this change, as changes wait until the translation ends. So the error stays visible.
    hasTranslationFailed.value = hasFailed && shown !== null
  }
  watch(frameDocument, onDocumentChanged, { flush: 'sync' })

  return {
    isTranslating,
    isTranslated: computed(() => currentTargetLanguage.value !== null),
    currentTargetLanguage,
    translationPercent: computed(() => run.progress.value.percent),
    translationFailedCount,
    hasTranslationFailed,
    handleTranslate,
  }
}

/** Lists the texts to translate. `imagePlaceholder` is the frame's own text for a picture without a description. */
const listTranslatableTexts = (shown: Document, imagePlaceholder: string): Text[] =>
  listTextNodes(getDocumentPart(shown, 'body')).filter(node => {
    const parent = getParentElement(node)
    if (!parent || !node.data.trim() || matchesSelector(parent, UNTRANSLATED)) return false
    return node.data !== imagePlaceholder || !matchesSelector(parent, '.blocked-img')
  })
