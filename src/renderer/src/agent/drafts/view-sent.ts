/*
 * Takes the user from a draft that was sent to the message in the mail reader. The state of the
 * draft is read at the click, not at setup, so the same function works for a draft that is sent
 * later.
 */
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { useEmailReaderModalStore } from '#renderer/mail/store/reader-modal.ts'
import { useAgentFileModalStore } from '../agent-file-modal-store.ts'
import type { DraftCardContext } from './card-context.ts'

export const createViewSent = ({ end, platformOf }: DraftCardContext) => {
  const { track } = useTracking()
  const [reader, modal] = [useEmailReaderModalStore(), useAgentFileModalStore()]
  return {
    /** Opens the sent message from the mailbox. */
    viewSent(): void {
      if (end.value?.kind !== 'sent') return
      const { messageId, accountId, email } = end.value
      // Without both ids nothing happens: no event is tracked and the modal stays open.
      if (!messageId || !accountId) return
      const platform = platformOf(email ?? '')
      track('compose_view_sent_from_overlay', { surface: 'agent', platform })
      modal.close()
      void reader.open({ emailId: messageId, accountId })
    },
  }
}
