/*
 * Tests notification settings, classifications and snapshots, partly through the mail API against
 * the local backend and partly by calling the parsers directly. The API tests change the device id
 * or the session id between or during requests, to see whose settings are used and whether a late
 * answer is refused. The parser tests share sample objects that build on each other, and damage a
 * single part of them at a time.
 */
import { expect, test, vi } from 'vitest'
import { json } from '#local-backend/answers.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { deviceConfigService } from '#main/foundation/device-identity.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { createEmailApiService } from '../email-api-service.ts'
import { parseCloudNotificationSettings, parseNotificationSnapshot } from '../wire/notifications.ts'

const SETTINGS = '/api/vu-zodar/settings'
const PATCH = `PATCH ${SETTINGS}/notification_settings`
const CLASSIFY = 'POST /api/velmora-agent/notification-classifications'

test('a device has its own modes until they are reset', async () => {
  const { api, backend } = await openMailApi()
  // Lets one test act as two devices by changing the returned id.
  const deviceId = vi.spyOn(deviceConfigService, 'getDeviceId').mockReturnValue('linux-1')
  await api.setEnhancedNotificationsEnabled(true)
  const changed = await api.setCloudNotificationMode('vedovud_needs_you')
  expect(changed).toEqual({
    device_settings_supported: true,
    device_override: true,
    device_limit_reached: false,
    default_mode: 'vedovud_needs_you',
    accounts: {},
    enhanced_notifications_enabled: true,
  })
  await api.setCloudAccountNotificationMode(' Ann@X.example ', 'none')
  const both = await api.setCloudAccountNotificationMode('bo@x.example', 'primary')
  expect(both.accounts).toEqual({ 'ann@x.example': { mode: 'none' }, 'bo@x.example': { mode: 'primary' } })
  const one = await api.setCloudAccountNotificationMode('ANN@x.example', null)
  expect(one.accounts).toEqual({ 'bo@x.example': { mode: 'primary' } })
  // Removing an account that has no mode of its own changes nothing and is not an error.
  expect(await api.setCloudAccountNotificationMode('unknown@x.example', null)).toEqual(one)
  expect(await api.getCloudNotificationSettings()).toEqual(one)

  // The second device has no modes of its own and sees the default `all`, not the choice of the
  // first.
  deviceId.mockReturnValue('linux-2')
  const elsewhere = await api.getCloudNotificationSettings()
  expect(elsewhere).toMatchObject({ default_mode: 'all', device_override: false })
  deviceId.mockReturnValue('linux-1')
  // After the reset, the first device must read exactly what a device without its own modes reads.
  expect(await api.resetDeviceNotificationSettings()).toEqual(elsewhere)
  deviceId.mockRestore()
  // A request without the parameter would add null to the set, so this also proves that no request
  // lacked it.
  const devices = backend.requests.all.map(({ query }) => query.get('notification_device_id'))
  expect(new Set(devices)).toEqual(new Set(['linux-1', 'linux-2']))
})

test('if the server has no modes for devices, nothing is written', async () => {
  const { api, backend } = await openMailApi()
  const settings = {
    default_mode: 'all',
    accounts: {},
    device_settings_supported: false,
    device_override: true,
  }
  const answer = json({ settings: { notification_settings: settings } })
  // Planned twice, because both setters read the settings before they write. That read is where
  // they learn that the server has no device settings.
  backend.faults.plan(`GET ${SETTINGS}`, { answer }, 2)
  const refusal = { code: 'device_settings_unsupported' }
  await expect(api.setCloudNotificationMode('none')).rejects.toMatchObject(refusal)
  await expect(api.setCloudAccountNotificationMode('a@x.example', null)).rejects.toMatchObject(refusal)
  expect(backend.requests.to(PATCH)).toEqual([])
})

test('when another user signs in during a request, nothing of the first one is returned or changed', async () => {
  const { auth, environment, keychain, backend } = await openMailApi()
  const first = auth.getSessionId()
  // The service asks for the session id through a closure, so assigning this variable is the same
  // as another user signing in.
  let sessionId: string | null = first
  const api = createEmailApiService({ auth: { getSessionId: () => sessionId }, environment, keychain })
  const arrivals = { platform: 'gmail', accountEmail: 'a@x.example', arrivals: [] }
  // Each pair names the request during which the user changes. `setCloudNotificationMode` is
  // listed twice, since it can be interrupted while reading the settings or while writing them.
  const operations: readonly [Endpoint, () => Promise<unknown>][] = [
    [`GET ${SETTINGS}`, () => api.getCloudNotificationSettings()],
    [`GET ${SETTINGS}`, () => api.setCloudNotificationMode('none')],
    [PATCH, () => api.setCloudNotificationMode('none')],
    [PATCH, () => api.setEnhancedNotificationsEnabled(true)],
    [`DELETE ${SETTINGS}/notification_settings/device`, () => api.resetDeviceNotificationSettings()],
    [CLASSIFY, () => api.getNotificationClassifications(arrivals)],
  ]
  for (const [endpoint, operation] of operations) {
    // Every round has to start with the first user again, as the previous one ended with the
    // second.
    sessionId = first
    const assertSameSession = api.captureNotificationSession()
    // Some endpoints occur in several rounds, so waiting for a fixed number could be satisfied by
    // an earlier request.
    const asked = backend.requests.to(endpoint).length
    backend.faults.plan(endpoint, { delayMs: 50 })
    // The expectation is attached before anything else is awaited; otherwise the rejection could
    // arrive while nobody handles it.
    const outcome = expect(operation(), endpoint).rejects.toMatchObject({ code: 'session_changed' })
    await backend.requests.waitFor(endpoint, asked + 1)
    // Passes while the session is unchanged. The same function must throw after the change, as
    // checked at the end of the round.
    assertSameSession()
    sessionId = 'second'
    await outcome
    expect(assertSameSession).toThrow('Another user')
  }
  // One from each operation that was interrupted at the PATCH. The operation interrupted while
  // reading must not go on to write.
  expect(backend.requests.to(PATCH)).toHaveLength(2)
  for (const { headers } of backend.requests.all) expect(headers.cookie).toBe(`session_id=${first}`)
})

