// The user's rating of an answer. Each change shows at once, and is reverted when the server refuses it.

import { computed, type Ref, ref } from 'vue'
import type { ToastTone } from '#renderer/core/toasts.ts'
import type { GivenProperties } from '#shared/telemetry/build-event.ts'
import type { AgentRating } from '#shared/types/agent-requests.ts'

type Rating = AgentRating['rating']

export type RatingFeedback = Readonly<{
  /** The chosen reasons, joined by ", ". */
  reason: string
  comment: string
}>

type Surroundings = Readonly<{
  /** Returns whether the server has accepted the rating. */
  submit(rating: Rating, comment: string, reason: string): Promise<boolean>
  toast(tone: ToastTone, messageKey: string): void
  track(event: string, properties: GivenProperties): void
  onThumbsUpSubmitted?(): void
  onRatingSubmitted?(rating: Rating): void
}>

type TurnRating = Readonly<{
  rating: Readonly<Ref<Rating>>
  feedbackOpen: Readonly<Ref<boolean>>
  busy: Readonly<Ref<boolean>>
  thumbsUp(): Promise<void>
  thumbsDown(): Promise<void>
  submitFeedback(feedback: RatingFeedback): Promise<void>
  closeFeedback(): void
}>

const SUBMITTED = 'agent_rating_submitted'

export const useTurnRating = (surroundings: Surroundings): TurnRating => {
  const { submit, toast, track, onThumbsUpSubmitted, onRatingSubmitted } = surroundings
  const rating = ref<Rating>(0)
  const feedbackOpen = ref(false)
  const waiting = ref(0)
  const busy = computed(() => waiting.value > 0)

  /** The latest request. The server gets one at a time, in the order of the user's actions. */
  let last: Promise<unknown> = Promise.resolve()
  const queue = async <Answer>(send: () => Promise<Answer>): Promise<Answer> => {
    waiting.value++
    const sent = last.then(send)
    last = sent.catch(() => {})
    return sent.finally(() => {
      waiting.value--
    })
  }

  /** A refused change is reverted within its own request, because feedback that waits behind it depends on the rating. */
  const change = (next: Rating): Promise<boolean> => {
    const before = rating.value
    rating.value = next
    feedbackOpen.value = next === -1
    return queue(async () => {
      const isTaken = await submit(next, '', '')
      if (isTaken) return true
      rating.value = before
      feedbackOpen.value = false
      toast('error', 'agent.rating.submitFailed')
      return false
    })
  }

  return {
    rating,
    feedbackOpen,
    busy,

    async thumbsUp() {
      if (busy.value) return
      const next = rating.value === 1 ? 0 : 1
      if (!(await change(next))) return
      if (next === 1) {
        toast('success', 'agent.rating.thankYou')
        onThumbsUpSubmitted?.()
      }
      onRatingSubmitted?.(next)
      track(SUBMITTED, { rating: next === 1 ? 'up' : 'cancel' })
    },

    async thumbsDown() {
      if (busy.value) return
      const next = rating.value === -1 ? 0 : -1
      if (!(await change(next))) return
      if (next === 0) toast('info', 'agent.rating.cancelled')
      onRatingSubmitted?.(next)
      track(SUBMITTED, { rating: next === -1 ? 'down' : 'cancel' })
    },

    async submitFeedback({ reason, comment }) {
      feedbackOpen.value = false
      if (rating.value !== -1) return
      const isTaken = await queue(async () => (rating.value === -1 ? submit(-1, comment, reason) : null))
      if (isTaken === null) return
      track('agent_rating_feedback_submitted', {
        reason_count: String(reason ? reason.split(', ').length : 0),
        has_comment: String(comment !== ''),
      })
      if (isTaken) toast('success', 'agent.rating.feedbackThanks')
      else toast('error', 'agent.rating.feedbackFailed')
    },

    closeFeedback() {
      feedbackOpen.value = false
    },
  }
}
