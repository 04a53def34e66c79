import { expect, test, vi } from 'vitest'
import { forceOffline } from '#main/foundation/offline-switch.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { mailAccount } from '#tests/support/mail-servers/mail-account.ts'
import { endpointOf, trustTestAuthority } from '#tests/support/mail-servers/mail-credentials.ts'
import { scriptedImapServer } from '#tests/support/mail-servers/scripted-imap-server.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { MailApiError } from '../mail-api-error.ts'
import { type DeviceProbeOutcome, explainConnectFailure, probeDeviceLogin } from './device-login-probe.ts'

const LOGIN = { profile: 'naver', username: 'ada.lovelace', password: 'correct horse' } as const
const REFUSAL = { message: 'Refused', code: 'auth_failed', server: 'imap', httpStatus: 401 } as const

test('the probe distinguishes four results, and logs neither user name nor password', async () => {
  trustTestAuthority()
  const readLog = captureLog()
  const { username, password } = LOGIN
  const account = mailAccount()
  expect(await probeDeviceLogin(endpointOf(account, 'starttls'), account.address, account.password)).toBe(
    'ok',
  )

  const server = await scriptedImapServer()
  const clock = manualClock()
  const probe = () => probeDeviceLogin(endpointOf(server, 'implicit'), username, password, clock)
  server.answer(/^LOGIN/, ({ text }) => [`NO [AUTHENTICATIONFAILED] Refused: ${text}`])
  expect(await probe()).toBe('auth_failed')
  server.answer(/^LOGIN/, ['NO Too many simultaneous connections'])
  expect(await probe()).toBe('throttled')
  server.answer(/^LOGIN/, async () => {
    await clock.advance(10_000)
    return []
  })
  expect(await probe()).toBe('unreachable')
  await expect.poll(server.openConnections).toBe(0)

  const log = await readLog()
  expect(log).toMatch(/outcome:ok.*outcome:auth_failed.*Refused.*outcome:throttled.*probe budget exceeded/s)
  for (const secret of [username, password, account.address, account.password])
    expect(log).not.toContain(secret)
})

test('no login is sent to a server without STARTTLS, nor in offline mode', async () => {
  const server = await scriptedImapServer({ offersStartTls: false })
  expect(await probeDeviceLogin(endpointOf(server, 'starttls'), 'ada', 'secret')).toBe('unreachable')
  forceOffline(true)
  afterUse(() => forceOffline(false))
  expect(await probeDeviceLogin(endpointOf(server, 'implicit'), 'ada', 'secret')).toBe('unreachable')
  expect(server.commands.filter(({ text }) => text.includes('secret'))).toEqual([])
})

test('only a refusal that the device can disprove becomes a regional block', async () => {
  const imap = { host: 'imap.mail.test', port: 993, tls: 'implicit' } as const
  const listPresets = async () => (['icloud', 'naver'] as const).map(profile => ({ profile, imap }))
  const probe = vi.fn(async (): Promise<DeviceProbeOutcome> => 'ok')
  const error = new MailApiError({ ...REFUSAL, providerMessage: 'Wrong password' })

  const unprobed: Parameters<typeof explainConnectFailure>[] = [
    [{ ...LOGIN, profile: 'icloud' }, error, { listPresets, probe }],
    [{ ...LOGIN, profile: 'daum' }, error, { listPresets, probe }],
    [LOGIN, new MailApiError({ ...REFUSAL, reason: 'imap_disabled' }), { listPresets, probe }],
    [LOGIN, new MailApiError({ ...REFUSAL, server: 'smtp' }), { listPresets, probe }],
    [LOGIN, new MailApiError({ ...REFUSAL, code: 'timeout' }), { listPresets, probe }],
    [LOGIN, error, { listPresets: () => Promise.reject(new Error('Down')), probe }],
  ]
  for (const given of unprobed)
    expect(await explainConnectFailure(...given)).toStrictEqual({ error: given[1] })

  const explained = await explainConnectFailure(LOGIN, error, { listPresets, probe })
  expect(probe.mock.calls).toEqual([[imap, LOGIN.username, LOGIN.password]])
  expect(explained).toMatchObject({
    deviceProbe: 'ok',
    error: { ...REFUSAL, reason: 'provider_region_blocked' },
  })
  expect(explained.error).toHaveProperty('providerMessage', undefined)
  probe.mockResolvedValue('throttled')
  expect(await explainConnectFailure(LOGIN, error, { listPresets, probe })).toEqual({
    error,
    deviceProbe: 'throttled',
  })
})
