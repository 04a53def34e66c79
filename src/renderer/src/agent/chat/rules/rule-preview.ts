// Finds the e-mails of the last weeks that a proposed rule would have matched.

import { computed, ref, shallowRef, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import type { RuleMatchSample } from '#shared/types/email-rules.ts'
import type { EmailRuleDraft } from '../../rules/rule-draft.ts'

export type RulePreviewState = 'idle' | 'loading' | 'ready' | 'unavailable'

export const PREVIEW_DELAY_MS = 600
export const PREVIEW_DAYS = 30
const MAX_SAMPLES = 5
/** Shorter conditions would match almost anything. */
const MIN_CONDITION_LENGTH = 3

/** `draft` returns null while there is nothing to search for. */
export const useRulePreview = (draft: () => EmailRuleDraft | null) => {
  const samples = shallowRef<readonly RuleMatchSample[]>([])
  const state = ref<RulePreviewState>('idle')

  const show = (next: RulePreviewState, found: readonly RuleMatchSample[] = []): void => {
    state.value = next
    samples.value = found
  }

  const searchMatches = async (condition: string, actions: string[], isLatest: () => boolean) => {
    const request = { condition, actions, days: PREVIEW_DAYS, limit: MAX_SAMPLES }
    const answer = await callMain(main => main.emailBrain?.previewRuleMatches(request))
    if (!isLatest()) return
    if (answer.success && answer.data.applied) show('ready', answer.data.samples)
    else show('unavailable')
  }

  // Compared as text: the agent continues to write after its proposal, and every word creates a new draft object.
  const wanted = computed(() => {
    const { when = '', actions = [] } = draft() ?? {}
    return JSON.stringify([when.trim(), ...actions])
  })
  const outages = ref(0)
  whenServersAnswerAgain(() => {
    if (state.value === 'unavailable') outages.value++
  })
  watch(
    [wanted, outages],
    ([text], _before, onCleanup) => {
      const [condition = '', ...actions]: string[] = JSON.parse(text)
      if (condition.length < MIN_CONDITION_LENGTH) return show('idle')
      show('loading')
      let isLatest = true
      const timer = setTimeout(() => void searchMatches(condition, actions, () => isLatest), PREVIEW_DELAY_MS)
      onCleanup(() => {
        isLatest = false
        clearTimeout(timer)
      })
    },
    { immediate: true },
  )

  return { samples, previewState: state }
}
