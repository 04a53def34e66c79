// Beside mail and calendar, attaches to the prompt what the user has open there.

import { computed, nextTick, onMounted, watch } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { ChatContext } from './chat-context.ts'
import type { AttachContext } from './prompt/composer-state.ts'

export const useAutomaticAttach = ({ inputs, composer }: Pick<ChatContext, 'inputs' | 'composer'>) => {
  const { t } = i18n.global
  let isLocked = inputs.prefill != null || !inputs.embedded
  let attachedEvent: ChatContext['inputs']['attachCalendar'] = inputs.seedParts?.event

  const context = computed((): AttachContext | null => {
    const { attachCalendar: event, attachEmail: attachment } = inputs
    if (event) return { kind: 'calendar', title: event.title || t('agent.chat.calendarEvent') }
    if (!attachment) return null
    const { subject, from } = attachment
    const title = subject || (from ? t('agent.chat.fromSender', { sender: from }) : t('agent.chat.email'))
    return { kind: 'email', attachment, title }
  })

  const attach = async (): Promise<void> => {
    await nextTick()
    // A prompt that still waits for its files or its channel keeps the context that it was sent with.
    if (isLocked || composer.value?.isLeaving()) return
    composer.value?.setAttachContext(context.value, { focus: false, automatic: true })
    attachedEvent = inputs.attachCalendar
  }
  onMounted(attach)
  watch(context, attach)

  return {
    /** The event that the composer names, even when the user has since opened another one. */
    event: () => attachedEvent,
    /**
     * Stops attaching automatically: from now on the user decides what a prompt is about. `event` can come from an earlier
     * view.
     */
    lock(event = attachedEvent): void {
      isLocked = true
      attachedEvent = event
    },
  }
}
