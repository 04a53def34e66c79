/*
 * Runs a whole mailbox against the local backend and follows notifications from the server's
 * answer to the state, the badge and the messages pushed to the windows. Some tests let the long
 * poll bring snapshots and deliveries. Others switch it off, so that settings change only through
 * the reads and writes under test. Races are made repeatable by holding a planned answer until a
 * promise resolves, and by waiting for a request to be counted before the next step.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { notificationState } from '#local-backend/mail/notification-state.ts'
import { createMailbox, openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { _applyNotificationSnapshot } from './deliveries.ts'
import * as settings from './settings.ts'

const SETTINGS = '/api/vu-zodar/settings'
/**
 * Planned faults and request counts are keyed by method and path, as in this string.
 */
const PATCH = `PATCH ${SETTINGS}/notification_settings`

/** Opens a mailbox with enhanced notifications, and with both inboxes in the cache. */
const openEnhanced = async () => {
  const opened = await openMailbox({ messagesPerMailbox: 20 })
  const { backend, mail, mailbox, service } = opened
  const server = backend.store.of(notificationState)
  const deliveries: unknown[] = []
  // Listening starts before the stream is awaited, so a delivery wrongly emitted from the first
  // snapshot would show up in `deliveries`.
  service.onNotificationDeliveries(batch => deliveries.push(...batch))
  for (const { accountId } of [mail.of('gmail'), mail.of('outlook')])
    await service.updateFolderManual(accountId, service.getInboxFolderId(accountId))
  await settings.setEnhancedNotificationsEnabled(mailbox, true)
  // Whatever arrives up to the first snapshot counts as old. A test that delivered mail before
  // this point could wait for news that is not emitted.
  await waitFor('the first snapshot', () => mailbox.notificationStreamInitialized)
  return { ...opened, server, deliveries }
}

test('the first snapshot is no news; later deliveries resolve only for accounts in a mode that wants them', async () => {
  const { mail, mailbox, service, server, deliveries, pushed } = await openEnhanced()
  const gmail = mail.of('gmail')
  const letter = gmail.deliver({ subject: 'Could you help me?', attachments: [] })
  await waitFor('the delivery', () => deliveries.length === 1)
  expect(deliveries).toMatchObject([{ message_id: letter.id, category: 'needs_you' }])
  const [delivery] = deliveries as Parameters<typeof service.resolveNotificationDelivery>
  const isWanted = () => service.resolveNotificationDelivery(delivery) !== null
  // The account is known and enhanced notifications are on, but its mode is still "all", in which
  // a delivery is not announced. The category mode set next turns the same delivery into a
  // message.
  expect(isWanted()).toBe(false)

  await settings.setAccountNotificationMode(mailbox, gmail.accountId, 'vedovud_needs_you')
  expect(service.resolveNotificationDelivery(delivery)).toMatchObject({
    id: letter.id,
    accountId: gmail.accountId,
    folderId: 'INBOX',
    unread: true,
  })
  // Each variant breaks one condition: the category is not in the mode, the Gmail address is not
  // that of the Outlook account, and the last address belongs to no account.
  expect([
    service.resolveNotificationDelivery({ ...delivery, category: 'upcoming' }),
    service.resolveNotificationDelivery({ ...delivery, platform: 'outlook' }),
    service.resolveNotificationDelivery({ ...delivery, account: 'nobody@x.example' }),
  ]).toEqual([null, null, null])

  // In a category mode, only the deliveries tell the windows about new mail.
  const announced = pushed('onNewMailArrived').length
  const second = gmail.deliver({ subject: 'And now?', attachments: [] })
  // Both the cached letter and its delivery must have arrived before the count is compared.
  // Otherwise an unchanged count could just mean that nothing has happened yet.
  await waitFor('the second letter', () => service.getLocalEmailById(second.id))
  await waitFor('its delivery', () => deliveries.length === 2)
  expect(pushed('onNewMailArrived')).toHaveLength(announced)

  await settings.setAccountNotificationMode(mailbox, gmail.accountId, 'primary_only')
  const promotion = gmail.deliver({ subject: 'Half price', category: 'promotions', attachments: [] })
  await waitFor('the promotion', () => service.getLocalEmailById(promotion.id))
  gmail.deliver({ subject: 'Dinner', category: 'primary', attachments: [] })
  await waitFor('the news of the dinner', () => pushed('onNewMailArrived').length > announced)
  // One entry after two letters: the dinner was pushed and the promotion was not. The promotion
  // was already in the cache before the dinner was sent, so it had its chance.
  expect(pushed('onNewMailArrived').slice(announced)).toEqual([
    { accountId: gmail.accountId, enhancedNotificationsEnabled: true },
  ])

  await settings.setEnhancedNotificationsEnabled(mailbox, false)
  expect(isWanted()).toBe(false)
  // Read before closing, because closing clears the state and the late snapshot needs real
  // settings to carry.
  const { settings: lastSettings } = mailbox.notificationState
  await service.close()
  const late = {
    version: '1',
    reset: false,
    classifications: [],
    ...(lastSettings && { settings: lastSettings }),
  }
  // The user id is null by now, so the snapshot must be dropped whole. If it set the initialized
  // flag, the first snapshot of the next opening would pass for news.
  _applyNotificationSnapshot(mailbox, late)
  expect([mailbox.notificationState.settings, mailbox.notificationStreamInitialized]).toEqual([null, false])
  // Made while the mailbox is closed, so it belongs to how things stand at the next opening and is
  // not announced.
  const missed = server.remind()
  await service.openForUser('user')
  await waitFor('the first snapshot of the new opening', () => mailbox.notificationStreamInitialized)
  const reminder = server.remind()
  await waitFor('the later reminder', () => {
    expect(deliveries).toContainEqual(reminder)
    return true
  })
  // Checked after the later reminder has come through, which shows that the stream was delivering
  // by then.
  expect(deliveries).not.toContainEqual(missed)
})

