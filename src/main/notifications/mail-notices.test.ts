/*
 * Runs the notice dispatcher, the notice service and the invitation watcher on a mailbox with
 * opened accounts, and compares the texts that would appear on the desktop. New mail enters as a
 * sync event through arrive, the server's choices enter as snapshots through receive, and the
 * notices end in one list that takeShown reads and empties. Settings, window focus and that list
 * are shared within a test, so the order of its steps matters.
 */
import { expect, test } from 'vitest'
import { initMainI18n } from '#main/foundation/translations.ts'
import { _applyNotificationSnapshot } from '#main/mail/mailbox/notifications/deliveries.ts'
import {
  setAccountNotificationMode,
  setEnhancedNotificationsEnabled,
  setNotificationMode,
} from '#main/mail/mailbox/notifications/settings.ts'
import { markFolderReadViaOps } from '#main/mail/mailbox/unread/folder-read.ts'
import { _emit } from '#main/mail/sync/sync-events.ts'
import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import type { Notice } from '#platform/notifications.ts'
import type { MailNotificationMode } from '#shared/mail/notification-modes.ts'
import type {
  CalendarReminderDelivery,
  MailDelivery,
  NotificationDelivery,
} from '#shared/types/notifications.ts'
import { openAccounts } from '#tests/support/mailbox/open-accounts.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { CalendarInviteSyncWatcher } from './invite-watcher.ts'
import { MailNotificationDispatcher } from './mail-notices.ts'
import { NotificationService } from './notification-service.ts'

const MARK_ALL_READ = 'POST /api/vu-zodar/mailbox/folder/mark-all-read'

/** Opens the user's accounts with cached inboxes, and a desktop that records the notices. */
const openNotices = async () => {
  // The expected notices are English texts, so the language is fixed before anything is shown.
  initMainI18n('en-US')
  const opened = await openAccounts()
  const { service, mailbox, stores } = opened
  const shown: string[] = []
  const notificationService = new NotificationService({
    notifications: {
      isSupported: () => true,
      show({ title, body }: Notice) {
        shown.push(`${title} | ${body}`)
        return () => undefined
      },
      settle: async () => undefined,
      close() {},
    },
    environment: { isWindows: false, deepLinkScheme: 'vedovud' },
  })
  const choose = (mode: MailNotificationMode, isEnhanced = true) =>
    mailbox.notificationState.applySettings({
      default_mode: mode,
      accounts: {},
      enhanced_notifications_enabled: isEnhanced,
    })
  // Otherwise the first notice would wait for the server, and longer than `takeShown` does.
  choose('all')
  // The dispatcher asks for the focus through a function, so a test can change it at any moment.
  const desktop = { hasFocus: false }
  const dispatcher = new MailNotificationDispatcher({
    mailbox: service,
    notificationService,
    isMainWindowFocused: () => desktop.hasFocus,
  })
  // A service that is closed and opened again gets another sync manager, and this callback moves
  // the dispatcher to it. The direct call below covers a manager that is there already.
  service.setOnSyncManagerReady(() => dispatcher.attach())
  dispatcher.attach()

  return {
    ...opened,
    desktop,
    dispatcher,
    choose,
    /** Reports new messages as the sync engine does. */
    arrive(
      accountId: string,
      emails: readonly Partial<ParsedEmail>[],
      newlyAddedIds?: readonly string[],
    ): void {
      const complete = emails.map(email => ({ ...ARRIVAL, accountId, ...email }))
      const ids = complete.map(({ id }) => id)
      // The messages are filed under the account's inbox here, while their own folderId stays
      // empty.
      const byFolder = { [service.getInboxFolderId(accountId)]: ids }
      _emit(stores().syncManager.context, 'newEmails', {
        accountId,
        emails: complete,
        byFolder,
        newlyAddedIds: newlyAddedIds ?? ids,
      })
    },
    receive: (...deliveries: readonly NotificationDelivery[]) =>
      _applyNotificationSnapshot(mailbox, { version: '1', reset: false, classifications: [], deliveries }),
    /** Returns the notices so far. The database answers in order, so earlier requests are finished by then. */
    async takeShown(): Promise<readonly string[]> {
      // One read would not do: the dispatcher starts its next database request only after the
      // previous one has been answered, for example the folder reads after the local message.
      for (let reads = 0; reads < 5; reads++) await service.listActiveFolderReadOps('any')
      // Empties the list, so the next call returns only what was shown since this one.
      return shown.splice(0)
    },
  }
}

/**
 * Passes every check of mode 'all': unread, no draft, and from somebody other than the account's
 * owner. A case overrides just the fields it is about.
 */
const ARRIVAL = {
  id: 'new-1',
  folderId: '',
  threadId: 'thread',
  subject: 'Boats',
  from: '"Mara" <mara@mailmoor.example>',
  date: '2026-05-04T10:00:00Z',
  unread: true,
  isStarred: false,
  isDraft: false,
} satisfies Partial<ParsedEmail>

