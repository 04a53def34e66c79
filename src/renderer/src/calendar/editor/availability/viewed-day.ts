// The day that the panel shows, and what is known of it. An answer counts only while its question is still the one.

import { tryOnScopeDispose } from '@vueuse/core'
import { computed, ref, shallowRef, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import type { AttendeeFreeBusyResult } from '#shared/types/calendar-accounts.ts'
import { addDaysToDate } from '../time-input.ts'
import { type DayQuestion, requestKeyFor, throttleKeyFor, useAvailabilityDays } from './availability-days.ts'

type Loaded = Readonly<{ question: DayQuestion; answer: AttendeeFreeBusyResult }>

/** `ask` answers null when nothing is to be asked. */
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
    // What is there already shows at once.
    const answer = day.data ?? (await day.answer)
    if (hasEnded || questionKey.value !== requestKeyFor(asked)) return
    isLoading.value = false
    loaded.value = answer && { question: asked, answer }
    // A provider that wants fewer questions gets none that nobody has asked.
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
    /** Null for a day that could not be read. Stays while the free slots for another length of the meeting are on their way. */
    answer: computed(() => answerFor(throttleKeyFor)),
    suggestions: computed(() => answerFor(requestKeyFor)?.suggestions ?? []),
  }
}
