/*
 * Takes the setup of an IMAP account through its steps: the catalogue of presets, the discovery of
 * settings for an address, the connection itself, and the hand-off to an agent. Planned answers
 * stand in for a backend that sends incomplete or odd values, and the tests check what is dropped,
 * tidied or refused. The connection tests also watch the block of the account, which has to
 * outlast failed attempts and a change of user.
 */
import { expect, test } from 'vitest'
import { ok } from '#local-backend/answers.ts'
import { SAMPLE_IMAP_LOGIN } from '#local-backend/sample/identities.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { isAccountAuthBlocked, registerTerminalAuthFailure } from '../direct/auth-failure-gate.ts'
import { NativeMailRuntime } from '../direct/runtime/mail-runtime.ts'
import { IMAP_SMTP_PATH } from './paths.ts'

const { address: email, username, password, imap, smtp } = SAMPLE_IMAP_LOGIN
const LOGIN = { profile: 'custom', email, username, password, custom: { imap, smtp } } as const

test('the catalogue keeps only presets that can be used', async () => {
  const { api, backend } = await openMailApi()
  expect(await api.listImapSmtpPresets()).toContainEqual(
    expect.objectContaining({ profile: 'icloud', imap: expect.objectContaining({ port: 993 }) }),
  )
  // Valid, but with values that get tidied: revision 0 becomes 1, the namespace loses its spaces,
  // and the absent scopes become an empty list.
  const good = {
    profile: 'naver',
    revision: 0,
    credential_kind: 'oauth2',
    imap,
    smtp,
    oauth: { namespace: ' n ' },
  }
  // Each fault spoils one field of the valid preset. The expected array has one element and
  // `toMatchObject` compares array lengths, so all three must be dropped.
  const faults = [{ profile: 'custom' }, { smtp: { ...smtp, tls: 'ssl' } }, { credential_kind: 'password' }]
  const presets = [...faults.map(fault => ({ ...good, ...fault })), good]
  backend.faults.plan(`GET ${IMAP_SMTP_PATH}/presets`, { answer: ok({ presets, agent_handoff_free: true }) })
  expect(await api.listImapSmtpCatalog()).toMatchObject({
    presets: [{ revision: 1, calendar: null, oauth: { namespace: 'n', scopes: [] } }],
    agentHandoffFree: false,
  })
})

test('discovery returns a preset, a sign-in or servers, and never an unusable result', async () => {
  const { api, backend } = await openMailApi()
  // One address for each kind of result, in the order of the expected list, which `Promise.all`
  // keeps.
  const addresses = ['a@me.com', 'a@gmail.com', email, 'a@unknown.example']
  expect(await Promise.all(addresses.map(api.discoverImapSmtpSettings))).toMatchObject([
    { kind: 'preset', profile: 'icloud' },
    { kind: 'oauth', oauthProvider: 'google' },
    { kind: 'custom', imap, smtp, username: 'email' },
    { kind: 'none', domain: 'unknown.example' },
  ])
  // Pairs of an answer and what must become of it. An unknown profile or provider turns the kind
  // into `none`, a `hosted_by` of 100 characters is cut to 80, and a host is trimmed and put in
  // lower case. The host with an underscore is refused, which leaves `smtp` null.
  const odd: readonly [object, object][] = [
    [
      { kind: 'preset', profile: 'other' },
      { kind: 'none', profile: null },
    ],
    [
      { kind: 'oauth', oauth_provider: 'other', hosted_by: 'h'.repeat(100) },
      { kind: 'none', hostedBy: 'h'.repeat(80) },
    ],
    [
      {
        imap: { ...imap, host: 'Mail.X.example ', source: 'free text' },
        smtp: { ...smtp, host: 'a_b.example' },
      },
      { imap: { host: 'mail.x.example', source: 'unknown', verified: false }, smtp: null },
    ],
  ]
  for (const [discovery, expected] of odd) {
    backend.faults.plan(`POST ${IMAP_SMTP_PATH}/discover`, { answer: ok({ discovery }) })
    expect(await api.discoverImapSmtpSettings(email)).toMatchObject(expected)
  }
})

