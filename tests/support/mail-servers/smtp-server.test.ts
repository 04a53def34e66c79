/*
 * Checks the sample's SMTP server with Nodemailer as the client. Each test starts its own server,
 * sends the same small message through `send`, and compares the outcome for the client with the
 * mail that the server stored. Faults are set on the server before sending, by the stage of the
 * session at which they occur.
 */
import { readFileSync } from 'node:fs'
import { createTransport } from 'nodemailer'
import { expect, inject, test } from 'vitest'
import type { SmtpStage } from '#dev/sample/smtp-session.ts'
import { type SmtpFault, type SmtpServer, smtpServer } from './smtp-server.ts'

const account = { address: 'anna@mail.test', password: 'correct horse' }

/**
 * Sends one message to two recipients over a new connection. With `secure` false it starts in
 * plain text, and `requireTLS` makes the sending fail if STARTTLS doesn't succeed. `patienceMs`
 * limits the waits for the greeting and for an idle socket.
 */
const send = async (
  server: SmtpServer,
  secure: boolean,
  { password = account.password, patienceMs = 60_000 } = {},
) => {
  const transport = createTransport({
    host: server.host,
    port: secure ? server.tlsPort : server.port,
    secure,
    requireTLS: true,
    greetingTimeout: patienceMs,
    socketTimeout: patienceMs,
    tls: { ca: readFileSync(inject('certificates').authority) },
    auth: { user: account.address, pass: password },
  })
  try {
    return await transport.sendMail({
      envelope: { from: account.address, to: ['ben@mail.test', 'cleo@mail.test'] },
      raw: 'Subject: Dots\r\n\r\n.one\r\n..two\r\n',
    })
  } finally {
    transport.close()
  }
}

test('accepts mail over TLS and STARTTLS unchanged, and only from its account', async () => {
  const server = await smtpServer(account)
  await send(server, true)
  await send(server, false)
  await expect(send(server, false, { password: 'wrong' })).rejects.toMatchObject({ code: 'EAUTH' })
  // Lines that begin with a dot get a second dot on the wire, which the server must take off
  // again. Equal content shows that `.one` and `..two` both survive this.
  const mail = {
    sender: account.address,
    recipients: ['ben@mail.test', 'cleo@mail.test'],
    content: 'Subject: Dots\r\n\r\n.one\r\n..two\r\n',
  }
  expect(server.mails).toEqual([mail, mail])
})

type SmtpError = Readonly<{ code?: string; command?: string; responseCode?: number }>

// `taken` is the number of mails stored despite the error. It is 1 only for a missing receipt: the
// server has the mail already, but the client can't know and reports a timeout.
test.each<[SmtpStage, SmtpFault, error: SmtpError, taken: number]>([
  ['greeting', { delayMs: 60_000 }, { code: 'ETIMEDOUT', command: 'CONN' }, 0],
  ['greeting', { reply: '554 No service' }, { responseCode: 554 }, 0],
  ['login', { reply: '454 4.7.0 Later' }, { code: 'EAUTH', responseCode: 454 }, 0],
  ['sender', { reply: '550 Not you' }, { code: 'EENVELOPE', command: 'MAIL FROM' }, 0],
  ['recipient', { reply: '550 No such user' }, { code: 'EENVELOPE', command: 'RCPT TO' }, 0],
  ['data', 'drop', { code: 'ECONNECTION' }, 0],
  ['message', { reply: '552 Too big' }, { code: 'EMESSAGE', command: 'DATA' }, 0],
  ['receipt', 'silence', { code: 'ETIMEDOUT' }, 1],
])('fails at the %s with %j', async (stage, fault, error, taken) => {
  const server = await smtpServer(account)
  server.fail(stage, fault)
  // Cases that end in a timeout wait one second instead of a minute. This is also far below the
  // greeting's delay of 60 seconds, so the client gives up first.
  const patience = error.code === 'ETIMEDOUT' ? { patienceMs: 1000 } : {}
  await expect(send(server, false, patience)).rejects.toMatchObject(error)
  expect(server.mails).toHaveLength(taken)
})

test('a fault can be temporary, and a closed server refuses connections', async () => {
  const server = await smtpServer(account)
  // The fault applies once, so it hits Ben, the first recipient, and Cleo is accepted. Nodemailer
  // reports success if at least one recipient is accepted; in the table above the fault has no
  // limit, and the sending fails.
  server.fail('recipient', { reply: '550 No such user' }, 1)
  expect(await send(server, true)).toMatchObject({
    accepted: ['cleo@mail.test'],
    rejected: ['ben@mail.test'],
  })
  expect(await send(server, true)).toMatchObject({ rejected: [] })
  await server.close()
  await expect(send(server, true)).rejects.toMatchObject({ code: 'ESOCKET' })
})
