/*
 * Drives the connect flow without any UI: the tests call its methods in the order a user would
 * cause them, and read `snapshot` afterwards. `openForm` walks through the provider choice and the
 * preparations to the form, `begin` starts an attempt that must be accepted, and `fail` also ends
 * it. The generation that `beginConnect` hands out ties the end of an attempt to its start.
 * Lookups are answered by hand and the time is passed in as a number, so no test has to wait or
 * needs a network.
 */
import { expect, test } from 'vitest'
import type { ImapSmtpDiscovery } from '#shared/types/imap-setup.ts'
import { createImapConnectFlow, type ImapConnectFlow } from './connect-flow.ts'
import type { ImapConnectFailureDetail, ImapConnectFields } from './connect-flow-types.ts'
import { getImapConnectProfile, uniqueImapConnectOfficialLinks } from './provider-profiles.ts'

const LOGIN = { email: 'ann@firm.test', password: 'secret' }
const SERVERS = { imapHost: 'imap.firm.test', smtpHost: 'smtp.firm.test' }
const WRONG_PASSWORD = { code: 'auth_failed', loginAttempted: true }
const NOW = 1_000_000

/**
 * Ticks each preparation and moves on to the form. The ids come from the snapshot, so this works
 * for each provider. It is needed again after a wrong password, which leads back to the
 * preparations.
 */
const prepare = (flow: ImapConnectFlow): boolean => {
  for (const id of Object.keys(flow.snapshot.prepChecked)) flow.setPrepChecked(id, true)
  return flow.continueFromPrepare()
}

/** Opens the flow at the form, with everything filled in. */
const openForm = (
  profile: 'custom' | 'icloud' | 'yahoo_jp' = 'custom',
  typed: Partial<ImapConnectFields> = { ...LOGIN, ...SERVERS },
) => {
  const flow = createImapConnectFlow()
  flow.selectProvider(profile)
  prepare(flow)
  // Typed last, because choosing a provider empties the fields.
  flow.updateFields(typed)
  return flow
}

/**
 * Throws on a refusal, so that the test stops with the reason, and callers can read the fields of
 * an accepted attempt.
 */
const begin = (flow: ImapConnectFlow) => {
  const attempt = flow.beginConnect()
  if (!attempt.ok) throw new Error(`Refused: ${attempt.reason}`)
  return attempt
}

/**
 * Runs one whole attempt. The failure clears the password, so a test must type a new one before it
 * calls this again.
 */
const fail = (flow: ImapConnectFlow, detail: ImapConnectFailureDetail = WRONG_PASSWORD) => {
  const attempt = begin(flow)
  flow.finishConnectFailure(attempt.generation, detail, NOW)
  return attempt
}

/**
 * A pause has priority over a form error, so the second entry tells in both cases why the flow
 * stopped.
 */
const outcome = (flow: ImapConnectFlow) => {
  const { step, pauseReason, uiErrorKind, fields } = flow.snapshot
  return [step, pauseReason ?? uiErrorKind, fields.password]
}

/**
 * The ports 143 and 587 differ from the form's defaults, 993 and 465, so a filled field can be
 * told from an untouched one.
 */
const found = (changes: Partial<ImapSmtpDiscovery> = {}): ImapSmtpDiscovery => ({
  domain: 'firm.test',
  kind: 'custom',
  profile: null,
  oauthProvider: null,
  hostedBy: null,
  imap: { host: 'in.host.test', port: 143, tls: 'starttls', source: 'autoconfig', verified: true },
  smtp: { host: 'out.host.test', port: 587, tls: 'starttls', source: 'autoconfig', verified: true },
  username: null,
  ...changes,
})

// An unknown or missing code counts as transient. `network_policy_blocked` has a class of its own,
// but the form shows it as `invalid_request`.
test.each([
  [{ code: 'auth_failed' }, 'prepare_after_auth_failure', 'auth_retry'],
  [{ code: 'connect_rate_limited' }, 'paused_after_repeated_failure', 'rate_limited'],
  [{ code: 'http_429' }, 'paused_after_repeated_failure', 'rate_limited'],
  [{ code: 'http_422' }, 'credentials', 'invalid_request'],
  [{ code: 'provider_rejected' }, 'credentials', 'invalid_request'],
  [{ code: 'network_policy_blocked' }, 'credentials', 'invalid_request'],
  [{ code: 'provider_unavailable' }, 'credentials', 'transient'],
  [{}, 'credentials', 'transient'],
])('after %j the form is at "%s" (%s), and the password is cleared', (detail, step, why) => {
  const flow = openForm()
  fail(flow, detail)
  expect(outcome(flow)).toEqual([step, why, ''])
  // Searches the whole serialized failure, so the password would be found under any key.
  expect(JSON.stringify(flow.snapshot.lastFailure)).not.toContain(LOGIN.password)
})

