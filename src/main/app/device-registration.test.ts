/*
 * Runs the device registration against a local platform server and checks both the requests it
 * receives and the events that are tracked. The steps build on each other: no session yet, two
 * calls at once, an error status, and a dropped connection.
 */
import { expect, test } from 'vitest'
import { json } from '#dev/platform-server/answers.ts'
import { registeredDevices } from '#dev/platform-server/families/device-registration.ts'
import { sessions } from '#dev/platform-server/sessions.ts'
import { EnvProvider } from '#main/foundation/env-provider.ts'
import { createLoginEndpoints } from '#main/foundation/login-endpoints.ts'
import { appFacts } from '#platform/app-facts.ts'
import { openAuthWorld } from '#tests/support/auth-world.ts'
import { DeviceRegistrationService } from './device-registration.ts'

const REGISTER = 'POST /api/vu-zodar/devices/register'

test('a device registers once for a crowd of reasons, and says how each attempt ended', async () => {
  const { platform, tracked, start } = await openAuthWorld()
  // The session exists on the server, but `auth` does not use it until `loadSession` runs below.
  const { auth } = start({ VEDOVUD_SESSION_ID: platform.store.of(sessions).open() })
  const launch = { variables: { APP_ENV: 'localhost' }, facts: appFacts }
  const service = new DeviceRegistrationService({
    auth,
    environment: new EnvProvider(createLoginEndpoints(platform.port), launch),
    device: { getDeviceId: () => 'linux-1' },
  })
  // Empties the list while reading it, so each check sees only the events since the previous one.
  // Events of the sign-in are filtered out.
  const reports = () => tracked.splice(0).filter(([name]) => name.startsWith('device_'))
  await service.register('app_start')
  // Without a loaded session, the call sends no request and does not even report a start.
  expect([platform.requests.to(REGISTER), reports()]).toEqual([[], []])

  await auth.loadSession()
  // The second call comes while the first is running and joins it: one request goes out, and the
  // events name only the first reason, 'app_start'.
  await Promise.all([service.register('app_start'), service.register('accounts_changed')])
  expect(platform.requests.to(REGISTER)).toHaveLength(1)
  expect(platform.store.of(registeredDevices).get('linux-1')).toEqual({
    ...{ device_id: 'linux-1', firebase_token: '', platform: process.platform },
    ...{ app_version: expect.stringMatching(/^\d+\./), app_type: 'vedovud' },
  })
  const duration_ms = expect.any(Number)
  const started = ['device_registration_started', { reason: 'app_start' }]
  const ended = { reason: 'app_start', duration_ms }
  expect(reports()).toEqual([started, ['device_registration_succeeded', { ...ended, status: 200 }]])

  // Once an attempt has ended, the next call starts a new one. A failure is reported but not
  // thrown, or this `await` would end the test.
  platform.faults.plan(REGISTER, { answer: json({}, 500) })
  await service.register('app_start')
  expect(reports()).toEqual([started, ['device_registration_failed', { ...ended, status: 500 }]])

  // No response arrives this time, so the event carries `error` in place of `status`.
  platform.faults.plan(REGISTER, { drop: 'before-effect' })
  await service.register('app_start')
  const error = expect.stringContaining('Network error')
  expect(reports()).toEqual([started, ['device_registration_failed', { ...ended, error }]])
})
