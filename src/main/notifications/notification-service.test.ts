/*
 * Runs the notification service against a desktop notice service on a private message bus, and for
 * Windows against a stub that records what it is asked to show. A test calls a notify method,
 * waits for the desktop to receive the notice, and then clicks it or lets it expire. Tracked
 * events and click payloads land in one shared list, which `takeEvents` empties, so every check
 * sees only what has happened since the last one, in order.
 */
import { expect, test } from 'vitest'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { initMainI18n } from '#main/foundation/translations.ts'
import { type Notice, openNotifications } from '#platform/notifications.ts'
import { openMessageBus } from '#platform/system/message-bus.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { startNoticeService } from '#tests/support/desktop/notice-service.ts'
import { startPrivateBus } from '#tests/support/desktop/private-bus.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { MAX_LIVE_NOTIFICATIONS, NotificationService } from './notification-service.ts'

const LINUX = { isWindows: false, deepLinkScheme: 'vedovud' }
const quiet = { debug() {}, info() {}, warn() {}, error() {} }

/**
 * Tracked events are recorded as arrays and click payloads as plain objects, so the two can be
 * told apart in the one list.
 */
const followClicks = (service: NotificationService) => {
  initMainI18n('en-US')
  const events: unknown[] = []
  // An event without properties leaves an undefined argument, which is dropped here so that the
  // record equals `['name']`.
  setTracker({ track: (...event) => void events.push(event.filter(Boolean)) })
  afterUse(() => setTracker(undefined))
  service.setClickHandler(payload => events.push(payload))
  return { service, takeEvents: () => events.splice(0) }
}

/**
 * Does not wait for a desktop to answer, so a test can also use the service before there is one.
 */
const openOn = (busAddress: string) => {
  const sessionBus = openMessageBus({ busAddress })
  const notifications = openNotifications({
    sessionBus,
    applicationName: 'Vedovud',
    desktopEntry: 'vedovud',
    readClickLabel: () => 'Open',
    log: quiet,
  })
  // The notices are closed before the bus that carries them.
  afterUse(() => {
    notifications.close()
    sessionBus.close()
  })
  return { notifications, ...followClicks(new NotificationService({ notifications, environment: LINUX })) }
}

const openDesktop = async (capabilities?: string[]) => {
  const { address } = await startPrivateBus()
  const desktop = await startNoticeService(address, capabilities)
  const application = openOn(address)
  // A notify call does nothing while `isSupported` is false, so without this wait the first notice
  // of a test could be lost.
  await waitFor('the answer of the desktop', () => application.service.isSupported())
  return { address, desktop, ...application }
}

/**
 * Also the exact payload expected from a click on a mail notice: sender and subject are not passed
 * on.
 */
const target = { emailId: 'm1', accountId: 'gmail-1', folderId: 'INBOX' }
const mail = { ...target, from: 'Mara', subject: 'Boats' }
const many = { ...target, count: 5, primaryFrom: 'Mara', primarySubject: 'Boats' }
/**
 * The empty texts bring out the default title and body, and their keys must be missing from the
 * click payload.
 */
const reminder = {
  title: '',
  body: '',
  eventId: 'e1',
  calendarProvider: 'google',
  notificationType: '',
  occurredAt: '',
  deepLink: '',
}