test('a second wrong password pauses this address at this provider, however the user returns to it', () => {
  const flow = openForm()
  expect(fail(flow).attemptNumber).toBe(1)
  prepare(flow)
  flow.updateFields({ password: 'other' })
  expect(fail(flow).attemptNumber).toBe(2)
  expect(outcome(flow)).toEqual(['paused_after_repeated_failure', 'repeated_auth_failure', ''])
  expect(flow.beginConnect()).toEqual({ ok: false, reason: 'paused' })

  // Closing the flow and choosing the provider again must not reset the count of two.
  flow.requestClose()
  flow.selectProvider('custom')
  prepare(flow)
  // Typed letter by letter: the right address may only be longer.
  flow.updateFields({ email: 'ann@firm.test' })
  flow.updateFields({ email: 'ann@firm.test.example' })
  // Starting a lookup is the moment when the address counts as complete. The longer address has no
  // failures, so its domain is looked up.
  expect(flow.beginDiscovery()).toBe('firm.test.example')
  // Blanks and capitals make no difference: this is the paused address again. Typing it does not
  // pause yet; the lookup below does, and returns null.
  flow.updateFields({ email: ' ANN@firm.test ' })
  expect(flow.snapshot.step).toBe('credentials')
  expect([flow.beginDiscovery(), flow.snapshot.step]).toEqual([null, 'paused_after_repeated_failure'])

  // The count belongs to the address and the provider together, so the same address is free here.
  flow.selectProvider('icloud')
  prepare(flow)
  flow.updateFields(LOGIN)
  flow.beginDiscovery()
  expect(flow.snapshot.step).toBe('credentials')
  // A reconnect brings the complete address, so the pause applies at once, without a lookup.
  flow.requestReconnect('custom', LOGIN)
  expect(flow.snapshot.pauseReason).toBe('repeated_auth_failure')
})

test('a password that never reached the provider causes no pause', () => {
  const flow = openForm()
  // Three rounds, one more than the two counted failures that would pause. The attempt number
  // stays 1, because nothing is counted.
  for (let attempt = 0; attempt < 3; attempt++) {
    expect(fail(flow, { code: 'auth_failed', loginAttempted: false }).attemptNumber).toBe(1)
    expect(flow.snapshot.step).toBe('prepare_after_auth_failure')
    prepare(flow)
    flow.updateFields({ password: 'again' })
  }
})

test('the pause of a busy server ends at the given time, and never by itself if no time was given', () => {
  const flow = openForm()
  fail(flow, { code: 'http_429', retryAfterMs: 2000 })
  // The pause ends at `NOW + 2000` exactly: one millisecond earlier is refused, the time itself is
  // accepted.
  expect(flow.resumeAfterRateLimit(NOW + 1999)).toBe(false)
  expect(flow.resumeAfterRateLimit(NOW + 2000)).toBe(true)
  expect(flow.snapshot).toMatchObject({ step: 'credentials', lastFailure: null, rateLimitedUntil: null })
  flow.updateFields({ password: 'again' })
  // A wait of 0 counts as no given time, so even a much later clock does not end this pause.
  fail(flow, { code: 'http_429', retryAfterMs: 0 })
  expect(flow.resumeAfterRateLimit(NOW * 2)).toBe(false)
})

