// Translates the lines of a draft, and tells how each one reads in the other language. The draft stays as it is.

import { computed, ref, shallowReactive, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import {
  resolveDefaultTranslateLanguage,
  type TranslateLanguage,
} from '#renderer/core/formats/translate-languages.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { useTranslationRun } from '#renderer/core/translation-run.ts'
import { classifyTelemetryError } from '#shared/telemetry/error-class.ts'
import { type ComposeTranslateSegment, extractComposeTranslateSegments } from '../body/text-segments.ts'

/**
 * Read anew at each translateInto, so a draft whose fields have changed is translated as it stands
 * then.
 */
export type TranslatedDraft = Readonly<{
  subject: string
  bodyHtml: string
  draftId?: string | null | undefined
  accountId?: string | null | undefined
}>

const TAG = 'ComposeTranslatePreview'
const log = getLogger(TAG)

export const useTranslationRows = (draft: TranslatedDraft) => {
  const { locale } = useI18n()
  const targetLanguage = shallowRef<TranslateLanguage>(resolveDefaultTranslateLanguage(locale.value))
  const segments = shallowRef<readonly ComposeTranslateSegment[]>([])
  const hasFailed = ref(false)
  /** The translations by their lines, so that equal lines share one. */
  const translations = shallowReactive(new Map<string, string>())
  // Tells which line an event belongs to. It is replaced with each translation, and onNode ignores
  // an id that is not in it.
  let lineOfNode: ReadonlyMap<string, string> = new Map()

  const run = useTranslationRun(TAG, {
    // Equal lines answer for each other: when one "Hi" was translated and another is skipped, the
    // translation stays, while a later success replaces the text of a skipped line. Any other
    // status stores nothing, so the row has no translation unless an equal line brings one.
    onNode({ nodeId, status, translatedText }) {
      const line = lineOfNode.get(nodeId)
      if (!line) return
      if (status === 'success' && translatedText) translations.set(line, translatedText)
      // A skipped line needs no translation, such as a name.
      if (status === 'skipped' && !translations.has(line)) translations.set(line, line)
    },
    onDone: ({ nodeCount, durationMs }) =>
      mailTelemetry.composeTranslateSucceeded({
        targetLanguage: targetLanguage.value.name,
        segmentCount: nodeCount,
        durationMs,
      }),
    // Translations that came before the failure stay in the rows.
    onFailure(message) {
      const reason = message.trim() || 'unknown'
      hasFailed.value = true
      log.error(`[${TAG}] translate failed reason:${reason}`)
      mailTelemetry.composeTranslateFailed({
        targetLanguage: targetLanguage.value.name,
        errorType: classifyTelemetryError(reason),
      })
    },
  })

  return {
    targetLanguage,
    hasFailed,
    isTranslating: computed(run.isTranslating),
    percent: computed(() => {
      // 1 of 3 gives 33. A total of 0 gives 0, since dividing by it would give no number.
      const { current, total } = run.progress.value
      return total > 0 ? Math.min(100, Math.round((current / total) * 100)) : 0
    }),
    rows: computed(() => segments.value.map(row => ({ ...row, translation: translations.get(row.text) }))),

    async translateInto(language: TranslateLanguage | null | undefined): Promise<void> {
      // Nothing before run.start is awaited, so the new lines and the emptied translations appear
      // together, with no row left in the old language.
      void run.cancel()
      targetLanguage.value = language ?? resolveDefaultTranslateLanguage(locale.value)
      segments.value = extractComposeTranslateSegments(draft)
      lineOfNode = new Map(segments.value.map(({ id, text }) => [id, text]))
      translations.clear()
      hasFailed.value = false
      const segmentCount = segments.value.length
      // An empty draft ends here, after the reset: the rows of an earlier text are gone, and no
      // request goes out.
      if (segmentCount === 0) return

      const { code, name } = targetLanguage.value
      mailTelemetry.composeTranslateStarted({ targetLanguage: name, segmentCount, includeQuoted: false })
      log.info(`[${TAG}] translate start target:${code} segments:${segmentCount}`)
      // Equal lines are each sent as a node of their own; only their results are shared.
      await run.start({
        emailId: draft.draftId ?? '',
        accountId: draft.accountId ?? '',
        targetLanguage: name,
        nodes: segments.value.map(({ id, text }) => ({ node_id: id, text })),
      })
    },
  }
}