test('only an accepted login connects the account and lifts its block, and it is never logged', async () => {
  const readLog = captureLog()
  const { api, backend, mail } = await openMailApi()
  const { accountId } = mail.of('imap')
  // Removed first, so that only the accepted login below can bring the account back.
  await api.removeAccount({ email, platform: 'imap' })
  registerTerminalAuthFailure(accountId, 'needs_reauth')

  await expect(api.connectImapSmtpAccount({ ...LOGIN, password: 'hunter2' })).rejects.toMatchObject({
    code: 'auth_failed',
    server: 'imap',
  })
  // The answer has an id but lacks the rest of an account, so it must not count as a connection.
  backend.faults.plan(`POST ${IMAP_SMTP_PATH}/accounts`, { answer: ok({ account: { id: accountId } }) })
  await expect(api.connectImapSmtpAccount({ ...LOGIN, profile: 'icloud' })).rejects.toThrow(
    'invalid account response',
  )
  // A preset profile sends no servers, although `LOGIN` passes some.
  expect(backend.requests.all.at(-1)?.json()).not.toHaveProperty('custom')
  expect([isAccountAuthBlocked(accountId), mail.find(accountId)]).toEqual([true, undefined])

  expect(await api.connectImapSmtpAccount(LOGIN)).toMatchObject({
    id: accountId,
    imapUsername: username,
  })
  expect((await api.listEmails({ accountId, limit: 1 })).emails).toHaveLength(1)
  const log = await readLog()
  expect(['succeeded profile:custom', 'hunter2', email].map(words => log.includes(words))).toEqual([
    true,
    false,
    false,
  ])
})

test('connecting an account lifts no block of the next user if the user changes meanwhile', async () => {
  const { api, backend, mail } = await openMailApi()
  const { accountId } = mail.of('imap')
  const answer = Promise.withResolvers<void>()
  backend.faults.plan(`POST ${IMAP_SMTP_PATH}/accounts`, { heldUntil: answer.promise })
  const connected = api.connectImapSmtpAccount(LOGIN)
  await backend.requests.waitFor(`POST ${IMAP_SMTP_PATH}/accounts`)
  api.startNativeMail('next user', temporaryFolder())
  // The account id is derived from the address, so it is the same for both users. The block is
  // registered while the answer is held back, and lifting it by id alone would hit the next user.
  registerTerminalAuthFailure(accountId, 'needs_reauth')
  answer.resolve()
  await connected
  expect(isAccountAuthBlocked(accountId)).toBe(true)
})

test('an account counts as connected even if its earlier login cannot be deleted from this device', async () => {
  const reconnect = () => Promise.reject(new Error('The file is in use'))
  const { api, mail } = await openMailApi({
    // A real runtime in which `reconnect` alone is replaced, so that no other step of connecting
    // fails.
    createRuntime: start => Object.assign(new NativeMailRuntime(start), { reconnect }),
  })
  const { accountId } = mail.of('imap')
  api.startNativeMail('user', temporaryFolder())
  registerTerminalAuthFailure(accountId, 'needs_reauth')
  expect(await api.connectImapSmtpAccount(LOGIN)).toMatchObject({ id: accountId })
  expect(isAccountAuthBlocked(accountId)).toBe(false)
})

test('the hand-off to an agent needs the id of its chat', async () => {
  const { api, backend } = await openMailApi()
  const handOff = () => api.startImapAgentHandoff({ email, prompt: 'Help me connect' })
  // The planned answers are used in turn: the blank id is refused, and the padded one is trimmed.
  for (const id of [' ', ' chat '])
    backend.faults.plan(`POST ${IMAP_SMTP_PATH}/agent-handoff`, { answer: ok({ project_id: id }) })
  await expect(handOff()).rejects.toThrow('startImapAgentHandoff: invalid response')
  expect(await handOff()).toEqual({ projectId: 'chat' })
})