test('each kind of notice has its own text, and a click opens what it is about', async () => {
  const { desktop, service, takeEvents } = await openDesktop()
  const event = { calendar: { eventId: 'e1', calendarProvider: 'google' } }
  const coalesced = { coalesced: true, count: 5 }
  const cases: [() => void, words: string[], shown: unknown[], clicked: unknown[]][] = [
    [() => service.notifyNewMail(mail), ['New message', 'Mara: Boats'], ['notif_new_mail_shown'], [target]],
    [
      () => service.notifyNewMailCoalesced(many),
      ['5 new messages', 'Latest from Mara: Boats'],
      ['notif_new_mail_shown', coalesced],
      [target],
    ],
    [
      () => service.notifySendFailed({ ...target, subject: ' ' }),
      ['Message not delivered', '“(No subject)” could not be delivered. It is back in your drafts.'],
      ['notif_send_failed_shown'],
      [target],
    ],
    [
      () => service.notifySnoozeDue(mail),
      ['Back from snooze', 'Mara: Boats'],
      ['notif_snooze_due_shown'],
      [['notif_snooze_due_clicked'], target],
    ],
    [
      () => service.notifySnoozeDueCoalesced(many),
      ['5 conversations back from snooze', 'Latest from Mara: Boats'],
      ['notif_snooze_due_shown', coalesced],
      [['notif_snooze_due_clicked', { coalesced: true }], target],
    ],
    [
      () => service.notifyCalendarReminder(reminder),
      ['Calendar reminder', 'An event is coming up.'],
      ['notif_calendar_reminder_shown'],
      [['notif_calendar_reminder_clicked'], event],
    ],
    [
      () => service.notifyCalendarReminder({ ...reminder, title: 'Rowing', body: 'At nine' }),
      ['Rowing', 'At nine'],
      ['notif_calendar_reminder_shown'],
      [['notif_calendar_reminder_clicked'], event],
    ],
  ]
  // Each case shows one notice on the same desktop, so the index of the case is also that of its
  // notice.
  for (const [index, [notify, words, shown, clicked]] of cases.entries()) {
    notify()
    const { id, title, body } = await waitFor('the notice', () => desktop.notices[index])
    expect([title, body]).toEqual(words)
    expect(takeEvents()).toEqual([shown])
    // It can still be clicked in the desktop's list, while notices of other programs are ignored.
    desktop.expire(id)
    // No notice here has this id. Had the click been taken for one of ours, its events would turn
    // up in the check below.
    desktop.click(9000)
    desktop.click(id)
    // The service withdraws a clicked notice only after it has called the handler, so by now the
    // events are complete.
    await waitFor('the notice to go', () => desktop.withdrawn.includes(id))
    expect(takeEvents()).toEqual(clicked)
  }
})

test('text from outside stays text, whatever it contains', async () => {
  // Holds markup, two control characters that must vanish, and far more text than a notice shows.
  const subject = `<b>Ahoy</b> & "\0\u001b[31m${'é'.repeat(10_000)}`
  // Only a desktop that announces `body-markup` gets an escaped body. The other would show the
  // escapes as they are, and so would a title, which stays plain in both cases.
  for (const [capabilities, start] of [
    [['body', 'body-markup'], 'Mara: &lt;b&gt;Ahoy&lt;/b&gt; &amp; "[31mé'],
    [['body'], 'Mara: <b>Ahoy</b> & "[31mé'],
  ] as const) {
    const { desktop, service } = await openDesktop([...capabilities])
    service.notifyNewMail({ ...mail, subject })
    service.notifyCalendarReminder({ ...reminder, title: subject })
    const [{ body = '' } = {}, { title = '' } = {}] = await waitFor(
      'both notices',
      () => desktop.notices.length === 2 && desktop.notices,
    )
    expect(body.startsWith(start)).toBe(true)
    expect(body).toMatch(/é…$/)
    // The text is cut to 200 characters and an ellipsis. Escaping the two tags and the ampersand
    // adds 16, which stays below this limit.
    expect(body.length).toBeLessThan(250)
    expect(title.startsWith('<b>Ahoy</b> & "[31mé')).toBe(true)
  }
})

test('no notice stays on the screen that can no longer be clicked', async () => {
  const { desktop, service, notifications, takeEvents } = await openDesktop()
  // Shows 101 notices, one more than may live, so the first one, with id 1, has to go.
  for (let count = 0; count <= MAX_LIVE_NOTIFICATIONS; count++) service.notifyNewMail(mail)
  await notifications.settle()
  expect(desktop.withdrawn).toEqual([1])

  // Called at once, before the desktop has returned the id of the last notice.
  service.notifySendFailed(mail)
  service.closeAll()
  await notifications.settle()
  // Withdrawals may arrive in another order than the notices, hence the sorting. Equal lists also
  // prove that no notice was withdrawn twice, neither for lack of room nor by `closeAll`.
  expect(desktop.withdrawn.toSorted((one, other) => one - other)).toEqual(desktop.notices.map(({ id }) => id))
  takeEvents()
  // Clicks on withdrawn notices, one from the middle and the last one, must leave no event behind.
  // The notice that follows shows that the service still works after `closeAll`.
  desktop.click(50)
  desktop.click(desktop.notices.length)
  service.notifyNewMail(mail)
  await notifications.settle()
  expect(takeEvents()).toEqual([['notif_new_mail_shown']])
})

