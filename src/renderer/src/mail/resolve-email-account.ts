// Finds the account of an e-mail that the assistant refers to.

import { agentTelemetry } from '#renderer/core/telemetry/agent-telemetry.ts'
import type { Account } from '#shared/types/account.ts'
import { type AccountResolution, resolveAccountForEmailContext } from './account-for-email.ts'
import { useMail } from './mail-facade.ts'

type EmailReference = Readonly<{
  accounts: readonly Account[]
  /** The part of the UI that asks, such as "agent-draft-card". */
  surface: string
  accountId?: string | null
  email?: string | null
  platform?: string | null
  messageId?: string | null
}>

/** Looks the message up in the cache when the reference names no account. Never rejects. */
export const resolveEmailAccount = async (reference: EmailReference): Promise<AccountResolution> => {
  const { surface, accountId, messageId: emailId, ...context } = reference
  const located =
    !accountId &&
    emailId &&
    (await useMail()
      .locateEmail({ emailId })
      .catch(() => null))
  const cachedAccountId = accountId || (located ? located.accountId : null)
  const resolution = resolveAccountForEmailContext({ ...context, messageId: emailId, cachedAccountId })
  if (resolution.status === 'ambiguous')
    agentTelemetry.accountResolveAmbiguous({ surface, candidateCount: resolution.candidates.length })
  return resolution
}
