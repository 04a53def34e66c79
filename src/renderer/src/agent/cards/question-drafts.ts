import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { QuestionDraft } from './question-answers.ts'

/**
 * Keeps what the user has begun while the panel is away, for example because they look something up. What they have sent
 * stays too: the agent can refuse it, and asks again then.
 */
export const useQuestionDrafts = defineStore('questionDrafts', () => {
  const { state } = useUserScope()
  const kept = state(() => ({
    drafts: new Map<string, QuestionDraft>() as ReadonlyMap<string, QuestionDraft>,
  }))
  return {
    find: (callId: string): QuestionDraft | undefined => kept.drafts.get(callId),
    keep(callId: string, draft: QuestionDraft): void {
      kept.drafts = new Map(kept.drafts).set(callId, draft)
    },
  }
})
