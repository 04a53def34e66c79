/*
 * Checks how failures of IMAP and SMTP are classified. The first test provokes real errors, by
 * logging in with ImapFlow to a mail server and to small local servers that misbehave, so that the
 * codes are those which the client really reports. The others build errors by hand, for wrapped
 * causes and for refusals that are hard to provoke.
 */
import { readFileSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { ImapFlow, type ImapFlowOptions } from 'imapflow'
import { expect, inject, test } from 'vitest'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { freePort } from '#tests/support/free-port.ts'
import { mailAccount } from '#tests/support/mail-servers/mail-account.ts'
import { classifyImapFailure, classifySmtpFailure, isLoginThrottled } from './classify-failure.ts'
import { NativeMailError } from './native-mail-error.ts'

const failureOfLogin = async (options: Partial<ImapFlowOptions>): Promise<unknown> => {
  const client = new ImapFlow({
    host: '127.0.0.1',
    port: 1,
    secure: false,
    auth: { user: 'a', pass: 'b' },
    logger: false,
    ...options,
  })
  // Node throws an 'error' event that has no listener, which would end the test run instead of
  // rejecting connect.
  client.on('error', () => undefined)
  // Returns the error as a value. An unexpected success gives a text, which is classified as
  // 'unknown' and so fails the test below.
  return client.connect().then(
    () => 'connected',
    error => error,
  )
}

/** Accepts every connection and does nothing else but `greet`. */
const serverThat = async (greet: (socket: Socket) => void): Promise<number> => {
  const server = createServer(socket => greet(socket.on('error', () => undefined)))
  afterUse(() => void server.close())
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  return (server.address() as { port: number }).port
}

test('real errors of an IMAP login get the right class', async () => {
  const account = mailAccount()
  // With this authority the chain of the certificate is accepted, so that in the case of another
  // host only the name is wrong.
  const tls = { ca: readFileSync(inject('certificates').authority) }
  const cases: [name: string, Partial<ImapFlowOptions>, classification: string][] = [
    ['a refused port', { port: await freePort() }, 'transport'],
    ['an unknown host', { host: 'no-such-host.invalid' }, 'transport'],
    ['a server that hangs up', { port: await serverThat(socket => void socket.end()) }, 'transport'],
    ['a full server', { port: await serverThat(socket => void socket.end('* BYE Full\r\n')) }, 'transport'],
    ['a silent server', { port: await serverThat(() => undefined), greetingTimeout: 200 }, 'timeout'],
    [
      'the certificate of another host',
      { port: account.tlsPort, secure: true, tls: { ...tls, servername: 'other.example' } },
      'server',
    ],
    [
      'a wrong password',
      { port: account.tlsPort, secure: true, tls, auth: { user: account.address, pass: 'wrong' } },
      'auth',
    ],
  ]
  for (const [name, options, classification] of cases) {
    // The options come last, so that the unknown host replaces the default one.
    const classified = classifyImapFailure(await failureOfLogin({ host: account.host, ...options }))
    expect(classified, name).toMatchObject({ classification })
    // A failure without a known code also falls into the class 'server'. Without this line the
    // certificate case could pass for the wrong reason.
    expect(classified.code).not.toBe('unknown')
  }
})

const withCode = (code: string) => Object.assign(new Error('refused'), { code })

test('wrapped errors are classified by their cause', () => {
  // A provider_rejected gives way to its cause only if that is a broken connection or a timeout.
  // ECONNRESET is one, so the status is 'network'; NO is not, so the rejection stands.
  const broken = new NativeMailError('provider_rejected', 'IMAP move failed', {
    cause: withCode('ECONNRESET'),
  })
  const refused = new NativeMailError('provider_rejected', 'IMAP move failed', { cause: withCode('NO') })
  expect([broken, refused].map(failure => classifySmtpFailure(failure).status)).toEqual([
    'network',
    'rejected',
  ])
  // The wrapper has no code of its own. The cause is read first, and its ConnectionTimeout becomes
  // ETIMEDOUT.
  const timeout = new VURaziError('ConnectionTimeout', 'Timeout', { code: 'ETIMEDOUT' })
  expect(classifyImapFailure(new Error('Wrapped', { cause: timeout }))).toMatchObject({ status: 'timeout' })
  // Without a code, the HTTP status forms one. It is in none of the lists, so the class is
  // 'server'.
  expect(classifyImapFailure({ httpStatus: 503 })).toEqual({
    code: 'http_503',
    classification: 'server',
    status: 'server_error',
  })
  expect([null, 'text', {}].map(failure => classifyImapFailure(failure).code)).toEqual(
    Array(3).fill('unknown'),
  )
  // Only the SMTP classification knows rejections and an unknown outcome; for IMAP both codes
  // would be server errors.
  expect(classifySmtpFailure(withCode('EENVELOPE')).status).toBe('rejected')
  expect(classifySmtpFailure(new NativeMailError('send_outcome_unknown', '')).status).toBe('unknown')
  expect(classifyImapFailure(new NativeMailError('needs_reauth', '')).status).toBe('auth_failed')
})

test('a busy server does not ask for a new password', () => {
  // The response code matches in upper or lower case. Where it does not decide, as with ALERT, the
  // text does: 'number of connections' is a marker. A bare 'too many' gives false, since only the
  // fields of a failure are read.
  expect(
    [
      { serverResponseCode: 'unavailable' },
      { serverResponseCode: 'SERVERBUG', responseText: 'Internal error occurred' },
      { responseText: 'Too many simultaneous connections' },
      { serverResponseCode: 'ALERT', responseText: 'Maximum number of connections from user+IP exceeded' },
      { responseText: 'Server Unavailable. 15' },
      { responseText: 'Temporary authentication failure' },
      { responseText: 'Internal error occurred' },
      { serverResponseCode: 'AUTHENTICATIONFAILED', responseText: 'Invalid credentials' },
      'too many',
      null,
    ].map(isLoginThrottled),
  ).toEqual([...Array(7).fill(true), false, false, false])
})
