/*
 * Takes an IMAP and SMTP login from the wizard's form through to the registered account, against a
 * local backend and test mail servers. Each test opens a world of its own and, where it needs a
 * failure, plans it at the backend or a mail server before making the call that shall meet it. It
 * then compares the answer with such traces as the account registry, the tracked events and the
 * commands the servers heard. The last test lists accounts instead of connecting one, to see a
 * stored password tried again.
 */
import { expect, inject, test, vi } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { accountTroubles } from '#local-backend/mail/accounts.ts'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { IMAP_SMTP_PATH } from '#main/mail-api/accounts/paths.ts'
import { clearAuthFailures } from '#main/mail-api/direct/auth-failure-gate.ts'
import type { ImapSmtpCustom } from '#shared/types/account.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { freePort } from '#tests/support/free-port.ts'
import { createCertificates, issueCertificate } from '#tests/support/mail-servers/certificates.ts'
import { mailAccount } from '#tests/support/mail-servers/mail-account.ts'
import { endpointOf, trustTestAuthority } from '#tests/support/mail-servers/mail-credentials.ts'
import { openDirectMail } from '#tests/support/mail-servers/open-direct-mail.ts'
import { scriptedImapServer } from '#tests/support/mail-servers/scripted-imap-server.ts'
import { smtpServer } from '#tests/support/mail-servers/smtp-server.ts'
import { openAdding } from '#tests/support/mailbox/open-adding.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'

const CONNECT = `POST ${IMAP_SMTP_PATH}/accounts`

/**
 * IMAP is offered under implicit TLS and SMTP under STARTTLS, so one good login covers both ways
 * to encrypt. connectTo swaps single endpoints and keeps the rest working, which pins a failure on
 * the server under test.
 */
const openServers = async () => {
  trustTestAuthority()
  const account = mailAccount()
  const { address, password } = account
  const smtp = await smtpServer(account)
  const custom = { imap: endpointOf(account, 'implicit'), smtp: endpointOf(smtp, 'starttls') }
  const login = { profile: 'custom', email: address, username: address, password, custom }
  const world = await openAdding()
  const connectTo = (servers: Partial<ImapSmtpCustom>) =>
    world.connectImap({ ...login, custom: { ...custom, ...servers } })
  return { ...world, account, smtp, login, connectTo, accountId: `imap-${address}` }
}

test('a right password connects the mailbox, which a list that lacks it does not drop', async () => {
  const { backend, connectImap, login, accountId, events, pushed, service } = await openServers()
  // The list stays empty for every refresh of this test, so the new account can survive only
  // because refreshWithoutDropping preserves it.
  backend.faults.plan('GET /api/vu-zodar/mailbox/accounts', { answer: ok({ accounts: [] }) }, 9)
  expect(await connectImap(login)).toMatchObject({ data: { id: accountId } })
  // One entry exactly: the empty list did remove the accounts known before, and spared the added
  // one alone.
  expect(service.listKnownAccounts()).toMatchObject([{ id: accountId }])
  expect(events).toContainEqual(expect.objectContaining({ name: 'account_add_succeeded', account_count: 4 }))
  expect(pushed('onAccountsChanged')).toHaveLength(1)
})

test('an account is connected also when the answer is lost', async () => {
  const { backend, connectImap, login, accountId, mailbox, events } = await openServers()
  // The backend has connected the account by the time its answer is dropped. findConnected then
  // forces a refresh and finds the account in the list, which turns the failure into a success.
  backend.faults.plan(CONNECT, { drop: 'after-effect' })
  expect(await connectImap(login)).toMatchObject({ data: { id: accountId } })
  expect(mailbox.accounts.has(accountId)).toBe(true)
  expect(events.map(({ name }) => name)).not.toContain('account_add_failed')
  // The count is 4 as after an ordinary answer, although the refresh has registered the account by
  // now: knownAccountCount was read before the request. Read here, it would count the new account
  // twice.
  expect(events).toContainEqual(expect.objectContaining({ name: 'account_add_succeeded', account_count: 4 }))

  // Now the account is registered before the request, so findConnected gives up without a refresh.
  // Otherwise the old entry would pass for proof of a password that was never tried.
  backend.faults.plan(CONNECT, { drop: 'before-effect' })
  expect(await connectImap({ ...login, password: 'another' })).toMatchObject({ success: false })
})

