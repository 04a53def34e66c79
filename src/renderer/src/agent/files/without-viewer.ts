// The agent's side pane and dialog show no e-mails yet. These open where they can be seen.

import { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import { useEmailReaderModalStore } from '#renderer/mail/store/reader-modal.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { AgentPaneFile } from '../session/types.ts'

/** Answers whether it has taken the file. */
export const openElsewhere = ({ _emailEnvelope: email }: AgentPaneFile): boolean => {
  const account = useEmailStore().accounts.find(
    ({ id, email: address }) => id === email?.account_id || sameEmail(address, email?.account_email ?? ''),
  )
  if (!email?.message_id || !account) return false
  void useEmailReaderModalStore().open({ emailId: email.message_id, accountId: account.id })
  return true
}
