import { defineStore } from 'pinia'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { messageOf, parseJson } from '#shared/outside-values.ts'
import { wireList } from '#shared/read-fields.ts'
import { forgetCards, QUESTION_DRAFTS } from './card-records.ts'
import type { QuestionDraft } from './question-answers.ts'

type KeptDraft = readonly [callId: string, draft: QuestionDraft]

const MAX_KEPT = 20

const log = getLogger('QuestionDrafts')

/**
 * Keeps answers that the user has begun: while the panel is closed, for example because they look something up, and across
 * restarts. Sent answers stay too, because the agent can refuse one and ask again.
 */
export const useQuestionDrafts = defineStore('questionDrafts', () => {
  const { state, onSignOut } = useUserScope()
  // Only `keep` changes the drafts.
  const kept = state(() => ({
    drafts: new Map(wireList(parseJson(localStorage.getItem(QUESTION_DRAFTS) ?? '')) as readonly KeptDraft[]),
  }))
  // Other sign-out handlers clear the storage too, but perhaps only after this state was read again.
  onSignOut(forgetCards)
  return {
    find: (callId: string): QuestionDraft | undefined => kept.drafts.get(callId),
    keep(callId: string, draft: QuestionDraft): void {
      const others = [...kept.drafts].filter(([id]) => id !== callId)
      kept.drafts = new Map([...others, [callId, draft] as const].slice(-MAX_KEPT))
      try {
        localStorage.setItem(QUESTION_DRAFTS, JSON.stringify([...kept.drafts]))
      } catch (error) {
        log.warn(`Answer not stored reason:${messageOf(error)}`)
      }
    },
  }
})
