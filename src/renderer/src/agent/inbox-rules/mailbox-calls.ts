// The requests of the card of proposed rules to the main process.

import { callMain } from '#renderer/core/bridge.ts'
import type {
  InboxRulesCreateOutcome,
  InboxRulesCreateParams,
  InboxRulesReauth,
} from '#shared/types/email-rules.ts'

/** Rejects when the outcome is unknown. */
export const createInboxRules = async (request: InboxRulesCreateParams): Promise<InboxRulesCreateOutcome> => {
  const answer = await callMain(main => main.emailBrain?.createInboxRules(request))
  if (!answer.success) throw new Error(answer.error.message)
  // Otherwise a folder that was created for a rule would be missing in the sidebar for minutes, together with its mail.
  if (answer.data.kind === 'done') void callMain(main => main.mail?.refreshAccounts())
  return answer.data
}

/** Opens the provider's page in the browser. Returns whether that worked. */
export const requestMailboxPermission = async ({ platform, scopes }: InboxRulesReauth): Promise<boolean> => {
  const answer = await callMain(main => main.calendar?.startConnect({ platform, scopes }))
  return answer.success
}