// The last column is the number of counted failures. A deferred choice of provider still counts
// the wrong password, a deferred close does not.
test.each([
  ['selectProvider', (flow: ImapConnectFlow) => flow.selectProvider('icloud'), 'prepare', 1],
  ['requestClose', (flow: ImapConnectFlow) => flow.requestClose(), 'provider_select', 0],
])('%s waits for the running attempt', (_name, act, step, count) => {
  const flow = openForm()
  const { generation } = begin(flow)
  expect(act(flow)).toBe('deferred')
  expect(flow.snapshot).toMatchObject({ step: 'checking', hasDeferredAction: true })
  // The answer is `ignored` although the call has an effect: it carries out the deferred action
  // instead of showing the failure.
  expect(flow.finishConnectFailure(generation, WRONG_PASSWORD)).toBe('ignored')
  expect(flow.snapshot).toMatchObject({ step, hasDeferredAction: false, fields: { email: '', password: '' } })
  expect([...flow.snapshot.authFailureCounts.values()]).toEqual(count ? [count] : [])
})

test('an attempt that was given up has no further effect', () => {
  const flow = openForm()
  const { generation } = begin(flow)
  // Unlike the two actions above, this does not wait. It gives up the attempt, so the old
  // generation no longer matches.
  flow.openForAdd()
  expect(flow.finishConnectSuccess(generation)).toBe('ignored')
  expect(flow.snapshot.step).toBe('provider_select')
})

test('the form refuses invalid fields, and its error disappears with the next change', () => {
  const flow = openForm('custom', { email: LOGIN.email })
  expect(flow.beginConnect()).toMatchObject({ reason: 'required_fields' })
  // A single blank is a valid password here. Only the IP address is refused below.
  flow.updateFields({ password: ' ', imapHost: '127.0.0.1', smtpHost: 'smtp.firm.test' })
  expect(flow.snapshot.uiErrorKind).toBeNull()
  expect(flow.beginConnect()).toMatchObject({ endpointErrors: [{ field: 'imapHost', kind: 'ip_literal' }] })
  flow.updateFields({ imapHost: 'imap.firm.test' })
  expect(flow.snapshot).toMatchObject({ uiErrorKind: null, endpointErrors: [] })
  // The empty user name is replaced by the address when the attempt begins.
  expect(begin(flow)).toMatchObject({ fields: { username: LOGIN.email, password: ' ' } })
  expect(flow.beginConnect()).toMatchObject({ reason: 'already_checking' })
})

test('blanks around an app password are removed, but kept in any other password', () => {
  const typed = { ...LOGIN, password: ' abcd efgh ' }
  // Only the outer blanks go; the one in the middle stays.
  expect(begin(openForm('icloud', typed)).fields.password).toBe('abcd efgh')
  expect(begin(openForm('yahoo_jp', typed)).fields.password).toBe(' abcd efgh ')
})

test('the user name follows the address as long as both are the same', () => {
  const flow = openForm('custom', { email: 'ann@firm.test', username: 'ann@firm.test' })
  flow.updateFields({ email: 'bea@firm.test' })
  expect(flow.snapshot.fields.username).toBe('bea@firm.test')
  // From here the two differ, so the next change of the address leaves the user name alone.
  flow.updateFields({ username: 'bea' })
  flow.updateFields({ email: 'cleo@firm.test' })
  expect(flow.snapshot.fields.username).toBe('bea')
})

test('a lookup fills fields that the user has not edited, and clears them for another domain', () => {
  const flow = openForm('custom', { email: LOGIN.email })
  expect(flow.beginDiscovery()).toBe('firm.test')
  // The lookup for this domain is already running, so no second one starts.
  expect(flow.beginDiscovery()).toBeNull()
  // Protects the whole server, not just the host: the port stays 465 although the lookup finds
  // 587.
  flow.updateFields({ smtpHost: 'mine.firm.test' })
  flow.applyDiscovery('other.test', found())
  // `local_part` stands for the text before the @, so the user name becomes `ann`. The answer for
  // `other.test` has changed nothing.
  flow.applyDiscovery('firm.test', found({ username: 'local_part' }))
  expect(flow.snapshot).toMatchObject({
    fields: {
      username: 'ann',
      imapHost: 'in.host.test',
      imapPort: 143,
      smtpHost: 'mine.firm.test',
      smtpPort: 465,
    },
    discovery: { status: 'done', applied: true },
  })
  // The domain is the same, so the servers stay and only the user name follows.
  flow.updateFields({ email: 'anne@firm.test' })
  expect(flow.snapshot.fields.username).toBe('anne')
  // With another domain, found values return to empty or to their defaults. The host that the user
  // typed stays.
  flow.updateFields({ email: 'ann@other.test' })
  expect(flow.snapshot).toMatchObject({
    fields: { username: '', imapHost: '', imapPort: 993, imapTls: 'implicit', smtpHost: 'mine.firm.test' },
    discovery: { status: 'idle' },
  })
})

