/*
 * Runs SmtpConnection against local SMTP servers that fail on request, and checks what a failed
 * delivery says about whether the message may have been sent. A test starts a server, sets a fault
 * for a stage of the session, delivers the shared message through connect and outcomeOf, and
 * compares the resulting code with what the server recorded. Other cases put a relay in between to
 * stop an upload midway. The rest covers how a connection is reused, replaced and closed, and what
 * the server gets to see of the login and of this computer.
 */
import os from 'node:os'
import { expect, inject, test, vi } from 'vitest'
import type { SmtpStage } from '#dev/sample/smtp-session.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { issueCertificate } from '#tests/support/mail-servers/certificates.ts'
import { endpointOf, trustTestAuthority } from '#tests/support/mail-servers/mail-credentials.ts'
import { type SmtpFault, type SmtpServer, smtpServer } from '#tests/support/mail-servers/smtp-server.ts'
import { openRelay } from '#tests/support/relay.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { classifySmtpFailure } from '../classify-failure.ts'
import { _nativeCall } from '../direct-failures.ts'
import type { NativeMailError } from '../native-mail-error.ts'
import type { MailEndpoint } from '../runtime/mail-credentials.ts'
import { SmtpConnection, type SmtpTimeouts } from './smtp-connection.ts'

const ACCOUNT = { address: 'ada@mail.test', password: 'correct horse' }
/**
 * With 38 bytes it fits into one piece, so the first read already counts as the last and the
 * connection regards the message as possibly sent. The line that begins with a dot would arrive
 * changed if the dot were not escaped during the transfer.
 */
const MESSAGE = {
  raw: Buffer.from('Subject: Hello\r\n\r\n.A line with a dot\r\n'),
  envelope: { from: ACCOUNT.address, to: ['ben@mail.test'] },
}

const connect = (server: SmtpServer, tls: MailEndpoint['tls'] = 'starttls', timeouts?: SmtpTimeouts) => {
  trustTestAuthority()
  const login = { smtp: endpointOf(server, tls), username: ACCOUNT.address, password: ACCOUNT.password }
  const connection = new SmtpConnection(login, timeouts)
  afterUse(() => connection.close())
  return connection
}

/**
 * Turns both results into a string, so a failure can be compared like a success and leaves no
 * unhandled rejection while a test does something else.
 */
const outcomeOf = (connection: SmtpConnection): Promise<string> =>
  connection.deliver(MESSAGE).then(
    () => 'sent',
    ({ code }: NativeMailError) => code,
  )

const loginsAt = (server: SmtpServer): number =>
  server.commands.filter(line => line.startsWith('AUTH')).length

test('an error counts as a refusal before the first byte of the message, and after it only if the server refuses', async () => {
  const refused = 'provider_rejected'
  const uncertain = 'send_outcome_unknown'
  const faults: readonly SmtpFault[] = [
    { reply: '554 No' },
    { reply: '451 Later' },
    { reply: '421 Closing' },
    'drop',
    'silence',
  ]
  // The columns follow the order of the faults. Once the message has left, any reply from 400
  // counts as a refusal except 421, which a server may send whatever it did with the message. So
  // 451 at "message" is a refusal, while 421, a lost connection and silence stay uncertain.
  const expected: Record<SmtpStage, readonly string[]> = {
    greeting: [refused, refused, refused, refused, refused],
    hello: [refused, refused, refused, refused, refused],
    starttls: [refused, refused, refused, refused, refused],
    login: ['needs_reauth', refused, refused, refused, refused],
    sender: [refused, refused, refused, refused, refused],
    recipient: [refused, refused, refused, refused, refused],
    data: [refused, refused, refused, refused, refused],
    message: [refused, refused, uncertain, uncertain, uncertain],
    receipt: [refused, refused, uncertain, uncertain, uncertain],
  }
  const tryFault = async (stage: SmtpStage, fault: SmtpFault) => {
    const server = await smtpServer(ACCOUNT)
    server.fail(stage, fault)
    // Only silence has to run into a timeout. The other faults keep the long defaults, so that 45
    // sessions at once on a slow machine do not fail for the wrong reason.
    const timeouts = fault === 'silence' ? { connectMs: 3000, silenceMs: 3000, verdictMs: 3000 } : undefined
    const outcome = await outcomeOf(connect(server, 'starttls', timeouts))
    // At "receipt" the server has already recorded the mail when it fails, which is why an unclear
    // answer there must not be reported as unsent.
    expect(server.mails, `${stage} ${JSON.stringify(fault)}`).toHaveLength(stage === 'receipt' ? 1 : 0)
    return outcome
  }
  // All at once, so that the timeouts run in parallel.
  const stages = Object.keys(expected) as SmtpStage[]
  const rows = stages.map(async stage => [
    stage,
    await Promise.all(faults.map(fault => tryFault(stage, fault))),
  ])
  expect(Object.fromEntries(await Promise.all(rows))).toEqual(expected)
})

