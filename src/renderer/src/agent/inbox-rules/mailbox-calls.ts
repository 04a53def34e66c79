// What the card of proposed rules asks the main process for.

import { callMain } from '#renderer/core/bridge.ts'
import type {
  InboxRulesCreateOutcome,
  InboxRulesCreateParams,
  InboxRulesReauth,
} from '#shared/types/email-rules.ts'

/** Rejects when nobody can tell what has become of the rules. */
export const createInboxRules = async (request: InboxRulesCreateParams): Promise<InboxRulesCreateOutcome> => {
  const answer = await callMain(main => main.emailBrain?.createInboxRules(request))
  if (!answer.success) throw new Error(answer.error.message)
  // A folder that a rule has made would be missing in the sidebar for minutes, with all mail that is filed there.
  if (answer.data.kind === 'done') void callMain(main => main.mail?.refreshAccounts())
  return answer.data
}

/** Opens the provider's page in the browser. Answers whether it did. */
export const requestMailboxPermission = async ({ platform, scopes }: InboxRulesReauth): Promise<boolean> => {
  const answer = await callMain(main => main.calendar?.startConnect({ platform, scopes }))
  return answer.success
}
