// Beside mail and calendar, the prompt is about what the user has before them there.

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
    // What waits for its files or its channel stays about what the user had before them when they sent it.
    if (isLocked || composer.value?.isLeaving()) return
    composer.value?.setAttachContext(context.value, { focus: false, automatic: true })
    attachedEvent = inputs.attachCalendar
  }
  onMounted(attach)
  watch(context, attach)

  return {
    /** The one that the composer names, also when the user has gone on to another one since. */
    event: () => attachedEvent,
    /** From now on the user decides what a prompt is about. `event`: it comes from an earlier view. */
    lock(event = attachedEvent): void {
      isLocked = true
      attachedEvent = event
    },
  }
}