test('the name of this computer, which recipients could read, is not sent', async () => {
  const hostname = vi.spyOn(os, 'hostname').mockReturnValue('Adas-MacBook.local')
  afterUse(() => hostname.mockRestore())
  const server = await smtpServer(ACCOUNT)
  await connect(server).deliver(MESSAGE)
  // The client greets again after STARTTLS, and the set merges equal greetings. Any other name
  // would appear as a further element.
  expect(new Set(server.commands.filter(line => line.startsWith('EHLO')))).toEqual(
    new Set(['EHLO [127.0.0.1]']),
  )
})

test('a message whose upload breaks off, or is abandoned, was not sent', async () => {
  const server = await smtpServer(ACCOUNT)
  const line = await openRelay({ port: server.tlsPort })
  // Otherwise a busy machine might check for the upload when it is already over.
  line.delayMs = 20
  // Makes 611 pieces of 64 KiB, of which only the last marks the message as possibly sent. The
  // small message would leave no time in which an upload can break off.
  const raw = Buffer.alloc(40_000_000, 'Subject: Plans\r\n')
  const endUpload = async (end: (connection: SmtpConnection) => void) => {
    const connection = connect({ ...server, tlsPort: line.port }, 'implicit')
    // The relay is shared by both runs, so only the bytes carried since this point belong to this
    // upload.
    const before = line.carriedBytes
    const outcome = connection.deliver({ ...MESSAGE, raw }).catch(({ code }: NativeMailError) => code)
    await waitFor('the upload', () => line.carriedBytes > before + 1_000_000)
    const letThrough = line.freeze()
    end(connection)
    letThrough()
    return outcome
  }
  // A lost connection without a reply gives "upload_interrupted". After abandon the connection is
  // closed too, but that is checked first and gives "closed".
  expect(await endUpload(() => line.cut())).toBe('upload_interrupted')
  expect(await endUpload(connection => connection.abandon())).toBe('closed')
  // Wait until the server has seen the end of both connections, since before that it might still
  // record a message.
  await expect.poll(server.openConnections).toBe(0)
  expect(server.mails).toEqual([])
  line.delayMs = 0

  // While the kept connection is being checked.
  const idle = connect({ ...server, tlsPort: line.port }, 'implicit')
  expect(await outcomeOf(idle)).toBe('sent')
  const letThrough = line.freeze()
  const outcome = outcomeOf(idle)
  // Lets the delivery get as far as the RSET that checks the kept connection, whose answer is held
  // back by the frozen line.
  await new Promise(setImmediate)
  idle.abandon()
  letThrough()
  // The failed check would normally lead to a new connection. Only the test for abandonment in
  // #connect keeps the message from being sent over it.
  expect(await outcome).toBe('closed')
  expect(server.mails).toHaveLength(1)
})

test('a server may take longer to check a message than it may otherwise be silent', async () => {
  const server = await smtpServer(ACCOUNT)
  // The delay of 3 seconds lies between the silence limit of 2 seconds and the verdict limit of
  // 90, so the delivery succeeds only if the limit is raised with the last piece.
  server.fail('receipt', { delayMs: 3000 })
  const connection = connect(server, 'starttls', { connectMs: 10_000, silenceMs: 2000, verdictMs: 90_000 })
  expect(await outcomeOf(connection)).toBe('sent')
  // Between two messages the short timeout applies again.
  await expect.poll(server.openConnections).toBe(0)
})

test('a message that exceeds the size limit of the server is refused before its upload', async () => {
  const server = await smtpServer(ACCOUNT)
  // The message has 38 bytes, more than the 30 announced here, so the client itself refuses it.
  server.fail('hello', { reply: '250-mail.test\r\n250-SIZE 30\r\n250 AUTH PLAIN' })
  expect(await outcomeOf(connect(server, 'implicit'))).toBe('provider_rejected')
  expect(server.commands).not.toContain('DATA')
})

