import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import type { MailEndpoint } from '#main/mail-api/direct/runtime/mail-credentials.ts'
import { afterUse } from '../after-use.ts'
import { type MailApiOptions, openMailApi } from '../open-mail-api.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { mailAccount } from './mail-account.ts'
import { endpointOf, trustTestAuthority } from './mail-credentials.ts'
import { connectOtherClient } from './other-client.ts'
import { smtpServer } from './smtp-server.ts'

type Options = MailApiOptions & Readonly<{ tls?: MailEndpoint['tls'] }>

export const CLIENT_CREDENTIALS = 'POST /api/vu-zodar/mailbox/imap-smtp/accounts/{id}/client-credentials'

/**
 * Opens the mail API with one more account, `accountId`, that the client connects to directly: an empty mailbox on
 * Dovecot and an SMTP server. The backend provides the login.
 */
export const openDirectMail = async ({ tls = 'implicit', ...options }: Options = {}) => {
  trustTestAuthority()
  const account = mailAccount()
  const smtp = await smtpServer(account)
  const userDataFolder = temporaryFolder()
  const opened = await openMailApi(options)
  const { store } = opened.backend

  /**
   * Changes the account's login on the backend. The password is correct unless another one is given. `line` leads to
   * Dovecot.
   */
  const rotateLogin = (password = account.password, line = account) =>
    store.of(imapAccounts).put({
      address: account.address,
      username: account.address,
      password,
      imap: endpointOf(line, tls),
      smtp: endpointOf(smtp, tls),
    })

  const { accountId } = rotateLogin()
  opened.api.startNativeMail(store.user.id, userDataFolder)
  afterUse(opened.api.logoutNativeMail)
  return {
    ...opened,
    accountId,
    account,
    smtp,
    userDataFolder,
    rotateLogin,
    connectOtherClient: () => connectOtherClient(account),
  }
}
