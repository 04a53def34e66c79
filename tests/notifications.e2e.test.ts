/*
 * Checks notices of mail and events against a notification service that the test runs on the
 * application's own message bus. Mail is delivered in the backend, the service records the notices
 * that are shown and withdrawn, and the test clicks them by their number. The first test goes
 * through the reasons for a notice one after another, hiding the window before most of them, since
 * a click brings it back. The second leaves the choice to the server and looks at the full list of
 * notices. Both end with the demand that no notice stays behind.
 */
import { existsSync } from 'node:fs'
import { expect, test } from 'vitest'
import { notificationState } from '#local-backend/mail/notification-state.ts'
import { outlookSends } from '#local-backend/mail/sending/outlook-sends.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { waitForReload } from './support/app/reload-page.ts'
import { composeData } from './support/compose-data.ts'
import { dataOf } from './support/data-of.ts'
import { startNoticeService } from './support/desktop/notice-service.ts'
import { offerService } from './support/desktop/private-bus.ts'
import { startStopwatch } from './support/stopwatch.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/** Shorter than the half minute after which the application looks for mail by itself. */
const NOTICE_LIMIT_MS = 15_000
const SCREEN_SAVER = 'org.freedesktop.ScreenSaver'

test('with a hidden window, the desktop shows a notice of new mail, and a click opens it', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5 })
  const { app, gmail, outlook, readingPane, listColumn } = screen
  const dovecot = await screen.addDovecotAccount()
  const desktop = await startNoticeService(`${app.environment.DBUS_SESSION_BUS_ADDRESS}`)
  await screen.signIn()
  // The application must have begun to listen for mail, or the first delivery could come too
  // early.
  await app.backend.requests.waitFor('GET /api/vu-zodar/poll/mail')
  const page = () => app.page()
  const hide = () => page().evaluate(() => vedovudBridge.window.minimize())
  const isHidden = () => page().evaluate('document.hidden')
  // A click must also take the notice away, so each use of this helper checks both.
  const clickNotice = async (text: string) => {
    const { id } = await desktop.waitForNotice(text)
    desktop.click(id)
    await waitFor('the notice to go', () => desktop.withdrawn.includes(id))
  }

  // A locked screen leaves the focus in the window, so the application listens to the screen saver.
  const screenSaver = await offerService(`${app.environment.DBUS_SESSION_BUS_ADDRESS}`, SCREEN_SAVER)
  const lock = (isOn: boolean) =>
    screenSaver.signal('/ScreenSaver', SCREEN_SAVER, 'ActiveChanged', ['b', isOn])
  // The window is still visible here, so the signal is the reason for the first notice.
  lock(true)
  gmail.deliver({ subject: 'Nobody looks' })
  await clickNotice('Nobody looks')
  lock(false)

  await hide()
  // Starts before the delivery, so the limit covers the whole way to the desktop. Mail found by
  // the regular look after half a minute would come too late.
  const readElapsedMs = startStopwatch()
  gmail.deliver({ subject: 'Regatta on Sunday' })
  const { icon } = await desktop.waitForNotice('Regatta on Sunday')
  // The icon is given as a file address, and the desktop can show it only if that file exists.
  expect(existsSync(new URL(icon))).toBe(true)
  expect(readElapsedMs()).toBeLessThan(NOTICE_LIMIT_MS)
  await clickNotice('Regatta on Sunday')
  await readingPane().getByRole('heading', { name: 'Regatta on Sunday' }).waitFor()
  await waitFor('the window', async () => !(await isHidden()))

  await hide()
  await dovecot.otherClient.append('INBOX', 'From: Ben <ben@mail.test>\r\nSubject: Tea\r\n\r\nTea?')
  const inbox = { accountId: dovecot.accountId, folderId: 'INBOX' }
  // Asks for the folder directly, so the test need not wait until the application finds the
  // message itself.
  await page().evaluate(folder => vedovudBridge.mail.updateFolder(folder), inbox)
  await desktop.waitForNotice('Ben: Tea')
  // Clicks the notice while the page is being reloaded, which takes a second.
  const loadedAnew = waitForReload(app)
  // The loop blocks the page for 1000 ms as it leaves, so the click falls into a time when the
  // page cannot answer. The notice must then open its mail in the page that comes after.
  await page().evaluate(`addEventListener('beforeunload', () => {
    const end = performance.now() + 1000
    while (performance.now() < end);
  })`)
  const orderReload = async () => {
    void vedovudBridge.window.reload()
    // Waiting for this second answer keeps the function from returning before the order to reload
    // is on its way.
    await vedovudBridge.window.isMaximized()
  }
  // The page may be gone before it can confirm the call.
  await page()
    .evaluate(orderReload)
    .catch(() => undefined)
  await clickNotice('Ben: Tea')
  await loadedAnew
  await readingPane().getByRole('heading', { name: 'Tea' }).waitFor()

  await hide()
  // Has to be set before the message is sent, as it decides what becomes of it.
  app.backend.store.of(outlookSends).outcome = 'bounce'
  const report = composeData({ accountId: outlook.accountId, to: ['ada@example.com'], subject: 'Report' })
  const { emailId } = await dataOf(page().evaluate(draft => vedovudBridge.mail.upsertDraft(draft), report))
  // Sent before its upload, the message would leave without a draft, and the sample Outlook bounces only drafts.
  await waitFor('the upload', () => outlook.messages.some(({ subject }) => subject === 'Report'))
  // Sends under the draft's own number, so that the message counts as that draft and not as a new
  // one.
  await dataOf(page().evaluate(sent => vedovudBridge.mail.send(sent), { ...report, emailId }))
  await clickNotice('“Report” could not be delivered')
  await listColumn().getByRole('heading', { name: 'Drafts' }).waitFor()

  await hide()
  const { threadId } = gmail.deliver({ subject: 'Later, please' })
  await desktop.waitForNotice('Later, please')
  const snooze = { accountId: gmail.accountId, platform: 'gmail', threadId }
  // On a busy machine the time can have passed when the request arrives, which is then refused.
  await waitFor('a time that is still to come', () => {
    // Worked out again for each attempt, so a refused one is followed by a time that is again 3
    // seconds ahead.
    const snoozedUntil = new Date(Date.now() + 3000).toISOString()
    return dataOf(
      page().evaluate(asked => vedovudBridge.mail.snoozeThread(asked), { ...snooze, snoozedUntil }),
    )
  })
  await clickNotice('Back from snooze')
  await readingPane().getByRole('heading', { name: 'Later, please' }).waitFor()

  await hide()
  gmail.deliver({ subject: 'Left behind' })
  await desktop.waitForNotice('Left behind')
  await app.process().quit()
  // Every notice must have been withdrawn exactly once, the unclicked one included. The comparison
  // function is needed because the default order goes by text and puts 10 before 9.
  expect(desktop.withdrawn.toSorted((one, other) => one - other)).toEqual(desktop.notices.map(({ id }) => id))
})

