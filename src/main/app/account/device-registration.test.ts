/*
 * Runs the registration service against a local backend and compares the requests that arrive
 * there, the devices that are stored and the events that are tracked. The first test follows one
 * user through a start without a session, two simultaneous calls, an error status and a dropped
 * connection. The second changes the user while a request is still unanswered.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { registeredDevices } from '#local-backend/routes/device-registration.ts'
import type { LocalBackend } from '#local-backend/server.ts'
import { sessions } from '#local-backend/sessions.ts'
import { EnvProvider } from '#main/foundation/env-provider.ts'
import { createLoginEndpoints } from '#main/foundation/login-endpoints.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import { heldAnswer, openAuthWorld } from '#tests/support/auth-world.ts'
import { DeviceRegistrationService } from './device-registration.ts'

const REGISTER = 'POST /api/vu-zodar/devices/register'

/**
 * The session source is a parameter, so that one test can pass the real auth service and the other
 * a function whose user changes.
 */
const openService = (backend: LocalBackend, auth: Readonly<{ getSessionId(): string | null }>) => {
  const launch = { variables: { APP_ENV: 'localhost' }, facts: appFacts }
  return new DeviceRegistrationService({
    auth,
    environment: new EnvProvider(createLoginEndpoints(backend.port), launch),
    device: { getDeviceId: () => 'linux-1' },
  })
}

test('a device registers once for many simultaneous reasons, and logs how each attempt has ended', async () => {
  const { backend, tracked, start } = await openAuthWorld()
  const { auth } = start({ VEDOVUD_SESSION_ID: backend.store.of(sessions).open() })
  const service = openService(backend, auth)
  // Taking the events out of the list means that each call returns only those since the previous
  // call.
  const reports = () => tracked.splice(0).filter(([name]) => name.startsWith('device_'))
  await service.register('app_start')
  // The session has not been loaded yet, so the call ends before a request or an event.
  expect([backend.requests.to(REGISTER), reports()]).toEqual([[], []])

  await auth.loadSession()
  // The first call stores its request before it waits, so the second finds it and joins. That is
  // why the events below name only "app_start".
  await Promise.all([service.register('app_start'), service.register('accounts_changed')])
  expect(backend.requests.to(REGISTER)).toHaveLength(1)
  expect(backend.store.of(registeredDevices).get('linux-1')).toEqual({
    device_id: 'linux-1',
    firebase_token: '',
    platform: process.platform,
    app_version: expect.stringMatching(/^\d+\./),
    app_type: 'vedovud',
  })
  const duration_ms = expect.any(Number)
  const started = ['device_registration_started', { reason: 'app_start' }]
  const ended = { reason: 'app_start', duration_ms }
  expect(reports()).toEqual([started, ['device_registration_succeeded', { ...ended, status: 200 }]])

  // The earlier request is over and no longer remembered, so the same user causes a new one. An
  // error status still counts as an answer: the event has a status and no error.
  backend.faults.plan(REGISTER, { answer: json({}, 500) })
  await service.register('app_start')
  expect(reports()).toEqual([started, ['device_registration_failed', { ...ended, status: 500 }]])

  // Without an answer there is no status, and the event has the error's text instead.
  backend.faults.plan(REGISTER, { drop: 'before-effect' })
  await service.register('app_start')
  const error = expect.stringContaining('Network error')
  expect(reports()).toEqual([started, ['device_registration_failed', { ...ended, error }]])
})

test('the device registers for a new user while the request for the previous one still hangs', async () => {
  const { backend } = await openAuthWorld()
  const open = () => backend.store.of(sessions).open()
  const users = [open(), open()]
  const service = openService(backend, { getSessionId: () => users[0] ?? null })
  const late = heldAnswer(json({}))
  backend.faults.plan(REGISTER, { answer: late.answer })
  const first = service.register('app_start')
  // The user changes only after the first request has arrived, so that the held answer belongs to
  // that request.
  await backend.requests.waitFor(REGISTER)
  users.shift()
  // This has to finish while the first answer is still held. If the call joined the first request,
  // it would wait forever, because the release comes after it.
  await service.register('app_start')
  late.release()
  await first
  expect(backend.requests.to(REGISTER)).toHaveLength(2)
  // The store uses the device's id as its key, so two requests for "linux-1" cannot leave two
  // entries.
  expect(backend.store.of(registeredDevices).size).toBe(1)
})
