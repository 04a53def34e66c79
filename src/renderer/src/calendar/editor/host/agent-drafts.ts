// Shows the assistant's proposals for the open event on its card instead of in the file viewer, once the event has
// been handed to the assistant.

import { onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import { type CalendarDraft, useQorcalAgentPort } from '#renderer/core/ports/calendar-agent-port.ts'

type Card = Readonly<{
  /** Returns false when the card cannot take the proposal now. */
  previewAgentDraft(draft: CalendarDraft): boolean
}>

type Options = Readonly<{
  card: Readonly<Ref<Card | null>>
  isBusy: Readonly<Ref<boolean>>
  isAgentOpen: () => boolean
}>

export const useAgentDrafts = ({ card, isBusy, isAgentOpen }: Options) => {
  const agent = useQorcalAgentPort()
  const isAttached = ref(false)
  /** A proposal that waits until the card can take it. */
  const queued = shallowRef<CalendarDraft | null>(null)
  let removePreview = (): void => {}

  const offer = (draft: CalendarDraft): void => {
    queued.value = card.value?.previewAgentDraft(draft) ? null : draft
  }
  watch([card, isBusy], () => queued.value && !isBusy.value && offer(queued.value), { flush: 'post' })
  watch(isAgentOpen, isOpen => {
    if (!isOpen) isAttached.value = false
  })

  const detach = (): void => {
    isAttached.value = false
    queued.value = null
    removePreview()
    removePreview = () => {}
  }
  onScopeDispose(detach)

  return {
    isAttached,
    queued,
    attach(): void {
      removePreview()
      isAttached.value = true
      const preview = (draft: CalendarDraft): boolean => {
        if (!isAttached.value || !isAgentOpen()) return false
        offer(draft)
        return true
      }
      removePreview = agent.registerCalendarDraftPreview?.(preview) ?? (() => {})
    },
    detach,
  }
}
