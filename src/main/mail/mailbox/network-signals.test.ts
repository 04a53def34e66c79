/*
 * Checks how the mailbox recovers once a network or a mail server can be reached again. Most tests
 * put a relay between the mailbox and its IMAP server, cut it, let waits of up to an hour build
 * up, and then require mail or a change to get through while the wait is still running. Success
 * therefore has to come from the catch-up or the reconnect, not from a timer that ran out. Order
 * matters in them: the waits must exist before the line is repaired or the return is reported.
 */
import { expect, test } from 'vitest'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { endpointOf } from '#tests/support/mail-servers/mail-credentials.ts'
import { ACCOUNTS_ROUTE } from '#tests/support/mailbox/open-accounts.ts'
import { createImapMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { LIST_ROUTE } from '#tests/support/mailbox/open-sync.ts'
import { openRelay } from '#tests/support/relay.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { NetworkStateMonitor } from '../ops/network/network-gate.ts'
import { connectImapSmtpAccount } from './accounts/adding/connect-imap.ts'
import { _reportOpsNetworkSignal } from './network-signals.ts'

// With the flag set, each status reaches the monitor as 'provider5xx', which proves that the
// backend answered; without it, the same three statuses count against the backend and the state
// drops to 'degraded'.
test.each([
  [true, 'online'],
  [false, 'degraded'],
])('three 5xx that blame the provider (%s) leave the queue %s', (providerAttributed, state) => {
  const monitor = new NetworkStateMonitor()
  // The method is called on this stand-alone object, so without the binding `this` would be the
  // object and not the monitor.
  const queue = { reportNetSignal: monitor.report.bind(monitor) }
  for (const status of [500, 502, 503])
    _reportOpsNetworkSignal(queue, { kind: 'http5xx', status, providerAttributed })
  expect(monitor.state()).toBe(state)
})

/** Opens an IMAP account whose server can be cut off, while everything else goes on. */
const openImapBehindLine = async (options: Parameters<typeof createImapMailbox>[0] = {}) => {
  // The options come last, so a test can override the number of messages.
  const world = await createImapMailbox({ messagesPerMailbox: 20, ...options })
  const { account, accountId, backend } = world
  const line = await openRelay({ port: account.tlsPort })
  const accounts = backend.store.of(imapAccounts)
  const login = accounts.find(accountId)
  if (!login) throw new Error('The account has no login')
  const imap = { ...login.imap, port: line.port }
  // Stored before the mailbox opens, so that its connections go through the relay from the start.
  // Only the IMAP port changes; the backend and SMTP stay reachable when the line is cut.
  accounts.put({ ...login, imap, password: account.password })
  await world.open()
  return { ...world, line }
}

test('when the network is back, new mail comes at once, however long the back-offs have grown', async () => {
  // Longer than the test can run, so a stream that comes back cannot have waited out its back-off.
  const anHour = 3_600_000
  const world = await openImapBehindLine({
    longPollOptions: { backoffBaseMs: anHour, backoffCapMs: anHour },
  })
  const { service, accountId, backend, mail, query, line } = world
  const { syncManager, opsService } = world.stores()
  const gmail = mail.of('gmail')
  const imapInbox = service.getInboxFolderId(accountId)
  await service.updateFolderManual(gmail.accountId, 'INBOX')
  await service.updateFolderManual(accountId, imapInbox)

  const repair = line.takeDown()
  backend.faults.plan('GET /api/vu-zodar/poll/mail', { drop: 'before-effect' })
  const pull = () =>
    syncManager.updateFolder(accountId, imapInbox, { background: true, bypassThrottle: true })
  // The pulls bypass the usual throttle, so 'throttled' here means that earlier failures on the
  // dead line hold them back. This is the state that `forgetImapFailures` has to clear.
  await waitFor('the pulls to be held back', async () => {
    const result = await pull()
    return result.ok && result.kind === 'throttled'
  })
  gmail.deliver({ subject: 'To Gmail' })
  await waitFor('the stream to fail', () => world.mailbox.longPollService?.isBackingOff())
  // The account list fails as well, which gives the catch-up a failure streak; with a streak of 0
  // it would not ask for the list again.
  const answerAgain = backend.faults.plan(ACCOUNTS_ROUTE, { drop: 'before-effect' }, Infinity)
  await service.refreshAccountsFromServer({ force: true })
  answerAgain()
  // Counted after the failed refresh, so one request more can only be a new one.
  const accountLists = backend.requests.to(ACCOUNTS_ROUTE).length
  const otherClient = await world.connectOtherClient()
  await otherClient.append('INBOX', 'Subject: To IMAP\r\n\r\nHello')

  opsService.reportNavigator(false)
  // Repaired before the network is reported as back, so that the first retry already meets a
  // working server. The report of `false` comes earlier because a return is noticed only after a
  // state such as 'offline'.
  repair()
  opsService.reportNavigator(true)
  await waitFor('both messages', () => {
    const subjects = query("SELECT subject FROM emails WHERE subject IN ('To Gmail', 'To IMAP')")
    return subjects.length === 2
  })
  await backend.requests.waitFor(ACCOUNTS_ROUTE, accountLists + 1)
})

test('when the network is back, no account waits for another one whose server still holds the last request', async () => {
  const world = await openImapBehindLine({ longPollOptions: { enabled: false } })
  const { accountId, backend, clock, mail, pushed, query, service, stores } = world
  const held = mail.of('imap')
  for (const id of [accountId, held.accountId]) {
    await service.updateFolderManual(id, service.getInboxFolderId(id))
  }
  // Counts the pulls of the account behind the relay only; those of the other account must not
  // satisfy the wait below.
  const countPulls = () => pushed('onFolderSyncCompleted').filter(pull => pull.accountId === accountId).length
  const before = countPulls()
  clock.advance(30_000)
  // `Object()` turns a body of null into an empty object, on which `hasOwn` does not throw.
  await waitFor('the backend to hold a request', () =>
    backend.requests.to(LIST_ROUTE).some(request => Object.hasOwn(Object(request.json()), 'wait_ms')),
  )
  await waitFor('the other pull', () => countPulls() > before)
  clock.advance(6000)
  const otherClient = await world.connectOtherClient()
  await otherClient.append('INBOX', 'Subject: After the outage\r\n\r\nHello')
  // Going offline and online again runs the catch-up while the backend may still hold the other
  // account's request, so the message arrives only if this account is pulled independently of it.
  for (const isOnline of [false, true]) stores().opsService.reportNavigator(isOnline)
  const readNews = () => query("SELECT id FROM emails WHERE subject = 'After the outage'")
  await waitFor('the message', () => readNews().length > 0)
})

test('a network that comes up just after the start ends the back-offs too', async () => {
  const anHour = 3_600_000
  const world = await createImapMailbox({ longPollOptions: { backoffBaseMs: anHour, backoffCapMs: anHour } })
  const { backend, mailbox, stores } = world
  const stream = 'GET /api/vu-zodar/poll/mail'
  await world.open()
  await world.service.close()
  // Drops every GET until `answerAgain` is called, so the second start finds no network while the
  // first one had it.
  const answerAgain = backend.faults.plan('GET /{...path}', { drop: 'before-effect' }, Infinity)
  await world.open()
  await waitFor('the stream to fail', () => mailbox.longPollService?.isBackingOff())
  answerAgain()
  const asked = backend.requests.to(stream).length
  // No navigator event is sent: a single successful request has to be enough to end the hour of
  // back-off.
  stores().opsService.reportNetSignal({ kind: 'ok' })
  await backend.requests.waitFor(stream, asked + 1)
})

test('an account whose server has moved gets its new mail as soon as it is connected there', async () => {
  const world = await openImapBehindLine({ longPollOptions: { enabled: false } })
  const { account, accountId, line, mailbox, query, service, smtp } = world
  const { syncManager } = world.stores()
  const inbox = service.getInboxFolderId(accountId)
  await service.updateFolderManual(accountId, inbox)
  // The line stays down to the end of the test, so the new message can come only over the address
  // given below.
  line.takeDown()
  await waitFor('the pulls to be held back', async () => {
    const options = { background: true, bypassThrottle: true }
    const result = await syncManager.updateFolder(accountId, inbox, options)
    return result.ok && result.kind === 'throttled'
  })
  const otherClient = await world.connectOtherClient()
  await otherClient.append('INBOX', 'Subject: After the move\r\n\r\nHello')

  const { address: email, password } = account
  // Built from the server's own port and not from the relay's, which is what makes the server
  // appear to have moved.
  const custom = { imap: endpointOf(account, 'implicit'), smtp: endpointOf(smtp, 'starttls') }
  await connectImapSmtpAccount(mailbox, { profile: 'custom', email, username: email, password, custom })
  const readNews = () => query("SELECT id FROM emails WHERE subject = 'After the move'")
  await waitFor('the new message', () => readNews().length > 0)
})

test.each(['the network is back', 'a sync reaches the server', 'the application starts again'])(
  'a change that waits for its IMAP server leaves when %s, however long it would wait',
  async event => {
    const world = await openImapBehindLine()
    const { api, backend, userDataFolder, service, accountId, line, stores, query, open } = world
    const otherClient = await world.connectOtherClient()
    await otherClient.append('INBOX', 'Subject: Star me\r\n\r\nHello')
    const inbox = service.getInboxFolderId(accountId)
    await service.updateFolderManual(accountId, inbox)
    const [emailId] = query("SELECT id FROM emails WHERE subject = 'Star me'")
    const repair = line.takeDown()
    const { opsService, opQueueStorage } = stores()
    await opsService.toggleStar({ accountId, emailId: String(emailId), isStarred: true })
    const change = await waitFor('the change to be put off', async () =>
      (await opQueueStorage.listOutbox(accountId)).find(({ nextRetryAt }) => nextRetryAt),
    )
    // Puts the retry off by 15 minutes, far beyond the 10 seconds allowed for the star, so the
    // change cannot leave on its own schedule.
    await opQueueStorage.reschedule(change.id, Date.now() + 900_000, 0, change.lastError)
    // This sync is expected to fail. The failure marks the account as unreached, and only for such
    // an account does a later successful sync retry the waiting changes.
    await service.updateFolderManual(accountId, inbox).catch(() => undefined)

    repair()
    if (event === 'the network is back')
      for (const isOnline of [false, true]) opsService.reportNavigator(isOnline)
    else if (event === 'a sync reaches the server') {
      await waitFor('a sync', () => service.updateFolderManual(accountId, inbox).then(() => true))
    } else {
      // The restart uses the same user and data folder, so the change has to be picked up from
      // what was stored before.
      await service.close()
      api.startNativeMail(backend.store.user.id, userDataFolder)
      await open()
    }
    await otherClient.mailboxOpen('INBOX')
    // Asks the server through a second client, since a star in the local database would not prove
    // that the change had left. A search without a usable result counts as no match.
    const isStarred = async () => ((await otherClient.search({ flagged: true })) || []).length === 1
    await waitFor('the star', isStarred, 10_000)
  },
)
