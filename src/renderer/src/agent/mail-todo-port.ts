// What the mail reader can ask about to-dos. Their code loads when the first message is read.

import type { Pinia } from 'pinia'
import { defineAsyncComponent, shallowRef } from 'vue'
import type { MailTodoPort } from '#renderer/core/ports/reader-ports.ts'
import type { createScheduleSuggestions } from './home/quick-actions/schedule-suggestions.ts'

export const createMailTodoPort = (pinia: Pinia): MailTodoPort => {
  // Empty until the import below has resolved; until then every search answers null. Assigning the
  // ref lets a reactive caller search again.
  const suggestions = shallowRef<ReturnType<typeof createScheduleSuggestions>>()
  return {
    findScheduleSuggestion: anchor => suggestions.value?.findScheduleSuggestion(anchor) ?? null,
    ensureTodosLoaded() {
      void import('./home/quick-actions/schedule-suggestions.ts').then(loaded => {
        // Several calls can wait for the same import. The first to resume creates the object, and
        // the others reuse it instead of replacing it.
        suggestions.value ??= loaded.createScheduleSuggestions(pinia)
        suggestions.value.ensureTodosLoaded()
      })
    },
    quickActionModal: defineAsyncComponent(() => import('./home/quick-actions/quick-action-modal.vue')),
  }
}
