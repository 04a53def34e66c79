/*
 * Posts a calendar operation under the account's path and unwraps the response. The operation
 * names both action and path: `prepare` gives `imapCalendar#prepare` and `/calendar/prepare`.
 */
import { imapAccountPath } from '../accounts/paths.ts'
import { _unwrapImapSmtp } from '../transport/envelope.ts'
import type { Transport } from '../transport/transport.ts'
import type { InvitationRequest } from './invitation-replies.ts'

export const createInvitationRequest =
  (transport: Pick<Transport, 'post'>): InvitationRequest =>
  async (accountId, operation, body) => {
    const action = `imapCalendar#${operation}`
    const client = await transport.post(action, imapAccountPath(accountId, `/calendar/${operation}`), body)
    return _unwrapImapSmtp(client, action)
  }
