/*
 * Sends damaged sign-in data through connectImap and addAccount, and expects a fixed error message
 * for each before a sign-in request reaches the backend. The bad logins are built from one valid
 * LOGIN. At the end valid data passes through the same two calls, which shows that the refusals
 * come from the damaged values and not from the setup.
 */
import { expect, test } from 'vitest'
import { SAMPLE_IMAP_LOGIN } from '#local-backend/sample/identities.ts'
import { openAdding } from '#tests/support/open-adding.ts'

const { address: email, username, password, imap, smtp } = SAMPLE_IMAP_LOGIN
const LOGIN = { profile: 'custom', email, username, password, custom: { imap, smtp } }

/**
 * Changes fields of the IMAP server only, so the SMTP part stays valid and cannot be the cause of
 * a refusal.
 */
const withImap = (change: object) => ({ ...LOGIN, custom: { imap: { ...imap, ...change }, smtp } })

test('bad arguments are refused without a request', async () => {
  const { addAccount, backend, connectImap } = await openAdding()
  // Ports 0 and 65,536 lie just outside the range 1 to 65,535, and '993' has the right digits but
  // the wrong type.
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
  // Opening the application may cause other requests, so only the paths of a sign-in are counted.
  expect(backend.requests.all.filter(({ path }) => /oauth|imap-smtp\/accounts$/.test(path))).toEqual([])

  expect(await connectImap(LOGIN)).toMatchObject({ success: true })
  // An empty hint is accepted, although null is refused above.
  expect(await addAccount('google', { loginHint: '' })).toMatchObject({ success: true })
})
