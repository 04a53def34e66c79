import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { InvitationAnswer } from '#shared/types/calendar-event.ts'

export type RunningAnswer = InvitationAnswer | 'propose'

/**
 * Answers and proposals that are being sent, by `calendarEventKey`. The card and the dialog share them, so that each
 * event sends only one at a time.
 */
export const useRunningAnswers = defineStore('runningAnswers', () => {
  const user = useUserScope()
  const state = user.state(() => ({
    answers: new Map<string, RunningAnswer>() as ReadonlyMap<string, RunningAnswer>,
  }))

  return {
    runningAnswer: (eventKey: string): RunningAnswer | undefined => state.answers.get(eventKey),
    async runAnswer(eventKey: string, answer: RunningAnswer, send: () => Promise<void>): Promise<void> {
      state.answers = new Map(state.answers).set(eventKey, answer)
      try {
        await send()
      } finally {
        state.answers = new Map([...state.answers].filter(([key]) => key !== eventKey))
      }
    },
  }
})