test('a lost request is not sent again once its user has signed out', async () => {
  const { auth, environment, keychain, backend } = await openMailApi()
  let sessionId: string | null = auth.getSessionId()
  const api = createEmailApiService({ auth: { getSessionId: () => sessionId }, environment, keychain })
  const signedOut = Promise.withResolvers<void>()
  // The request is held until the sign-out and then dropped, so the client notices the lost
  // connection only when the session has gone.
  backend.faults.plan(`GET ${SETTINGS}`, { heldUntil: signedOut.promise, drop: 'before-effect' })
  const outcome = expect(api.getCloudNotificationSettings()).rejects.toThrow()
  await backend.requests.waitFor(`GET ${SETTINGS}`)
  // Must come before the promise is resolved, or the client could still see the old session when
  // it decides about a retry.
  sessionId = null
  signedOut.resolve()
  await outcome
  expect(backend.requests.to(`GET ${SETTINGS}`)).toHaveLength(1)
})

test('every new message gets its classification, or all fail', async () => {
  const { api, mail, backend } = await openMailApi()
  const mailbox = mail.of('gmail')
  const letter = mailbox.deliver({ subject: 'A question', isBulk: false })
  // A date as in a mail header: 08:00 at -0800 is 16:00 UTC, which is the time expected in the
  // request below.
  const arrival = { threadId: 'thread', receivedAt: 'Sat, 2 Jan 2027 08:00:00 -0800 (PST)' }
  const classify = (messageIds: readonly string[], receivedAt = arrival.receivedAt) =>
    api.getNotificationClassifications({
      platform: 'gmail',
      accountEmail: mailbox.owner.address,
      arrivals: messageIds.map(messageId => ({ ...arrival, messageId, receivedAt })),
    })
  // A message that the backend does not know still gets an entry, so the caller finds a result for
  // each id it asked about.
  expect([...(await classify([letter.id, 'gone']))]).toEqual([
    [letter.id, { status: 'classified', category: 'needs_you' }],
    ['gone', { status: 'unavailable' }],
  ])
  expect(backend.requests.to(CLASSIFY)[0]?.json()).toMatchObject({
    arrivals: [{ received_at: '2027-01-02T16:00:00.000Z' }, {}],
  })
  await expect(classify(['a'], 'lately')).rejects.toThrow('without a valid date')
  // Still only the first request: an unreadable date is refused before anything is sent.
  expect(backend.requests.to(CLASSIFY)).toHaveLength(1)

  // In turn: no object of states, no state for the requested `a`, and a classified state without a
  // category.
  const failures: readonly [states: unknown, message: string][] = [
    [[], 'Notification classification response missing'],
    [{ b: { status: 'pending' } }, 'Notification classification state missing'],
    [{ a: { status: 'classified', category: '' } }, 'Invalid notification classification state'],
  ]
  for (const [states, message] of failures) {
    backend.faults.plan(CLASSIFY, { answer: json({ states }) })
    await expect(classify(['a'])).rejects.toThrow(message)
  }
})

/**
 * The capitals in the address and the `extra` field must both be gone after parsing.
 */
const settings = { default_mode: 'focused_only', accounts: { 'Ann@X.example': { mode: 'none', extra: 1 } } }
const anchor = {
  platform: 'gmail',
  account: 'a@x.example',
  message_id: 'm',
  thread_id: 't',
  date: '2027-01-02',
  category: 'needs_you',
  todo_id: 'todo',
  status: 'classified',
  notify: true,
}
/**
 * Has no `reset` and no `deliveries`. The second classification is a deletion, which needs nothing
 * but its id.
 */
const whole = {
  version: '7',
  settings,
  classifications: [anchor, { deleted: true, todo_id: 'old' }],
  classification_enabled: true,
  unavailable_accounts: ['imap-a'],
}
const mail = { ...anchor, event_id: 'e', sender: 'Bo', subject: '' }
/**
 * What is left of `mail` once the fields that a delivery does not keep are taken out; the
 * underscored names exist only to drop them.
 */