const ONE = 'New message | Mara: Boats'

test.each(['there', 'away'])(
  'users who want no notices get none after a start, while the backend is %s',
  async backendIs => {
    const { backend, imap, gmail, mailbox, open, service, arrive, takeShown } = await openNotices()
    await setEnhancedNotificationsEnabled(mailbox, true)
    await setNotificationMode(mailbox, 'none')
    // The account's own mode outranks the default 'none', so Gmail mail is wanted and IMAP mail is
    // not.
    await setAccountNotificationMode(mailbox, gmail.accountId, 'all')
    // The backend fails only from here on, after the choices were saved. In the 'away' run the
    // reopened service cannot get them from the settings endpoint, which answers 503 without end.
    await service.close()
    if (backendIs === 'away')
      for (const endpoint of ['GET /api/vu-zodar/settings', 'GET /api/vu-zodar/poll/mail'] as const)
        backend.faults.plan(endpoint, { answer: { status: 503 } }, Infinity)
    await open()
    arrive(imap.accountId, [{ subject: 'Unwanted' }])
    arrive(gmail.accountId, [{}])
    const shown: string[] = []
    // Each look empties the list of notices, so they are collected here. push returns the new
    // length, which ends the wait at the first notice.
    await waitFor('the wanted notice', async () => shown.push(...(await takeShown())) > 0)
    expect(shown).toEqual([ONE])
  },
)

test('each mode announces the mail that it allows, and old mail is never announced', async () => {
  const { gmail, outlook, imap, mailbox, desktop, choose, arrive, takeShown } = await openNotices()
  const promotion = { providerCategory: 'promotions', labelIds: ['INBOX'] }
  // Still a promotion, but marked important: 'primary' and 'high_priority_only' let it through,
  // 'primary_only' does not.
  const important = { ...promotion, labelIds: ['INBOX', 'IMPORTANT'] }
  const other = { providerCategory: 'other' }
  // The last case writes the owner's address in capitals: mail from oneself is recognised whatever
  // the case of its letters.
  const cases: [MailNotificationMode, typeof gmail, Partial<ParsedEmail>, isShown: boolean][] = [
    ['all', gmail, promotion, true],
    ['all', outlook, other, true],
    ['none', gmail, {}, false],
    ['none', outlook, {}, false],
    ['none', imap, {}, false],
    ['primary_only', gmail, promotion, false],
    ['primary_only', gmail, important, false],
    ['primary_only', gmail, {}, true],
    ['primary_only', outlook, other, true],
    ['primary', gmail, promotion, false],
    ['primary', gmail, important, true],
    ['primary', outlook, other, false],
    ['high_priority_only', gmail, promotion, false],
    ['high_priority_only', gmail, important, true],
    ['high_priority_only', gmail, {}, true],
    ['high_priority_only', imap, {}, true],
    ['focused_only', gmail, promotion, true],
    ['focused_only', outlook, other, false],
    ['focused_only', outlook, { providerCategory: 'Focused' }, true],
    // The server reports these messages.
    ['vedovud_needs_you', gmail, important, false],
    ['vedovud_important', outlook, {}, false],
    // Nothing else would report these messages.
    ['vedovud_needs_you', imap, {}, true],
    ['all', gmail, { unread: false }, false],
    ['all', gmail, { from: `Me <${gmail.owner.address.toUpperCase()}>` }, false],
  ]
  for (const [mode, { accountId }, email, isShown] of cases) {
    choose(mode)
    // Each case sends the same id again. That works because the dispatcher remembers the ids of
    // server deliveries and reminders, not those of mail that the sync engine reports.
    arrive(accountId, [email])
    // Mode and message are part of the comparison so that a failure shows which case it was.
    expect([mode, email, await takeShown()]).toEqual([mode, email, isShown ? [ONE] : []])
  }

  choose('vedovud_needs_you')
  const snapshot = { version: '1', reset: false, classifications: [] }
  // With an empty list of unavailable accounts the device leaves even IMAP mail to the server. An
  // account on the list, as Gmail below, is announced by the device again, while Outlook stays
  // silent.
  _applyNotificationSnapshot(mailbox, { ...snapshot, unavailable_accounts: [] })
  arrive(imap.accountId, [{}])
  expect(await takeShown()).toEqual([])
  _applyNotificationSnapshot(mailbox, { ...snapshot, unavailable_accounts: [gmail.accountId] })
  arrive(gmail.accountId, [{}])
  expect(await takeShown()).toEqual([ONE])
  arrive(outlook.accountId, [{}])
  expect(await takeShown()).toEqual([])
  // With classification switched off, the device announces the mail itself although the mode is
  // still a category mode.
  _applyNotificationSnapshot(mailbox, { ...snapshot, classification_enabled: false })
  arrive(outlook.accountId, [{}])
  expect(await takeShown()).toEqual([ONE])

  const { accountId } = gmail
  const shownWith = async (hasFocus: boolean, isEnhanced: boolean) => {
    desktop.hasFocus = hasFocus
    choose('all', isEnhanced)
    arrive(accountId, [{}])
    return (await takeShown()).length
  }
  // The array's items are awaited one after the other, so the calls do not disturb each other's
  // focus and settings. Only a focused window without enhanced notifications keeps the notice
  // back.
  expect([await shownWith(true, true), await shownWith(true, false), await shownWith(false, false)]).toEqual([
    1, 0, 1,
  ])
  // These messages were only written again.
  arrive(accountId, [{}], [])
  // The last shownWith left the window unfocused and the mode at 'all', so neither explains the
  // silence.
  expect(await takeShown()).toEqual([])
})