test.each([
  { owner: 'only an IMAP mailbox', removed: ['gmail', 'outlook'] as const },
  { owner: 'no mailbox', removed: ['gmail', 'outlook', 'imap'] as const },
])('the reminders of a calendar also reach a user with $owner', async ({ removed }) => {
  const { backend, mail, mailbox, service, open } = await createMailbox({ messagesPerMailbox: 1 })
  // Accounts are disconnected before the mailbox opens, so it starts without them.
  for (const provider of removed) mail.disconnect(mail.of(provider).accountId)
  const deliveries: unknown[] = []
  service.onNotificationDeliveries(batch => deliveries.push(...batch))
  await open()
  await waitFor('the first snapshot', () => mailbox.notificationStreamInitialized)
  const reminder = backend.store.of(notificationState).remind()
  await waitFor('the reminder', () => deliveries.length > 0)
  expect(deliveries).toEqual([reminder])
})

test('the badge counts by category, and whole inboxes of accounts that are told of everything', async () => {
  const { mail, mailbox, service, server } = await openEnhanced()
  const [gmail, outlook] = [mail.of('gmail'), mail.of('outlook')]
  expect(service.getNotificationBadgeMode()).toBe('all')
  await settings.setAccountNotificationMode(mailbox, gmail.accountId, 'vedovud_needs_you')
  // One account with a mode other than "all" is enough to switch the badge to counting by
  // category.
  expect(service.getNotificationBadgeMode()).toBe('vedovud_important')
  // Outlook still follows the default "all", so its whole unread inbox counts. Gmail adds only
  // messages whose category its mode wants, which is none so far.
  const inboxUnread = outlook.messages.filter(
    ({ unread, folderIds }) => unread && folderIds.includes(outlook.folderId('inbox')),
  ).length
  const waitForCount = (count: number) =>
    waitFor(`a count of ${count}`, async () => (await service.countNotificationBadge()) === count)
  await waitForCount(inboxUnread)

  const wanted = gmail.deliver({ subject: 'Could you help me?', attachments: [] })
  const news = gmail.deliver({ subject: 'Our news', isBulk: true, attachments: [] })
  // Two letters arrived but the count rises by one, because the bulk letter is not in the wanted
  // category.
  await waitForCount(inboxUnread + 1)
  const list = () => service.listNotificationEmails(gmail.accountId, 0, 0)
  expect(await list()).toMatchObject({
    emails: [{ emailId: wanted.id, subject: wanted.subject }],
    hasMore: false,
  })
  // A new verdict replaces the old one for the same message, so the count changes without any new
  // mail.
  server.classify(gmail, news, 'needs_you')
  await waitForCount(inboxUnread + 2)
  expect((await list()).emails).toHaveLength(2)
  gmail.update(wanted.id, { unread: false })
  await waitForCount(inboxUnread + 1)

  await settings.setAccountNotificationMode(mailbox, outlook.accountId, 'none')
  // Outlook no longer adds anything. Of the two wanted Gmail letters one has been read, which
  // leaves 1.
  await waitForCount(1)
  expect(await service.listNotificationEmails(outlook.accountId, 0, 0)).toEqual({
    emails: [],
    hasMore: false,
  })
  // An offset must be a whole number from 0 up, and the start time must be neither negative nor
  // NaN. Zero is valid for both, as the calls above show.
  for (const [offset, sinceTs] of [
    [-1, 0],
    [0.5, 0],
    [0, -1],
    [0, Number.NaN],
  ] as const)
    await expect(service.listNotificationEmails(gmail.accountId, offset, sinceTs)).rejects.toThrow(
      'Invalid notification page',
    )
  await expect(service.listNotificationEmails('gmail-nobody', 0, 0)).rejects.toThrow('Mailbox unavailable')
})

