// The day that the panel shows, and its free and busy times. An answer is ignored if another request has replaced its
// own.

import { tryOnScopeDispose } from '@vueuse/core'
import { computed, ref, shallowRef, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import type { AttendeeFreeBusyResult } from '#shared/types/calendar-accounts.ts'
import { addDaysToDate } from '../time-input.ts'
import { type DayQuestion, requestKeyFor, throttleKeyFor, useAvailabilityDays } from './availability-days.ts'

type Loaded = Readonly<{ question: DayQuestion; answer: AttendeeFreeBusyResult }>

/** `ask` returns null when there is nothing to request. */
export const useViewedDay = (firstDate: string, ask: (date: string) => DayQuestion | null) => {
  const days = useAvailabilityDays()
  const date = ref(firstDate)
  const isLoading = ref(false)
  const loaded = shallowRef<Loaded | null>(null)
  const question = computed(() => ask(date.value))
  const questionKey = computed(() => question.value && requestKeyFor(question.value))

  let hasEnded = false
  tryOnScopeDispose(() => {
    hasEnded = true
  })

  const loadViewedDay = async (): Promise<void> => {
    const asked = question.value
    if (!asked) {
      isLoading.value = false
      return
    }
    const day = days.fetchDay(asked)
    isLoading.value = day.data === null
    // A cached answer shows at once.
    const answer = day.data ?? (await day.answer)
    if (hasEnded || questionKey.value !== requestKeyFor(asked)) return
    isLoading.value = false
    loaded.value = answer && { question: asked, answer }
    // The neighbouring days are loaded in advance, unless the provider has asked for fewer requests.
    if (answer?.throttled !== false) return
    for (const step of [-1, 1]) days.fetchDay({ ...asked, date: addDaysToDate(asked.date, step) })
  }
  watch(questionKey, loadViewedDay, { immediate: true })
  whenServersAnswerAgain(() => loaded.value || void loadViewedDay())

  const answerFor = (keyOf: (question: DayQuestion) => string): AttendeeFreeBusyResult | null =>
    loaded.value && question.value && keyOf(loaded.value.question) === keyOf(question.value)
      ? loaded.value.answer
      : null

  return {
    date,
    isLoading,
    /**
     * Null for a day that could not be read. It stays while suggestions for another length of the meeting are loading.
     */
    answer: computed(() => answerFor(throttleKeyFor)),
    suggestions: computed(() => answerFor(requestKeyFor)?.suggestions ?? []),
  }
}
