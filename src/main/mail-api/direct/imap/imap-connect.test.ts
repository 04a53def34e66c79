/*
 * Logs in through `connectImap` to a real Dovecot and to scripted servers whose replies each test
 * sets. The tests check that a login is sent only inside verified TLS, which failures count
 * towards blocking an account, and what reaches the log. Refusal counts and the offline switch
 * outlive a single connection, so they are reset after each test.
 */
import { Socket } from 'node:net'
import { afterEach, beforeAll, expect, inject, onTestFinished, test, vi } from 'vitest'
import { forceOffline } from '#main/foundation/offline-switch.ts'
import { recordOf } from '#shared/outside-values.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { issueCertificate } from '#tests/support/mail-servers/certificates.ts'
import { mailAccount } from '#tests/support/mail-servers/mail-account.ts'
import { credentialsFor, trustTestAuthority } from '#tests/support/mail-servers/mail-credentials.ts'
import {
  type ScriptedImapServer,
  scriptedImapServer,
} from '#tests/support/mail-servers/scripted-imap-server.ts'
import { openRelay } from '#tests/support/relay.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { isAccountAuthBlocked, resetAuthFailureState } from '../auth-failure-gate.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import { connectImap } from './imap-connect.ts'

const TLS_MODES = ['implicit', 'starttls'] as const

const onNeedsReauth = vi.fn()

/**
 * Closes the client when the test ends. A failed login leaves nothing to close here, because
 * `connectImap` closes its client before it throws.
 */
const connect = async (credentials: MailCredentials) => {
  const client = await connectImap({
    credentials,
    onNeedsReauth,
    // These fixed numbers reappear in the expected log line as `pool_live:1 pool_cap:4`.
    poolStats: () => ({ live: 1, capacity: 4 }),
  })
  onTestFinished(() => client.close())
  return client
}

/**
 * Matches both ways to log in, so an empty result means that no credentials were sent in either
 * form.
 */
const loginsAt = ({ commands }: ScriptedImapServer) =>
  commands.filter(({ text }) => /^(LOGIN|AUTHENTICATE)/.test(text))

// Certificates are really verified in these tests, so without this step even the good ones would
// be refused.
beforeAll(trustTestAuthority)
afterEach(() => {
  resetAuthFailureState()
  onNeedsReauth.mockClear()
  forceOffline(false)
})

test.each(TLS_MODES)('logs in to Dovecot with %s TLS, and not with a wrong password', async tls => {
  const readLog = captureLog()
  const credentials = credentialsFor(mailAccount(), tls)
  expect(await connect(credentials)).toMatchObject({ usable: true, secureConnection: true })
  await expect(connect({ ...credentials, password: 'wrong' })).rejects.toMatchObject({ code: 'needs_reauth' })
  // The line break directly after `pool_cap:4` also proves that a successful login logs no
  // `response:` part.
  expect(await readLog()).toMatch(
    /Connected account_id:\S+ host:localhost reason:ok elapsed_ms:\d+ pool_live:1 pool_cap:4\n/,
  )
  expect(await readLog()).toMatch(/Connect failed .* reason:auth .* response:Authentication failed/)
  expect(await readLog()).not.toContain(credentials.email)
})

test('a large message is uploaded over a slow line as long as there is progress', async () => {
  const server = await scriptedImapServer({ capabilities: ['LITERAL+'] })
  server.answer(/^APPEND/, ['OK Done'])
  // The relay sits between client and server, which lets the test slow the line down.
  const line = await openRelay({ port: server.tlsPort })
  const client = await connect(credentialsFor({ ...server, tlsPort: line.port }))
  const { socket } = recordOf(client)
  if (!(socket instanceof Socket)) throw new Error('The client has no socket')
  // The rest is then in the system's buffers, which report no progress.
  socket.setTimeout(3000).once('drain', () => socket.setTimeout(0))
  // The delay starts only now, so the login itself runs at full speed.
  line.delayMs = 20
  // The pattern has 16 bytes and fits exactly 1,500,000 times, so the message ends with a complete
  // line.
  const raw = Buffer.alloc(24_000_000, 'Subject: Plans\r\n')
  expect(await client.append('Sent', raw)).toMatchObject({ destination: 'Sent' })
  // Comparing the full text shows that no piece was lost or reordered when the upload was split
  // up.
  expect(server.commands.at(-1)?.text).toContain(raw.toString())
})

test('tells the server its name and nothing else, and only inside TLS', async () => {
  const server = await scriptedImapServer({ capabilities: ['ID'] })
  await connect(credentialsFor(server, 'starttls'))
  const sent = (isEncrypted: boolean) =>
    server.commands.filter(command => command.isEncrypted === isEncrypted).map(({ text }) => text)
  // An exact list: anything else sent before encryption, such as ID or a login, would fail here.
  expect(sent(false)).toEqual(['CAPABILITY', 'STARTTLS'])
  expect(sent(true)).toContain('ID ("name" "Vedovud")')
})

