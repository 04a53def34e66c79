import type { ImapFlow } from 'imapflow'
import { afterUse } from '../after-use.ts'
import type { MailAccount } from './mail-account.ts'

/** Connects another mail program to the same mailbox, which adds, changes and reads mail. It ends with the test. */
export const connectOtherClient = async (account: MailAccount): Promise<ImapFlow> => {
  const { ImapFlow } = await import('imapflow')
  const client = new ImapFlow({
    host: account.host,
    port: account.tlsPort,
    secure: true,
    auth: { user: account.address, pass: account.password },
    logger: false,
    // No time limit, because a test may not use it for longer than the usual five minutes, and nobody would catch the
    // error.
    socketTimeout: 2 ** 31 - 1,
  })
  afterUse(() => client.close())
  await client.connect()
  return client
}