test.each([
  ['552 5.3.4 Too big', 'The message is larger than the mail server takes'],
  ['552 Exceeds the limit', 'The message is larger than the mail server takes'],
  ['552-5.7.0 A file in it\r\n552 5.7.0 is dangerous', 'The mail server has refused the message'],
  ['554 5.7.1 Spam', 'The mail server has refused the message'],
])('a message refused after its upload with "%s" is reported as such', async (reply, message) => {
  const server = await smtpServer(ACCOUNT)
  server.fail('message', { reply })
  await expect(connect(server, 'implicit').deliver(MESSAGE)).rejects.toMatchObject({ message })
})

test('a server that cannot be reached is reported as a network error', async () => {
  const server = await smtpServer(ACCOUNT)
  await server.close()
  for (const connection of [connect(server), connect(server, 'implicit')]) {
    const failure = await connection.deliver(MESSAGE).catch((error: unknown) => error)
    expect(failure).toMatchObject({
      code: 'provider_rejected',
      message: 'SMTP rejected the send before DATA',
    })
    expect(classifySmtpFailure(failure).status).toBe('network')
  }
})

test('a message without a network is not refused, and can be sent later', async () => {
  const smtp = { host: 'nowhere.invalid', port: 587, tls: 'starttls' } as const
  const connection = new SmtpConnection({ smtp, username: 'ada', password: 'secret' })
  const failure = await _nativeCall(() => connection.deliver(MESSAGE)).catch((error: unknown) => error)
  expect(failure).toMatchObject({ code: 'provider_unavailable' })
  // Passes when the property is absent as well as when it is true.
  expect(failure).not.toHaveProperty('retryable', false)
})

test('no login is sent without STARTTLS, nor to a server with the certificate of another host', async () => {
  const plain = await smtpServer(ACCOUNT)
  // The greeting does not offer STARTTLS, and the client, which requires it, gets a refusal when
  // it asks anyway.
  plain.fail('hello', { reply: '250-mail.test\r\n250 AUTH PLAIN' })
  plain.fail('starttls', { reply: '502 Unknown command' })
  const foreign = issueCertificate(inject('certificates'), temporaryFolder(), { host: 'other.test', days: 1 })
  const impostor = await smtpServer(ACCOUNT, foreign)
  for (const connection of [connect(plain), connect(impostor), connect(impostor, 'implicit')])
    expect(await outcomeOf(connection)).toBe('provider_rejected')
  // The code alone does not show whether a password was sent, so the commands are counted.
  expect([loginsAt(plain), loginsAt(impostor)]).toEqual([0, 0])
})

test('messages are sent one by one on one connection, which is replaced when it has ended or has sent 100', async () => {
  const server = await smtpServer(ACCOUNT)
  const connection = connect(server, 'implicit')
  // All are queued at once. The hundredth closes the connection after its delivery, so the next
  // message has to log in again.
  await Promise.all(Array.from({ length: 100 }, () => connection.deliver(MESSAGE)))
  expect(loginsAt(server)).toBe(1)
  await connection.deliver(MESSAGE)
  expect(loginsAt(server)).toBe(2)

  // Once before the client can have noticed, and once after.
  server.hangUp()
  await connection.deliver(MESSAGE)
  server.hangUp()
  await expect.poll(server.openConnections).toBe(0)
  await connection.deliver(MESSAGE)
  server.fail('sender', { reply: '451 Later' }, 1)
  // The failed delivery drops its connection but does not block the queue: the second message,
  // already waiting, connects anew.
  expect([await outcomeOf(connection), await outcomeOf(connection)]).toEqual(['provider_rejected', 'sent'])
  // 100 + 1 + 2 after the hang-ups + 1 after the refusal make 104. A message sent twice during a
  // reconnection would show here.
  expect(server.mails.map(({ content }) => content)).toEqual(Array(104).fill(MESSAGE.raw.toString()))
})

test('closing lets a running message arrive, refuses the waiting one, and leaves no socket', async () => {
  const server = await smtpServer(ACCOUNT)
  const connection = connect(server)
  const outcomes = Promise.all([outcomeOf(connection), outcomeOf(connection)])
  // Lets the first delivery pass its check for a closed connection. Without this step both would
  // be refused.
  await Promise.resolve()
  connection.close()
  expect(await outcomes).toEqual(['sent', 'closed'])
  await expect.poll(server.openConnections).toBe(0)
})