test.each([
  ['is not offered', { offersStartTls: false }, 'OK Begin'],
  ['is refused', {}, 'NO Not today'],
  ['is skipped by the greeting', { greeting: '* PREAUTH Come in' }, 'OK Begin'],
])('no login is sent when STARTTLS %s', async (_, options, reply) => {
  const server = await scriptedImapServer(options)
  server.answer(/^STARTTLS/, [reply])
  // The error has to mention STARTTLS, so that a failure for another reason does not pass.
  await expect(connect(credentialsFor(server, 'starttls'))).rejects.toThrow(/STARTTLS/)
  expect(loginsAt(server)).toEqual([])
  // The server notices the closed connection a little later, hence the polling.
  await expect.poll(server.openConnections).toBe(0)
})

test.each([
  ['ERR_TLS_CERT_ALTNAME_INVALID', { host: 'other.test', days: 1 }],
  ['CERT_HAS_EXPIRED', { host: 'localhost', days: 0 }],
])('no login is sent after %s', async (code, content) => {
  // Each certificate has a single fault, the wrong host name or a lifetime of zero days, so the
  // error code shows which check refused it.
  const certificates = issueCertificate(inject('certificates'), temporaryFolder(), content)
  const server = await scriptedImapServer({ certificates })
  for (const tls of TLS_MODES)
    await expect(connect(credentialsFor(server, tls))).rejects.toMatchObject({ code })
  expect(loginsAt(server)).toEqual([])
})

test('a wrong password is tried three times in a row, then no more', async () => {
  const server = await scriptedImapServer()
  const credentials = credentialsFor(server)
  const refuse = async (times: number) => {
    server.answer(/^LOGIN/, ['NO [AUTHENTICATIONFAILED] Wrong'])
    for (let attempt = 0; attempt < times; attempt++)
      await expect(connect(credentials)).rejects.toThrow('IMAP authentication failed')
  }
  // Two refusals, a success and two more refusals make four in total but never three in a row. The
  // success clears the count, so only the next refusal reports the account.
  await refuse(2)
  server.answer(/^LOGIN/, ['OK Welcome'])
  await connect(credentials)
  await refuse(2)
  expect(onNeedsReauth).not.toHaveBeenCalled()
  await refuse(1)
  expect(onNeedsReauth.mock.calls).toEqual([[credentials.account_id]])

  // The blocked account must be stopped before any network traffic, so the server's command count
  // stays the same.
  const commandCount = server.commands.length
  await expect(connect(credentials)).rejects.toMatchObject({
    code: 'needs_reauth',
    message: 'Mailbox authentication is paused until reconnect',
  })
  expect(server.commands).toHaveLength(commandCount)
})

test.each([
  ['a limit', 'NO [LIMIT] Slow down', 'provider_throttled'],
  ['too many connections', 'NO Too many simultaneous connections', 'provider_throttled'],
  ['a lost connection', undefined, 'ClosedAfterConnectTLS'],
])('a login that fails for %s does not count as a refusal', async (_, reply, code) => {
  const server = await scriptedImapServer()
  server.answer(/^LOGIN/, (__, socket) => {
    // Dropping the socket without a reply plays the lost connection.
    if (!reply) socket.destroy()
    return reply ? [reply] : []
  })
  const credentials = credentialsFor(server)
  // Four attempts are one more than the three refusals that block an account. If these failures
  // counted, the fourth would be rejected with `needs_reauth` and the server would see only three
  // logins.
  for (let attempt = 0; attempt < 4; attempt++)
    await expect(connect(credentials)).rejects.toMatchObject({ code })
  expect(loginsAt(server)).toHaveLength(4)
  expect(isAccountAuthBlocked(credentials.account_id)).toBe(false)
})

test('neither name nor password is logged if a server repeats the login', async () => {
  const readLog = captureLog()
  const server = await scriptedImapServer()
  server.answer(/^LOGIN/, ({ text }) => [`NO Refused: ${text}`])
  // The password starts with the user name, so replacing "ada" first would leave the rest of the
  // password readable. Its quote is escaped with a backslash in the command, and its parentheses
  // have a meaning in regular expressions.
  const credentials = { ...credentialsFor(server), username: 'ada', password: 'ada"s (secret)' }
  await expect(connect(credentials)).rejects.toThrow()
  expect(await readLog()).toContain('response:Refused: LOGIN "***" "***"')
})

test('an answer beyond the limits closes the connection, and its error is handled', async () => {
  const server = await scriptedImapServer()
  const client = await connect(credentialsFor(server))
  // Announces a literal of 2,000,000,000 bytes, far above the client's limit of 30 MiB (31,457,280
  // bytes). The announcement alone has to be enough, as the content never follows.
  server.answer(/^NOOP/, ['* 1 FETCH (BODY[] {2000000000}'])
  // An `error` event without a listener would be thrown by Node, so this also relies on the
  // listener that `connectImap` adds.
  await client.noop()
  await expect.poll(() => [client.usable, server.openConnections()]).toEqual([false, 0])
})

test('nothing connects while a developer has turned on offline mode', async () => {
  const server = await scriptedImapServer()
  forceOffline(true)
  await expect(connect(credentialsFor(server))).rejects.toMatchObject({ code: 'ENETDOWN' })
  // No command at all, not even CAPABILITY: the switch is checked before a client is created.
  expect(server.commands).toEqual([])
})
