// The agent's side pane and dialog show no e-mails and slide decks yet. These open where they can be seen.

import { callMain } from '#renderer/core/bridge.ts'
import { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import { useEmailReaderModalStore } from '#renderer/mail/store/reader-modal.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { AgentPaneFile } from '../session/types.ts'

export const SHOWS_DECKS: boolean = false

/** Answers whether it has taken the file. */
export const openElsewhere = ({ _emailEnvelope: email, _qevDeck: deck }: AgentPaneFile): boolean => {
  if (deck && !SHOWS_DECKS) {
    const url = `/agents?id=${encodeURIComponent(deck.projectId)}`
    void callMain(main => main.nativeAgent?.openFile({ url }))
    return true
  }
  const account = useEmailStore().accounts.find(
    ({ id, email: address }) => id === email?.account_id || sameEmail(address, email?.account_email ?? ''),
  )
  if (!email?.message_id || !account) return false
  void useEmailReaderModalStore().open({ emailId: email.message_id, accountId: account.id })
  return true
}
