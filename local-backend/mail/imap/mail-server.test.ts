/*
 * Runs `appendToInbox` twice against a scripted IMAP server and counts the APPEND commands that
 * arrive. The script changes the message id of the one message in the inbox between the calls, so
 * the first call finds a stranger and the second finds the notice.
 */
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { credentialsFor, trustTestAuthority } from '#tests/support/mail-servers/mail-credentials.ts'
import { scriptedImapServer } from '#tests/support/mail-servers/scripted-imap-server.ts'
import { Users } from '../../users.ts'
import { imapAccounts } from './imap-accounts.ts'
import { appendToInbox } from './mail-server.ts'

test('a notice of the backend is added to the inbox only once, even if the server answers a search with all mail', async () => {
  trustTestAuthority()
  const server = await scriptedImapServer()
  const { email: address, username, password, imap } = credentialsFor(server)
  const users = new Users({ sample: { messagesPerMailbox: 0 } })
  afterUse(() => users.close())
  const login = { address, username, password, imap, smtp: imap }
  const account = users.sample.of(imapAccounts).put(login)

  const answerFetch = (messageId: string) =>
    server.answer(/\bFETCH/, [
      `* 1 FETCH (UID 1 ENVELOPE (NIL "Hello" NIL NIL NIL NIL NIL NIL NIL "${messageId}"))`,
      'OK Done',
    ])
  // With one message the range is `1:*`, since 1 - 100 + 1 is raised to 1.
  server.answer(/^SELECT/, ['* 1 EXISTS', '* OK [UIDVALIDITY 1] Fine', '* OK [UIDNEXT 2] Fine', 'OK Done'])
  // Code that trusted this answer would take the other message for the notice and skip the first
  // append.
  server.answer(/\bSEARCH/, ['* SEARCH 1', 'OK Done'])
  server.answer(/^APPEND/, ['OK Done'])
  const append = () => appendToInbox(users.sample, account, Buffer.from('Hello'), '<notice@mail.test>')
  answerFetch('<other@mail.test>')
  await append()
  answerFetch('<notice@mail.test>')
  await append()
  expect(server.commands.filter(({ text }) => text.startsWith('APPEND'))).toHaveLength(1)
})