test('an answer for a previous domain is ignored, and a lookup without an answer can be repeated', () => {
  const flow = openForm('custom', { email: LOGIN.email })
  flow.beginDiscovery()
  flow.updateFields({ email: 'ann@other.test' })
  expect(flow.beginDiscovery()).toBe('other.test')
  flow.applyDiscovery('firm.test', found())
  expect(flow.snapshot).toMatchObject({ fields: { imapHost: '' }, discovery: { status: 'loading' } })
  // Null means that the lookup gave no answer. It ends the loading state without blocking a second
  // try for the same domain.
  flow.applyDiscovery('other.test', null)
  expect(flow.beginDiscovery()).toBe('other.test')
})

test('servers that are found only after a click on “Connect” remove the error about missing servers', () => {
  const flow = openForm('custom', { email: LOGIN.email, password: 'early' })
  flow.beginDiscovery()
  // The lookup is still running, so the server fields are empty and the attempt is refused.
  expect(flow.beginConnect()).toMatchObject({ reason: 'endpoint' })
  flow.applyDiscovery('firm.test', found())
  expect(flow.snapshot).toMatchObject({ uiErrorKind: null, endpointErrors: [] })
})

test('servers that are found while the user is back at the preparations are in the form afterwards', () => {
  const flow = openForm('custom', { email: LOGIN.email })
  flow.beginDiscovery()
  // Leaving the form does not cancel the lookup; its answer is applied at this step too.
  flow.backToPrepare()
  flow.applyDiscovery('firm.test', found())
  prepare(flow)
  expect(flow.snapshot).toMatchObject({
    step: 'credentials',
    fields: { imapHost: 'in.host.test', smtpHost: 'out.host.test' },
    discovery: { applied: true },
  })
})

test('a failed attempt reports where the servers in the form came from', () => {
  const flow = openForm('custom', LOGIN)
  flow.beginDiscovery()
  flow.applyDiscovery('firm.test', found())
  // Changing only the port keeps the found host, so the source becomes `lookup_edited`. Replacing
  // the host below makes it `user`.
  flow.updateFields({ smtpPort: 465 })
  fail(flow, {})
  expect(flow.snapshot.lastFailure?.attempt).toMatchObject({
    imapSource: 'lookup',
    smtpSource: 'lookup_edited',
  })
  flow.updateFields({ smtpHost: 'mine.firm.test', password: 'again' })
  fail(flow, {})
  expect(flow.snapshot.lastFailure?.attempt).toMatchObject({ imapSource: 'lookup', smtpSource: 'user' })
})

test('the provider that a lookup names takes over the address, not the servers', () => {
  // The typed server belongs to the custom form, and must not follow to the preset.
  const flow = openForm('custom', { email: 'ann@me.test', imapHost: 'mine.firm.test' })
  flow.beginDiscovery()
  flow.applyDiscovery('me.test', found({ kind: 'preset', profile: 'icloud' }))
  expect(flow.switchToDiscoveredPreset()).toBe(true)
  expect(flow.snapshot).toMatchObject({
    step: 'prepare',
    profile: 'icloud',
    fields: { email: 'ann@me.test', imapHost: '' },
    discovery: { status: 'idle' },
  })
})

test('a provider without specific advice gets general advice, and each help page is listed once', () => {
  expect(getImapConnectProfile('aol')).toMatchObject({
    brandName: 'aol',
    slug: 'generic',
    prepItems: [{ id: 'enableImap' }, { id: 'prepareCredential' }],
    showsCustomEndpoints: false,
  })
  const item = { titleKey: '', detailKey: '' }
  // Two rules apply: a link needs https, which drops `plain` and `none`, and of equal addresses
  // the first item wins, which drops `second`.
  const links = uniqueImapConnectOfficialLinks({
    prepItems: [
      { ...item, id: 'plain', url: 'http://help.test' },
      { ...item, id: 'first', url: 'https://help.test' },
      { ...item, id: 'second', url: 'https://help.test' },
      { ...item, id: 'none', url: null },
    ],
  })
  expect(links.map(({ sourceItemId }) => sourceItemId)).toEqual(['first'])
})