test('three new messages get a notice each, and four get a common one that names the newest', async () => {
  const { gmail, arrive, takeShown } = await openNotices()
  // The newest day stands neither first nor last, so the common notice has to find it by date and
  // not by position.
  const emails = [3, 1, 4, 2].map(day => ({
    id: `day-${day}`,
    subject: `Day ${day}`,
    date: `2026-05-0${day}T10:00:00Z`,
  }))
  // Three is one below COALESCE_THRESHOLD. The single notices keep the order of arrival, not that
  // of the dates.
  arrive(gmail.accountId, emails.slice(0, 3))
  expect(await takeShown()).toEqual([3, 1, 4].map(day => `New message | Mara: Day ${day}`))
  arrive(gmail.accountId, emails)
  expect(await takeShown()).toEqual(['4 new messages | Latest from Mara: Day 4'])
})

test('mail that "mark all read" covers is not announced while the server has not carried that out yet', async () => {
  const { gmail, backend, mailbox, service, arrive, takeShown } = await openNotices()
  const { accountId } = gmail
  const release = Promise.withResolvers<void>()
  // While the answer is held back the operation stays active, and the dispatcher finds it among
  // the active folder reads.
  backend.faults.plan(MARK_ALL_READ, { heldUntil: release.promise })
  await markFolderReadViaOps(mailbox, { accountId, folderId: service.getInboxFolderId(accountId) })
  // The mask goes by the message's date: the second message is dated an hour ahead, after the
  // marking, and so gets its notice.
  arrive(accountId, [
    {},
    { id: 'later', subject: 'Later', date: new Date(Date.now() + 3_600_000).toISOString() },
  ])
  expect(await takeShown()).toEqual(['New message | Mara: Later'])
  release.resolve()
})

/**
 * The message id is one that this device does not have, which counts as neither read nor moved and
 * so does not prevent a notice. Tests fill in the account.
 */
const delivery = (given: Partial<MailDelivery>): MailDelivery => ({
  event_id: 'event-1',
  platform: 'gmail',
  account: '',
  message_id: 'unknown-here',
  thread_id: 'thread',
  date: '2026-05-04T10:00:00Z',
  category: 'needs_you',
  sender: 'Mara <mara@mailmoor.example>',
  subject: 'Boats',
  ...given,
})