test('an account that is connected again keeps its folders, also while no list of accounts comes', async () => {
  const { backend, connectImap, mail, mailbox } = await openAdding()
  const { accountId: id, owner } = mail.of('imap')
  const folders = mailbox.accounts.get(id)?.folders
  // Without folders to begin with, the comparison at the end would prove nothing.
  expect(folders?.primary?.length).toBeGreaterThan(0)
  const login = { profile: 'icloud', email: owner.address, username: owner.address, password: 'new' }
  const account = { id, email: owner.address, profile: 'icloud' }
  // The answer carries no folders, and the failing list below cannot supply them. They can come
  // only from the old entry, through registerAddedAccounts.
  backend.faults.plan(CONNECT, { answer: ok({ account }) })
  backend.faults.plan('GET /api/vu-zodar/mailbox/accounts', { answer: json({}, 500) }, 9)
  expect(await connectImap(login)).toMatchObject({ data: { id, folders } })
})

test('the backend writes the account, and never its password', async () => {
  const { backend, connectImap, login } = await openServers()
  const write = vi.spyOn(backend.store.database, 'write')
  await connectImap(login)
  const written = JSON.stringify(write.mock.calls)
  // The address has to be found as well: it shows that the spy saw the account being written, so
  // that the missing password means something.
  expect([written.includes(login.email), written.includes(login.password)]).toEqual([true, false])
})

test('an account whose user has signed out meanwhile is not listed for the next one', async () => {
  const { backend, connectImap, login, accountId, mailbox, service, open } = await openServers()
  const { promise: heldUntil, resolve: release } = Promise.withResolvers<void>()
  backend.faults.plan(CONNECT, { heldUntil })
  const connected = connectImap(login)
  // The request must be under way before the sign-out. Its session lease then belongs to the first
  // user, and the answer arrives in the session of the next.
  await backend.requests.waitFor(CONNECT)
  await service.close()
  await open('next user')
  release()
  // The call still succeeds, because the backend did connect the account. Only the registration is
  // skipped, as the lease no longer holds.
  expect([(await connected).success, mailbox.accounts.has(accountId)]).toEqual([true, false])
})

test('a refusal names its server, and never repeats the password', async () => {
  const readLog = captureLog()
  const { backend, connectImap, connectTo, login, smtp, events } = await openServers()
  const refused = { code: 'auth_failed', loginAttempted: true }
  const wrong = await connectImap({ ...login, password: 'hunter2' })
  expect(wrong).toMatchObject({ error: { ...refused, server: 'imap' } })
  // A plain wrong password gets no further reason, and SMTP hears nothing once IMAP has refused.
  expect([wrong.success || wrong.error.reason, smtp.commands]).toEqual([undefined, []])

  // The server echoes the password in its reply, so the check at the end also covers text that
  // comes from outside. IMAP accepts this login, which leaves SMTP as the one to blame.
  smtp.fail('login', { reply: `535 5.7.139 Authentication is disabled (${login.password})` }, 1)
  const disabled = await connectTo({})
  expect(disabled).toMatchObject({ error: { ...refused, server: 'smtp', reason: 'smtp_auth_disabled' } })
  // A 4xx reply is temporary in SMTP. It must not be reported as a wrong password, or the user
  // would change one that is right.
  smtp.fail('login', { reply: '454 4.7.0 Try again later' }, 1)
  expect(await connectTo({})).toMatchObject({ error: { code: 'provider_unavailable', server: 'smtp' } })

  expect(backend.store.of(imapAccounts).all()).toEqual([])
  const written = (await readLog()) + JSON.stringify([events, wrong, disabled])
  expect(written).not.toMatch(new RegExp(`hunter2|${login.password}`))
})

