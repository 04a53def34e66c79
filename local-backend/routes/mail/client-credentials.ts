// Gives a device the login of an IMAP mailbox, so that it can connect to the mail server itself.

import { json } from '../../answers.ts'
import { credentialsOf, imapAccounts } from '../../mail/imap/imap-accounts.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { userRoute } from '../../router.ts'

export default [
  userRoute(
    'POST /api/vu-zodar/mailbox/imap-smtp/accounts/{accountId}/client-credentials',
    (request, store) => {
      const { accountId } = request.parameters
      const accounts = store.of(imapAccounts)
      const account = accounts.find(accountId)
      if (!account) {
        // A sample mailbox has no server. Its mail is read through the other routes.
        if (store.of(mailboxes).find(accountId))
          return json({ detail: { code: 'feature_not_available' } }, 409)
        return json({ detail: { code: 'account_not_found', retryable: false } }, 404)
      }
      const password = accounts.passwordOf(accountId)
      // This error counts as temporary, as while the keychain is locked: the device continues with its stored
      // login.
      if (!password) return json({ detail: { code: 'credential_unavailable' } }, 503)

      const answer = json(credentialsOf(account, password))
      return { ...answer, headers: { ...answer.headers, 'cache-control': 'no-store' } }
    },
  ),
]
