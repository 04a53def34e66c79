import type { ComposeEmailData } from '#shared/types/compose.ts'
import { _runOnDraftChain } from '../drafts/draft-requests.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/** Runs `closeOut` after the saves of the draft that are still under way, with the id that the draft has by then. */
export const runAfterDraftWrites = (
  mailbox: MailboxContext,
  data: ComposeEmailData,
  closeOut: (data: ComposeEmailData) => Promise<void>,
): Promise<void> => {
  const lease = captureAccountCacheLease(mailbox, data.accountId)
  return _runOnDraftChain(mailbox, data.emailId, async () => {
    const emailId = data.emailId && (mailbox.opsService?.resolveEmailId(data.emailId) ?? data.emailId)
    if (lease()) await closeOut({ ...data, emailId })
  })
}
