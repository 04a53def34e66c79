/*
 * Checks `mailAccount` against the real server. Anna's message is stored over TLS and counted over
 * STARTTLS, while Ben's INBOX stays empty. `logIn` picks the port that fits the kind of encryption
 * and trusts the test authority.
 */
import { readFileSync } from 'node:fs'
import { ImapFlow } from 'imapflow'
import { expect, inject, test } from 'vitest'
import { type MailAccount, mailAccount } from './mail-account.ts'

const logIn = async (account: MailAccount, secure: boolean, password = account.password) => {
  const client = new ImapFlow({
    host: account.host,
    port: secure ? account.tlsPort : account.port,
    secure,
    ...(secure ? {} : { doSTARTTLS: true }),
    tls: { ca: readFileSync(inject('certificates').authority) },
    auth: { user: account.address, pass: password },
    logger: false,
  })
  await client.connect()
  return client
}

test('each account has a mailbox of its own, reached with TLS and with STARTTLS', async () => {
  const [anna, ben] = [mailAccount(), mailAccount()]
  const sender = await logIn(anna, true)
  await sender.append('INBOX', 'Subject: For Anna alone\r\n\r\nHello')
  const reader = await logIn(anna, false)
  const stranger = await logIn(ben, false)
  expect(await reader.status('INBOX', { messages: true })).toMatchObject({ messages: 1 })
  expect(await stranger.status('INBOX', { messages: true })).toMatchObject({ messages: 0 })
  await Promise.all([sender, reader, stranger].map(client => client.logout()))
  // Combines Ben's address with Anna's password. Checking `authenticationFailed` matters, because
  // a failed connection would reject as well and prove nothing about the passwords.
  await expect(logIn(ben, true, anna.password)).rejects.toMatchObject({ authenticationFailed: true })
})
