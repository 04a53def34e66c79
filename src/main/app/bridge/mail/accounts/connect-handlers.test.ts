/*
 * Checks how accounts are connected through the bridge: which arguments are refused, and what the
 * answers hold when a search for settings, a connection or a hand-off succeeds or fails.
 * openAdding supplies the calls together with a local backend, whose record of requests shows
 * whether anything was sent. Apart from null, the bad logins are made from a valid one by small
 * changes, so a refusal can be traced to its change.
 */
import { expect, test } from 'vitest'
import { ok } from '#local-backend/answers.ts'
import { SAMPLE_IMAP_LOGIN } from '#local-backend/sample/identities.ts'
import { IMAP_SMTP_PATH } from '#main/mail-api/accounts/paths.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { openAdding } from '#tests/support/mailbox/open-adding.ts'
import { connectHandlers } from './connect-handlers.ts'

const { address: email, username, password, imap, smtp } = SAMPLE_IMAP_LOGIN
const LOGIN = { profile: 'custom', email, username, password, custom: { imap, smtp } }

/**
 * Changes the IMAP server alone; the SMTP server stays valid, so a refusal must come from the
 * changed field.
 */
const withImap = (change: object) => ({ ...LOGIN, custom: { imap: { ...imap, ...change }, smtp } })

test('invalid arguments are refused without a request', async () => {
  const { addAccount, backend, connectImap } = await openAdding()
  // Several values lie just past a limit: 321 characters for the address, 1025 for the password,
  // 254 for the host, and the ports 0 and 65536. The profile "icloud" fails here because LOGIN
  // also names servers, which only "custom" may do.
  const badLogins = [
    null,
    [LOGIN],
    { ...LOGIN, name: 'Mara' },
    { ...LOGIN, profile: 'other', custom: undefined },
    { ...LOGIN, profile: 'icloud' },
    { ...LOGIN, email: '' },
    { ...LOGIN, email: 'a'.repeat(321) },
    { ...LOGIN, username: 'a\rb' },
    { ...LOGIN, password: 'a\nb' },
    { ...LOGIN, password: 'a'.repeat(1025) },
    { ...LOGIN, password: 1234 },
    { ...LOGIN, custom: undefined },
    { ...LOGIN, custom: { imap } },
    { ...LOGIN, custom: { imap, smtp, pop: imap } },
    ...['', 'a'.repeat(254), 'a\nb'].map(host => withImap({ host })),
    ...[0, 65_536, 1.5, '993'].map(port => withImap({ port })),
    withImap({ tls: 'none' }),
    withImap({ rejectUnauthorized: false }),
  ]
  for (const login of badLogins)
    expect(await connectImap(login)).toMatchObject({
      error: { message: 'Invalid IMAP/SMTP preset credentials' },
    })

  for (const [provider, options, message] of [
    ['imap', undefined, 'Unsupported provider: imap'],
    ['google', null, 'Invalid reconnect options'],
    ['google', [], 'Invalid reconnect options'],
    ['google', { reconnectAccountId: ' ' }, 'Invalid reconnect account'],
    ['google', { reconnectAccountId: 7 }, 'Invalid reconnect account'],
    ['google', { loginHint: null }, 'Invalid login hint'],
  ])
    expect(await addAccount(provider, options)).toMatchObject({ error: { message } })
  // One check after both loops covers all the refusals: had a bad value been let through, its
  // request would be listed here.
  expect(backend.requests.all.filter(({ path }) => /oauth|imap-smtp\/accounts$/.test(path))).toEqual([])

  // The unchanged login and an empty hint succeed, which shows that the refusals above come from
  // the arguments and not from the setup.
  expect(await connectImap(LOGIN)).toMatchObject({ success: true })
  expect(await addAccount('google', { loginHint: '' })).toMatchObject({ success: true })
})

test('the wizard finds a preset, which the test cannot reach, and passes the failure on to an agent', async () => {
  const { api, backend, connectImap, service } = await openAdding()
  const handlers = connectHandlers({ emailApi: api, mailService: service })
  const window = {} as PlatformWindow
  // Serves both lists, because the presets are the data itself in the first answer and a field of
  // it in the second.
  const presets = expect.arrayContaining([expect.objectContaining({ profile: 'icloud' })])
  expect(await handlers.listImapSmtpPresets()).toMatchObject({ data: presets })
  expect(await handlers.listImapSmtpCatalog()).toMatchObject({ data: { presets } })
  expect(await handlers.discoverImapSmtp(window, '')).toMatchObject({ success: false })
  expect(await handlers.discoverImapSmtp(window, 'a@me.com')).toMatchObject({ data: { profile: 'icloud' } })
  // Without servers this login is valid for a preset, so it passes the argument check and the
  // failure comes from the attempt to connect.
  expect(await connectImap({ profile: 'naver', email, username, password })).toMatchObject({
    error: { providerMessage: 'Only servers on this machine are tried' },
  })

  const handOff = (prompt: string) => handlers.startImapAgentHandoff(window, { email, prompt })
  // Planned before the empty prompt is tried, so that refusal is not due to a route without an
  // answer. The project_id of the reply reaches the window as projectId.
  backend.faults.plan(`POST ${IMAP_SMTP_PATH}/agent-handoff`, { answer: ok({ project_id: 'p1' }) })
  expect(await handOff('')).toMatchObject({ success: false })
  expect(await handOff('Help me connect')).toMatchObject({ data: { projectId: 'p1' } })
})
