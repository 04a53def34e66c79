/*
 * Follows the unread count on the app's icon through deliveries, clicks, changes of mode and a
 * sign-out. The app announces the count as a signal on the session's message bus; the test listens
 * there, stores the numbers in order and waits until the last one is as expected. The steps build
 * on each other, because mail left unread in one step counts again in a later one.
 */
import { expect, test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { notificationState } from '#local-backend/mail/notification-state.ts'
import { openMessageBus } from '#platform/system/message-bus.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { afterUse } from './support/after-use.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { dataOf } from './support/data-of.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

test('the number on the icon depends on what was read, the chosen mode and the server’s decision', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5 })
  const { app, gmail, outlook } = screen
  // Marks the sample mail as read, so that the count starts from zero and the numbers below come
  // from the delivered mail alone.
  for (const mailbox of app.backend.store.of(mailboxes).all)
    for (const { id } of mailbox.messages) mailbox.update(id, { unread: false })
  const shown: unknown[] = []
  const dock = openMessageBus({ busAddress: `${app.environment.DBUS_SESSION_BUS_ADDRESS}` })
  afterUse(() => dock.close())
  // Listens before the sign-in, so that no update is missed. The count arrives as a bigint, which
  // would never be strictly equal to a plain number.
  await dock.onSignal({ interface: 'com.canonical.Unity.LauncherEntry', member: 'Update' }, (_name, badge) =>
    shown.push(Number((badge as { count: bigint }).count)),
  )
  const waitForBadge = (count: number, reason: string) =>
    waitFor(`the badge to be ${count} after ${reason}`, () => shown.at(-1) === count)
  await screen.signIn()

  gmail.deliver({ subject: 'First letter' })
  outlook.deliver({ subject: 'Second letter' })
  await waitForBadge(2, 'two letters')
  await screen.line('First letter').click()
  await waitForBadge(1, 'a click on an unread message')

  await dataOf(app.page().evaluate(() => vedovudBridge.mail.setEnhancedNotificationsEnabled(true)))
  const news = gmail.deliver({ subject: 'Our news', isBulk: true })
  await waitForBadge(2, 'a newsletter')
  // The second letter is still unread, but neither it nor the newsletter has the category that
  // this mode counts, so the number falls from 2 to 0.
  await dataOf(app.page().evaluate(() => vedovudBridge.mail.setNotificationMode('vedovud_needs_you')))
  await waitForBadge(0, 'a mode that goes by category')
  app.backend.store.of(notificationState).classify(gmail, news, 'needs_you')
  await waitForBadge(1, 'a new verdict')
  await screen.line('Our news').click()
  await waitForBadge(0, 'a click on what the verdict has counted')
  await dataOf(app.page().evaluate(() => vedovudBridge.mail.setNotificationMode('all')))
  // The one left is the second letter, which was never opened. The other two have been clicked.
  await waitForBadge(1, 'a mode for all mail')

  await app.page().getByRole('button', { name: 'Mara Ellison', exact: true }).click()
  await app.page().getByRole('button', { name: 'Sign out' }).click()
  await waitForBadge(0, 'the sign-out')
  expect(await dataOf(app.page().evaluate(() => vedovudBridge.mail.getNotificationBadgeCount()))).toBe(0)
})