test('a read that a write overtakes answers what was written, and writes do not undo each other', async () => {
  const { backend, mail, mailbox, pushed } = await openMailbox({ longPollOptions: { enabled: false } })
  const [gmail, outlook] = [mail.of('gmail'), mail.of('outlook')]
  const answered = Promise.withResolvers<void>()
  backend.faults.plan(`GET ${SETTINGS}`, { heldUntil: answered.promise })
  const read = settings.getCloudNotificationSettings(mailbox)
  // The read has to be under way before the write starts. It remembers the write revision at its
  // start, finds it raised when its answer comes, and begins again, this time returning the
  // written settings from the state.
  await backend.requests.waitFor(`GET ${SETTINGS}`, 1)
  const written = await settings.setEnhancedNotificationsEnabled(mailbox, true)
  answered.resolve()
  expect(await read).toEqual(written)
  expect(written.enhanced_notifications_enabled).toBe(true)

  // Started together, the writes still run one after the other. Since a write sends the modes of
  // the other accounts along, overlapping ones could drop each other's change.
  await Promise.all([
    settings.setAccountNotificationMode(mailbox, gmail.accountId, 'vedovud_needs_you'),
    settings.setAccountNotificationMode(mailbox, outlook.accountId, 'none'),
  ])
  expect(await settings.getCloudNotificationSettings(mailbox)).toMatchObject({
    accounts: {
      [gmail.owner.address]: { mode: 'vedovud_needs_you' },
      [outlook.owner.address]: { mode: 'none' },
    },
  })
  // Null removes the account's own mode, so it falls back to the default, which is "all" here.
  await settings.setAccountNotificationMode(mailbox, outlook.accountId, null)
  expect(settings.getNotificationMode(mailbox, outlook.accountId)).toBe('all')
  expect(pushed('onAccountsUpdated').at(-1)).toEqual({ reason: 'notification_scope' })
})

test('while the backend is away after a start, the settings are those of the last run', async () => {
  const { backend, mailbox, service, open } = await openMailbox({ longPollOptions: { enabled: false } })
  await settings.setEnhancedNotificationsEnabled(mailbox, true)
  await settings.setNotificationMode(mailbox, 'none')
  const { settings: written } = mailbox.notificationState
  await service.close()
  // The read fails for as long as the fault stands, until `bringBack` lifts it.
  const bringBack = backend.faults.plan(`GET ${SETTINGS}`, { answer: { status: 503 } }, Infinity)
  await open()
  // The failed read falls back to the stored settings but does not adopt them. If it did, later
  // calls would return them from the state without asking the server again.
  expect(await settings.getCloudNotificationSettings(mailbox)).toEqual(written)
  // Another device may have changed the settings.
  expect(mailbox.notificationState.settings).toBeNull()
  bringBack()
  await settings.getCloudNotificationSettings(mailbox)
  expect(mailbox.notificationState.settings).toEqual(written)
})

