import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { InvitationAnswer } from '#shared/types/calendar-event.ts'

export type RunningAnswer = InvitationAnswer | 'propose'

/** What is on its way to the organiser, by `calendarEventKey`: one thing an event, in the card and the dialog together. */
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