test('the server decides which mail gets a notice, and sends reminders of events, once each, until the sign-out', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5 })
  const { app, gmail } = screen
  const desktop = await startNoticeService(`${app.environment.DBUS_SESSION_BUS_ADDRESS}`)
  const notifications = app.backend.store.of(notificationState)
  // Created before the sign-in, this reminder must not appear, and the list of titles below shows
  // that it has not.
  notifications.remind({ title: 'Before the start' })
  await screen.signIn()
  await dataOf(app.page().evaluate(() => vedovudBridge.mail.setEnhancedNotificationsEnabled(true)))
  await dataOf(app.page().evaluate(() => vedovudBridge.mail.setNotificationMode('vedovud_needs_you')))

  gmail.deliver({ subject: 'A quiet newsletter', isBulk: true })
  gmail.deliver({ subject: 'Could you sign this today?' })
  const { id: noticeId } = await desktop.waitForNotice('Could you sign this today?')
  const reminder = notifications.remind({ title: 'Rowing', body: 'At nine' })
  // Delivers the same reminder a second time, which must not lead to a second notice.
  notifications.deliver(reminder)
  const { id: reminderId } = await desktop.waitForNotice('Rowing')
  // Serves as an end mark: once it has appeared, a notice wrongly given for something earlier
  // should be in the list too.
  notifications.remind({ title: 'The last one' })
  await desktop.waitForNotice('The last one')
  // Three titles for five candidates and one repetition: the early reminder, the newsletter and
  // the second "Rowing" are missing.
  expect(desktop.notices.map(({ title }) => title)).toEqual(['New message', 'Rowing', 'The last one'])

  await app.page().evaluate(() => vedovudBridge.window.minimize())
  desktop.click(reminderId)
  await waitFor('the window', async () => !(await app.page().evaluate('document.hidden')))
  // The window is visible again by now, and the older notice must still lead to its mail.
  desktop.click(noticeId)
  await screen.readingPane().getByRole('heading', { name: 'Could you sign this today?' }).waitFor()

  // The next user must see none of this.
  await app.page().evaluate(() => vedovudBridge.auth.logout())
  // Compares the numbers, so the last reminder, which nobody has clicked, must go as well.
  await waitFor('the last notice to go', () => desktop.withdrawn.length === desktop.notices.length)
})
