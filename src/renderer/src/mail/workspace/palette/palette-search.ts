// Searches the whole mailbox for the text in the palette's field, a moment after the last letter.

import { useTimeoutFn } from '@vueuse/core'
import { type Ref, ref, shallowRef, watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import type { SearchAnswer } from './palette-rows.ts'

const PAUSE_MS = 200
const MIN_LETTERS = 2
const LIMIT = 30

const NO_ANSWER: SearchAnswer = { query: '', emails: [] }

export const usePaletteSearch = (text: Readonly<Ref<string>>) => {
  const answer = shallowRef(NO_ANSWER)
  const isSearching = ref(false)
  let latestRequest = 0

  const search = async (): Promise<void> => {
    const request = latestRequest
    const query = text.value
    const found = await callMain(main => main.mail?.search({ query, limit: LIMIT }))
    if (request !== latestRequest) return
    isSearching.value = false
    // After a failure only the matches of the list are shown.
    if (found.success) answer.value = { query, emails: found.data }
  }
  const pause = useTimeoutFn(search, PAUSE_MS, { immediate: false })

  watch(text, query => {
    latestRequest++
    pause.stop()
    isSearching.value = query.length >= MIN_LETTERS && !query.startsWith('>')
    if (isSearching.value) pause.start()
    else answer.value = NO_ANSWER
  })

  return { answer, isSearching }
}