test('an older state from the stream does not undo a write', async () => {
  const { backend, mail, mailbox, service } = await openEnhanced()
  const POLL = 'GET /api/vu-zodar/poll/mail'
  const { settings: before } = mailbox.notificationState
  const written = Promise.withResolvers<void>()
  const old = { version: 'old', reset: false, classifications: [], settings: before }
  const answer = json({ status: 0, events: [], next_stream_id: '0-0', notifications: old })
  // The answer with the old settings is held until the write is done, so it is older than the
  // write but arrives after it.
  backend.faults.plan(POLL, { answer, heldUntil: written.promise })
  const polls = backend.requests.to(POLL).length
  mail.of('gmail').deliver({ subject: 'Wakes the stream' })
  // The held poll must be out before the write begins, or there would be no old answer on its way.
  await backend.requests.waitFor(POLL, polls + 1)
  const adopted: unknown[] = []
  service.onNotificationStateChanged(() => adopted.push(mailbox.notificationState.settings?.default_mode))
  await settings.setNotificationMode(mailbox, 'none')
  written.resolve()
  await backend.requests.waitFor(POLL, polls + 2)
  // The number of state changes is not fixed, so only the distinct modes are compared. Applying
  // the old settings would add the earlier default mode as a second value.
  expect(new Set(adopted)).toEqual(new Set(['none']))
})

test('a write that is refused, or answered when the user has gone, changes nothing', async () => {
  const { backend, mail, mailbox, config, api } = await openMailbox({ longPollOptions: { enabled: false } })
  const before = await settings.getCloudNotificationSettings(mailbox)
  backend.faults.plan(PATCH, { answer: json({}, 500) })
  await expect(settings.setEnhancedNotificationsEnabled(mailbox, true)).rejects.toThrow()

  let isSameSession = true
  const captureNotificationSession = () => () => {
    if (!isSameSession) throw new Error('Another user has signed in')
  }
  // The copy shares `notificationState` with the real mailbox, so a wrongly adopted answer would
  // be seen in the comparison with `before`.
  const changing = { ...mailbox, api: { ...api, captureNotificationSession } }
  const answered = Promise.withResolvers<void>()
  backend.faults.plan(PATCH, { heldUntil: answered.promise })
  const write = settings.setNotificationMode(changing, 'none')
  // The expectation is attached before the answer is released, so the rejection is handled as soon
  // as it happens.
  const outcome = expect(write).rejects.toThrow('Another user')
  // The refused write was the first PATCH, so this one is the second. That it is sent at all shows
  // that a failed write does not block the queue.
  await backend.requests.waitFor(PATCH, 2)
  // The user changes after the request has gone out, so the check made once the answer is in has
  // to reject it.
  isSameSession = false
  answered.resolve()
  await outcome
  expect(mailbox.notificationState.settings).toEqual(before)

  const requests = backend.requests.all.length
  for (const [refused, message] of [
    [() => settings.setLegacyNotificationMode(mailbox, 'primary'), 'Invalid legacy notification mode'],
    [() => settings.setNotificationMode(mailbox, 'some'), 'Invalid mail notification mode'],
    [() => settings.setEnhancedNotificationsEnabled(mailbox, 'yes'), 'Invalid notification opt-in'],
    [() => settings.setAccountNotificationMode(mailbox, 'gmail-nobody', 'none'), 'Mailbox unavailable'],
    [
      () => settings.setAccountNotificationMode(mailbox, mail.of('gmail').accountId, undefined),
      'Invalid mail notification mode',
    ],
  ] as const)
    await expect(refused()).rejects.toThrow(message)
  // Bad values and unknown accounts are turned down before anything is sent. Undefined is refused
  // as well, unlike null, which clears a mode.
  expect(backend.requests.all).toHaveLength(requests)

  expect(settings.getNotificationMode(mailbox)).toBe('all')
  expect(await settings.setLegacyNotificationMode(mailbox, 'none')).toBe('none')
  // Without enhanced notifications the mode comes from this device's config, so both readings give
  // the value just stored.
  expect([settings.getNotificationMode(mailbox), config.getMailNotificationMode()]).toEqual(['none', 'none'])
})