const { status: _status, notify: _notify, todo_id: _todo, ...delivery } = mail
const reminder = {
  delivery_type: 'calendar_reminder',
  delivery_id: 'd',
  event_id: 'e',
  calendar_provider: 'google',
  notification_type: 'reminder',
  title: 'Lunch',
  body: '',
  deep_link: 'vedovud://open_local_page',
  occurred_at: '2027-01-02T08:00:00Z',
}

test('a snapshot is complete, or contains only what is new', () => {
  expect(parseNotificationSnapshot(undefined)).toBeUndefined()
  // A missing `reset` is read as true. The deletion is filled up with empty texts, `filtered` and
  // `notify: false`, so that it has the same fields as other entries.
  expect(parseNotificationSnapshot({ ...whole, deliveries: [mail, reminder] })).toEqual({
    ...whole,
    reset: true,
    deliveries: [delivery, reminder],
    settings: {
      default_mode: 'focused_only',
      accounts: { 'ann@x.example': { mode: 'none' } },
      enhanced_notifications_enabled: false,
    },
    classifications: [
      anchor,
      {
        platform: '',
        account: '',
        message_id: '',
        thread_id: '',
        date: '',
        category: '',
        todo_id: 'old',
        status: 'filtered',
        notify: false,
        deleted: true,
      },
    ],
  })
  // With `reset: false` the other parts may be missing. `toStrictEqual` also makes sure that they
  // are absent and not set to undefined.
  const news = { version: '8', reset: false, classifications: [] }
  expect(parseNotificationSnapshot(news)).toStrictEqual(news)
  // A time without a zone is read as UTC, while the plain day in `anchor` stays as it is.
  const dated = { ...anchor, date: '2027-01-02T08:00:00' }
  expect(parseNotificationSnapshot({ ...news, classifications: [dated] })?.classifications).toEqual([
    { ...anchor, date: '2027-01-02T08:00:00.000Z' },
  ])
})

// Midnight without a zone means a whole day. Turning it into a UTC time could show it on the day
// before in zones west of UTC.
test.each([
  ['2027-01-02T08:00:00', '2027-01-02T08:00:00.000Z'],
  // An all-day event.
  ['2027-01-02T00:00:00', '2027-01-02T00:00:00'],
])('a reminder of %s leads to %s', (written, occurred_at) => {
  const deliveries = [{ ...reminder, occurred_at: written }]
  expect(parseNotificationSnapshot({ ...whole, deliveries })?.deliveries).toEqual([
    { ...reminder, occurred_at },
  ])
})

test.each<[change: object | null, message: string]>([
  [null, 'Invalid notification snapshot'],
  [{ version: '' }, 'Invalid notification snapshot'],
  [{ classifications: {} }, 'Invalid notification snapshot'],
  [{ settings: undefined }, 'Invalid notification snapshot'],
  [{ classification_enabled: 1 }, 'Invalid notification snapshot'],
  [{ unavailable_accounts: [1] }, 'Invalid notification snapshot'],
  [{ deliveries: {} }, 'Invalid notification deliveries'],
])('a snapshot with %j fails', (change, message) => {
  // `change &&` passes null on as the snapshot itself; the other rows replace one field of a valid
  // snapshot. Null is an error, whereas undefined gives undefined.
  expect(() => parseNotificationSnapshot(change && { ...whole, ...change })).toThrow(message)
})

test('invalid entries of a snapshot do not hide the others', () => {
  // The first entry has no id to delete and the second has a number for `notify`, so only `anchor`
  // remains.
  const classifications = [{ deleted: true }, { ...anchor, notify: 1 }, anchor]
  const deliveries = [null, { ...mail, message_id: '' }, { ...reminder, event_id: '' }, reminder]
  // An unknown mode removes the settings from the snapshot but leaves the rest usable. Settings
  // that are missing from a complete snapshot make it fail instead.
  const damaged = { ...settings, accounts: { a: { mode: 'a newer one' } } }
  const snapshot = parseNotificationSnapshot({ ...whole, classifications, deliveries, settings: damaged })
  expect(snapshot).toMatchObject({ classifications: [anchor], deliveries: [reminder] })
  expect(snapshot).not.toHaveProperty('settings')
})

// Called directly, the parser throws for a single bad account and does not return the valid part.
test.each<[change: unknown, message: string]>([
  [[], 'Missing notification settings'],
  [{ ...settings, default_mode: 'some' }, 'Invalid default notification mode'],
  [{ ...settings, accounts: [] }, 'Invalid notification accounts'],
  [{ ...settings, accounts: { a: null } }, 'Invalid account notification mode'],
])('settings of %j fail as a whole', (damaged, message) => {
  expect(() => parseCloudNotificationSettings(damaged)).toThrow(message)
})

test('device settings are only reported if the server supports them', () => {
  const device = { device_override: true, device_limit_reached: 'yes' }
  const parse = (isSupported: unknown) =>
    parseCloudNotificationSettings({ ...settings, ...device, device_settings_supported: isSupported })
  // Only a real `true` counts as support; 1 does not, and the device fields are then left out.
  expect(parse(1)).not.toHaveProperty('device_override')
  expect(parse(true)).toMatchObject({ device_override: true, device_limit_reached: false })
})