test('without a message bus or a notification service nothing counts as shown, and a service may start later', async () => {
  const { service, takeEvents, notifications } = openOn('unix:path=/nowhere')
  service.notifyNewMail(mail)
  service.closeAll()
  await notifications.settle()

  const { address } = await startPrivateBus()
  const late = openOn(address)
  late.service.notifyNewMail(mail)
  // Both lists are read, because the second service has replaced the tracker of the first with its
  // own.
  expect([...takeEvents(), ...late.takeEvents()]).toEqual([])
  const desktop = await startNoticeService(address)
  await waitFor('the service to be noticed', () => late.service.isSupported())
  // The earlier notice was dropped and not queued, so it has to be sent again.
  late.service.notifyNewMail(mail)
  await desktop.waitForNotice('Boats')
})

test('notices that a busy desktop shows late can still be clicked', async () => {
  const { address } = await startPrivateBus()
  const { service, takeEvents } = openOn(address)
  const desktop = await startNoticeService(address, ['body'], 2200)
  await waitFor('the answer of the desktop', () => service.isSupported())
  service.notifyNewMail(mail)
  const { id } = await desktop.waitForNotice('Boats')
  desktop.click(id)
  await waitFor('the notice to go', () => desktop.withdrawn.includes(id))
  // The list also holds the event for showing the notice, so only the presence of the payload is
  // checked.
  expect(takeEvents()).toContainEqual(target)
})

test('on Windows a click opens a link, even when the application no longer runs', () => {
  const shown: Notice[] = []
  const notifications = {
    isSupported: () => true,
    show(notice: Notice) {
      // The stub never clicks or withdraws anything. Here the link inside the toast is what
      // counts.
      shown.push(notice)
      return () => undefined
    },
    settle: async () => undefined,
    close() {},
  }
  const environment = { isWindows: true, deepLinkScheme: 'vedovud' }
  const { service, takeEvents } = followClicks(new NotificationService({ notifications, environment }))
  // The empty account must be left out of the link, and the control character and the lone
  // surrogate out of the text, as XML allows neither.
  service.notifyNewMail({ ...mail, accountId: '', emailId: 'a b&c', subject: `<i>'"\u0002\ud800&` })
  service.notifySendFailed(mail)
  service.notifyCalendarReminder(reminder)
  service.notifyCalendarReminder({ ...reminder, deepLink: 'vedovud://event/7?a=1' })
  takeEvents()
  // This link cannot be parsed, so composing the toast throws before anything is shown or tracked.
  // The list of three links below confirms that no fourth notice was added.
  service.notifyCalendarReminder({ ...reminder, deepLink: 'no address' })
  expect(takeEvents()).toEqual([])

  expect(shown[0]?.toastXml).toBe(
    '<toast launch="vedovud://notif?emailId=a+b%26c" activationType="protocol"><visual>' +
      '<binding template="ToastGeneric"><text>New message</text>' +
      '<text>Mara: &lt;i&gt;&apos;&quot;&amp;</text></binding></visual></toast>',
  )
  expect(shown.slice(1).map(({ toastXml }) => /launch="([^"]*)"/.exec(`${toastXml}`)?.[1])).toEqual([
    'vedovud://notif?emailId=m1&amp;accountId=gmail-1',
    'vedovud://open_local_page?page=calendar_event&amp;event_id=e1&amp;calendar_provider=google',
    'vedovud://event/7?a=1',
  ])
})