test('no password is sent to a server before it has proved its identity', async () => {
  const { account, connectTo } = await openServers()
  // Two ways to fail the identity check: an authority that is not trusted, and a trusted one whose
  // certificate names another host.
  const strangers = createCertificates(temporaryFolder())
  const otherHost = issueCertificate(inject('certificates'), temporaryFolder(), { host: 'x.test', days: 1 })
  const expectFailure = async (server: 'imap' | 'smtp', endpoint: object, reason: string, said = /./) =>
    expect(await connectTo({ [server]: endpoint })).toMatchObject({
      error: {
        code: 'provider_unavailable',
        server,
        reason,
        loginAttempted: false,
        providerMessage: expect.stringMatching(said),
      },
    })

  // Neither server can upgrade its connection. The login has to end there instead of going on in
  // plain text.
  const plainImap = await scriptedImapServer({ offersStartTls: false })
  const plainSmtp = await smtpServer(account)
  plainSmtp.fail('starttls', { reply: '502 Not implemented' })
  await expectFailure('imap', endpointOf(plainImap, 'starttls'), 'starttls_missing')
  await expectFailure('smtp', endpointOf(plainSmtp, 'starttls'), 'starttls_missing')
  // Only the commands of the faulty servers are gathered. When SMTP is the faulty one, the working
  // IMAP server may well have received a login.
  const heard = [...plainImap.commands.map(({ text }) => text), ...plainSmtp.commands]

  for (const [certificates, said] of [
    [strangers, /unable to verify|self-signed/],
    [otherHost, /does not match/],
  ] as const) {
    const [imap, smtp] = [await scriptedImapServer({ certificates }), await smtpServer(account, certificates)]
    // Under implicit TLS the certificate comes first of all, under STARTTLS only after some plain
    // commands, so the check has to hold in both places.
    for (const tls of ['implicit', 'starttls'] as const) {
      await expectFailure('imap', endpointOf(imap, tls), 'certificate_refused', said)
      await expectFailure('smtp', endpointOf(smtp, tls), 'certificate_refused', said)
    }
    heard.push(...imap.commands.map(({ text }) => text), ...smtp.commands)
  }
  // The pattern covers LOGIN and AUTHENTICATE of IMAP as well as AUTH of SMTP.
  expect(heard.filter(command => /^(LOGIN|AUTH)/i.test(command))).toEqual([])

  const nobody = { host: 'localhost', port: await freePort(), tls: 'implicit' }
  await expectFailure('imap', nobody, 'connection_refused')
  await expectFailure('smtp', nobody, 'connection_refused')
})

test('a refusal by a provider that bars other regions is explained when this device gets in', async () => {
  const { backend, connectImap, login, events } = await openServers()
  const { custom, ...credentials } = login
  // The preset points at the local test servers, so the login that the device tries for itself
  // reaches them and gets in.
  const preset = { profile: 'naver', credential_kind: 'app_password', ...custom }
  backend.faults.plan(`GET ${IMAP_SMTP_PATH}/presets`, { answer: ok({ presets: [preset] }) })
  // The backend reports a refused login while the same credentials work from here. That
  // contradiction is what yields the region as the reason.
  backend.faults.plan(CONNECT, { answer: json({ detail: { code: 'auth_failed', server: 'imap' } }, 401) })
  expect(await connectImap({ ...credentials, profile: 'naver' })).toMatchObject({
    error: { reason: 'provider_region_blocked' },
  })
  expect(events).toContainEqual(expect.objectContaining({ name: 'account_add_failed', device_probe: 'ok' }))
})

test('a stored password is verified at the real servers', async () => {
  const { api, backend, accountId, smtp } = await openDirectMail({ messagesPerMailbox: 0 })
  backend.store.of(accountTroubles).set(accountId, { needsReauth: true })
  // Fails a single login: the first list leaves the account paused, and the second finds the
  // password accepted.
  smtp.fail('login', { reply: '535 No' }, 1)
  const isPaused = async () => (await api.listAccounts()).find(({ id }) => id === accountId)?.needsReauth
  expect(await isPaused()).toBe(true)
  clearAuthFailures(accountId)
  expect(await isPaused()).toBe(false)
})