test('mail that the server has chosen is announced once, unless it is read here or the user has signed out', async () => {
  const world = await openNotices()
  const { gmail, desktop, dispatcher, choose, receive, takeShown, query } = world
  const account = gmail.owner.address
  choose('vedovud_needs_you')
  // This first delivery stays silent and is not claimed either, since the same event is announced
  // below.
  receive(delivery({ account }))
  expect(await takeShown()).toEqual([])
  // 'upcoming' is not the category that the mode asks for, so event-2 gives no notice. The
  // repeated event-1 is stopped by its claim.
  receive(delivery({ account }), delivery({ account, event_id: 'event-2', category: 'upcoming' }))
  receive(delivery({ account }))
  expect(await takeShown()).toEqual([ONE])
  expect(world.pushed('onNewMailArrived')).toEqual([
    { accountId: gmail.accountId, enhancedNotificationsEnabled: true },
  ])

  // One cached message that is read here and one that is not: the dispatcher looks up both and
  // drops the first.
  const [readId] = query('SELECT id FROM emails WHERE account_id = ? AND NOT unread', gmail.accountId)
  const [unreadId] = query('SELECT id FROM emails WHERE account_id = ? AND unread', gmail.accountId)
  receive(delivery({ account, event_id: 'read', message_id: `${readId}` }))
  receive(delivery({ account, event_id: 'unread', message_id: `${unreadId}`, subject: 'Unread' }))
  expect(await takeShown()).toEqual(['New message | Mara: Unread'])
  // A delivery that was handled once is not announced again.
  receive(delivery({ account, event_id: 'read' }))
  // This time the message is unknown here and would pass, but its event was claimed before the
  // local read, even though no notice came of it.
  expect(await takeShown()).toEqual([])

  receive(delivery({ account, event_id: 'late' }))
  // The mode changes without a wait after the delivery. The dispatcher therefore has to ask for
  // the settings again after its local read, and drops the mail.
  choose('all')
  expect(await takeShown()).toEqual([])

  choose('none')
  desktop.hasFocus = true
  const reminder: CalendarReminderDelivery = {
    delivery_type: 'calendar_reminder',
    delivery_id: 'reminder-1',
    event_id: 'e1',
    calendar_provider: 'google',
    notification_type: 'popup',
    title: 'Rowing',
    body: 'At nine',
    deep_link: '',
    occurred_at: '',
  }
  // Both copies carry the same delivery_id, so the second claim fails and one notice remains.
  receive(reminder, reminder)
  expect(await takeShown()).toEqual(['Rowing | At nine'])
  // The computer has slept, but the user has asked for the reminder.
  const occurred_at = new Date(Date.now() - 10 * 60 * 60_000).toISOString()
  receive({ ...reminder, delivery_id: 'reminder-late', title: 'Planning', occurred_at })
  expect(await takeShown()).toEqual(['Planning | At nine'])

  desktop.hasFocus = false
  choose('vedovud_needs_you')
  receive(delivery({ account, event_id: 'after-the-end' }))
  world.arrive(world.outlook.accountId, [{}])
  // The delivery above is still being looked up at this point, and its result is dropped because
  // the attachment has ended. The reminder below would be announced without any wait, so its
  // silence shows that the listener is gone.
  dispatcher.detach()
  receive({ ...reminder, delivery_id: 'reminder-2' })
  expect(await takeShown()).toEqual([])
})

test('a snoozed conversation is announced when it is back in the inbox and nobody looks at the window', async () => {
  const { gmail, stores, desktop, query, takeShown } = await openNotices()
  const { accountId } = gmail
  const threadIds = query('SELECT DISTINCT thread_id FROM emails WHERE account_id = ?', accountId).map(String)
  const wake = (count: number) =>
    _emit(stores().syncManager.context, 'snoozeResurfaced', {
      accountId,
      threadIds: ['moved-away', ...threadIds.slice(0, count)],
    })
  wake(1)
  expect(await takeShown()).toEqual([expect.stringMatching(/^Back from snooze \| .+: .+/)])
  wake(4)
  // This notice may take longer than the reads of takeShown, hence the polling.
  await expect.poll(takeShown).toEqual([expect.stringMatching(/^4 conversations back from snooze \| Latest/)])
  // Enhanced notifications are on here, and still the focused window silences the notice, unlike
  // one for new mail.
  desktop.hasFocus = true
  wake(1)
  expect(await takeShown()).toEqual([])
})

test('after the local cache was cleared, new mail is announced again, once', async () => {
  const { gmail, service, syncInbox, takeShown, settle } = await openNotices()
  const { accountId } = gmail
  await service.clearLocalCache()
  await settle()
  // This sync fills the emptied cache again. Its messages are new to the database but not to the
  // user, so they must stay silent.
  await syncInbox(accountId)
  expect(await takeShown()).toEqual([])
  gmail.deliver({ subject: 'Ahoy' })
  await syncInbox(accountId)
  // The second sync meets the same message again and must not announce it twice.
  await syncInbox(accountId)
  await waitFor('the notice', async () => {
    const shown = await takeShown()
    // The check stands inside the wait because takeShown has already emptied the list when the
    // wait ends.
    if (shown.length > 0) expect(shown).toEqual([expect.stringMatching(/^New message \| .+: Ahoy$/)])
    return shown.length > 0
  })
  expect(await takeShown()).toEqual([])
})

test('an invitation that arrives makes the calendars read their events again', async () => {
  const { gmail, service, arrive } = await openNotices()
  const pushes: unknown[] = []
  const watcher = new CalendarInviteSyncWatcher(service, (...push) => void pushes.push(push))
  watcher.attach()
  // The second attach replaces the first, so the one new invitation below still leads to a single
  // push.
  watcher.attach()
  // An empty object is enough, as the watcher's check does not need the invitation's contents.
  const invitation = { calendarInvitation: {} as ParsedEmail['calendarInvitation'] }
  arrive(gmail.accountId, [{}])
  // An invitation that was merely written again is not among the newly added ids and causes no
  // push.
  arrive(gmail.accountId, [invitation], [])
  arrive(gmail.accountId, [invitation])
  expect(pushes).toEqual([
    ['calendar', 'onEventsChanged', { action: 'mail', accountEmail: gmail.owner.address }],
  ])
  watcher.detach()
  arrive(gmail.accountId, [invitation])
  expect(pushes).toHaveLength(1)
})
