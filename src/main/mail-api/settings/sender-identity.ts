// The address and name an account sends with. Both writes return what the backend has stored, which may
// differ from the request. Null means that the setting is cleared.

import { ACCOUNTS_PATH } from '../accounts/paths.ts'
import type { MailApi } from '../mail-api.ts'
import { unwrapAnswer } from '../transport/envelope.ts'

type Mailbox = Readonly<{ platform: string; accountEmail: string }>

export const senderIdentity = ({ transport }: MailApi) => {
  // Copies only platform and address out of the mailbox argument. Callers pass their whole change
  // object, and its camel-case fields must not end up in the body.
  const post = async (action: string, path: string, { platform, accountEmail }: Mailbox, setting: object) => {
    const body = { platform, account_email: accountEmail, ...setting }
    return unwrapAnswer(await transport.post(action, `${ACCOUNTS_PATH}/${path}`, body), action)
  }

  return {
    async setPreferredFromAddress(
      change: Mailbox & Readonly<{ fromAddress: string | null }>,
    ): Promise<string | null> {
      const setting = { from_address: change.fromAddress }
      const answer = await post('setPreferredFromAddress', 'preferred-from', change, setting)
      // Null is a valid answer here and means cleared, so a missing field has to be told apart
      // from it before the value is read.
      if (!Object.hasOwn(answer, 'preferred_from_address'))
        throw new Error('Incomplete preferred From response')
      const stored = answer.preferred_from_address
      if (stored !== null && typeof stored !== 'string') throw new Error('Invalid preferred From response')
      // Blank text counts as cleared too: `'  '` becomes null.
      return stored?.trim() || null
    },

    async setSenderName(change: Mailbox & Readonly<{ senderName?: string | null }>): Promise<string | null> {
      // A name is cleared by sending empty text, so null and an omitted name both become `''`.
      const setting = { sender_name: change.senderName ?? '' }
      const { sender_name: stored } = await post('setSenderName', 'sender-name', change, setting)
      // Unlike the address, a cleared name comes back as empty text; null is therefore an invalid
      // answer here.
      if (typeof stored !== 'string') throw new Error('Invalid sender name response')
      return stored.trim() || null
    },
  }
}
