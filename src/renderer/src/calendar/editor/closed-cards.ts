import { defineStore } from 'pinia'
import type { CalendarDraft } from '#renderer/core/ports/calendar-agent-port.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { CardState } from './card-state.ts'

/**
 * Keeps the user's changes to a proposal of the assistant while its card is closed. A proposal with another text
 * counts as another one.
 */
export const useClosedCards = defineStore('closedCalendarCards', () => {
  const { fence, prepareFailure, state } = useUserScope()
  const kept = state(() => ({ cards: new Map<string, CardState>() as ReadonlyMap<string, CardState> }))
  const keyOf = ({ projectId, path, content }: CalendarDraft) => JSON.stringify([projectId, path, content])
  return {
    fence,
    prepareFailure,
    keep(file: CalendarDraft, card: CardState): void {
      kept.cards = new Map(kept.cards).set(keyOf(file), card)
    },
    /** Returns the kept card and removes it. Undefined if it was confirmed after it had been closed. */
    take(file: CalendarDraft): CardState | undefined {
      const key = keyOf(file)
      const card = kept.cards.get(key)
      if (card) kept.cards = new Map([...kept.cards].filter(([other]) => other !== key))
      return card?.phase === 'done' ? undefined : card
    },
  }
})
