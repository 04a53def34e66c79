// The texts of the banner that shows while the assistant is learning from a new user's mail (the cold start).

import { computed } from 'vue'
import { getNumberFormat, i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import type { coldStart } from './cold-start.ts'
import type { FeedContext } from './context.ts'
import type { sections } from './sections.ts'

/**
 * The order matters, because the position in this array decides which steps count as finished.
 * "done" is a possible step of the server but has no entry here.
 */
const STEPS = ['persona', 'replay', 'organizing'] as const

export const coldStartTexts = ({ state, actions }: FeedContext<typeof coldStart | typeof sections>) => {
  const { t } = i18n.global
  const { coldStartActive, coldStartBlocked } = actions

  // The first match wins. During a retry, the old failed or blocked snapshot is still in the
  // state, so the check for retrying has to come before those two, or the banner would keep its
  // old text until the answer arrives.
  const situation = computed(() => {
    if (coldStartActive.value) return 'running'
    // The snapshot is already done here, so nothing else would keep the banner up until the new
    // list arrives or the wait for it runs out.
    if (state.coldStartTodosReloadPending) return 'ending'
    if (state.coldStartRetrying) return 'running'
    if (state.coldStartFailed) return 'failed'
    if (coldStartBlocked.value === 'no_bound_mailbox') return 'noMailbox'
    return coldStartBlocked.value ? 'littleMail' : null
  })
  /** Whether the banner replaces the list. Existing to-dos stay visible when the server is stuck. */
  const coldStartSuppressesTodos = computed(
    () =>
      coldStartActive.value ||
      state.coldStartTodosReloadPending ||
      (situation.value !== null && actions.todoSections.value.length === 0),
  )

  // Without a snapshot, the first step counts as the current one.
  const coldStartStep = computed(() => state.coldStart?.step ?? 'persona')
  const coldStartMessagesWritten = computed(() => state.coldStart?.messagesWritten ?? 0)
  const coldStartMessagesTotal = computed(() => state.coldStart?.messagesTotal ?? 0)

  return {
    coldStartSuppressesTodos,
    showColdStartBanner: coldStartSuppressesTodos,
    displayedColdStartPercentInt: computed(() => Math.floor(state.displayedColdStartPercent)),
    coldStartBannerText: computed(() =>
      situation.value ? t(`agent.home.coldStart.${situation.value}Title`) : '',
    ),
    coldStartSubtitleText: computed(() =>
      situation.value ? t(`agent.home.coldStart.${situation.value}Body`) : '',
    ),
    coldStartStageDetail: computed(() => state.coldStart?.stageLabel ?? ''),
    coldStartStep,
    coldStartSteps: computed(() => {
      const current = coldStartStep.value
      // For "replay", this is 1: "persona" is done, "replay" active and "organizing" pending. For
      // "done", it is 3, which is past the last index, so no step stays active.
      const reached = current === 'done' ? STEPS.length : STEPS.indexOf(current)
      return STEPS.map((id, index) => ({
        id,
        label: t(`agent.home.coldStart.step.${id}`),
        status:
          index < reached
            ? ('done' as const)
            : index === reached
              ? ('active' as const)
              : ('pending' as const),
      }))
    }),
    coldStartMessagesWritten,
    coldStartMessagesTotal,
    /** Shows beside the step "replay" while it is running. */
    showColdStartMessageCount: computed(() => coldStartMessagesTotal.value > 0),
    coldStartMessageCountText: computed(() => {
      // Formats the numbers before they enter the translated sentence, so that 1200 and 3000 read
      // "1,200 of 3,000 messages" in English.
      const format = getNumberFormat(uiLocale())
      const [written, total] = [coldStartMessagesWritten.value, coldStartMessagesTotal.value].map(count =>
        format.format(count),
      )
      return t('agent.home.coldStart.messageCount', { written, total })
    }),
  }
}
