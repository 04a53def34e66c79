import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { json, refusal } from '#local-backend/answers.ts'
import { registerTerminalAuthFailure } from '#main/mail-api/direct/auth-failure-gate.ts'
import { flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { createImapMailbox, openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { watchSockets } from '#tests/support/watch-sockets.ts'
import { RETRY_DELAYS } from '../../ops/worker/retry-delays.ts'

const ACCOUNTS_ROUTE = 'GET /api/vu-zodar/mailbox/accounts'
const STAR_ROUTE = 'POST /api/vu-zodar/emails/toggle-star-batch'
const QUIET = { messagesPerMailbox: 20, longPollOptions: { enabled: false } }
/**
 * Longer than the pause between two sweeps: a failing backend slows them to a minute or two, until an IMAP account has
 * been reached directly.
 */
const BACKED_OFF_SWEEP_MS = 150_000

/** Leaves a change in the queue without waking its worker. */
const enqueueStar = async ({ mail, stores }: Awaited<ReturnType<typeof openMailbox>>, isStarred = true) => {
  const gmail = mail.of('gmail')
  const { id: emailId } = gmail.deliver({ starred: !isStarred })
  await stores().opQueueStorage.enqueue({
    accountId: gmail.accountId,
    accountEmail: gmail.owner.address,
    emailId,
    opType: 'star',
    apply: { isStarred },
  })
  return () => gmail.find(emailId)?.starred
}

test('without a network the stored folders are known at the start; once it is back, the queue and IMAP work even without a list of accounts', async () => {
  const sockets = watchSockets()
  const opened = await createImapMailbox(QUIET)
  // The backend holds each pull of its own IMAP inbox until mail arrives.
  opened.mail.disconnect(opened.mail.of('imap').accountId)
  const { service, backend, api, accountId, userDataFolder, open, stores, pushed } = opened
  const describeAccounts = () =>
    service
      .listKnownAccounts()
      .map(({ id, folders }) => [id, flattenAccountFolders(folders).map(folder => folder.id)])
  await open()
  const known = describeAccounts()
  await stores().opsService.stop()
  const isStarred = await enqueueStar(opened)
  await stores().syncManager.updateFolder(accountId, 'INBOX')
  await service.close()
  const sweepImapInbox = async () => {
    opened.pushes.length = 0
    opened.clock.advance(BACKED_OFF_SWEEP_MS)
    const findPass = () => pushed('onFolderSyncCompleted').find(pass => pass.accountId === accountId)
    const { ok } = await waitFor('the sweep to reach the IMAP inbox', findPass)
    // A tick starts nothing while the last sweep still runs, and the return of the network may have begun one before
    // this.
    const hasEnded = () => pushed('onFolderSyncCompleted').length >= pushed('onFolderSyncStarted').length
    await waitFor('the sweep to end', hasEnded)
    await nextTurn()
    return ok
  }

  backend.faults.plan(ACCOUNTS_ROUTE, { answer: json({}, 500) }, Infinity)
  const reconnect = sockets.cutNetwork()
  api.startNativeMail(backend.store.user.id, userDataFolder)
  await open()
  expect(describeAccounts()).toEqual(known)
  expect(await sweepImapInbox()).toBe(false)
  expect(isStarred()).toBe(false)

  reconnect()
  await waitFor('the queued change to arrive', isStarred)
  // The pool of connections waits out a delay of its own, on the real clock.
  await waitFor('a sweep to sync the IMAP inbox', sweepImapInbox)
  expect(opened.mailbox.lastAccountsRefreshAt).toBe(0)
})

test('a queue that a refused sign-in has paused continues once the account is listed as healthy', async () => {
  const opened = await openMailbox(QUIET)
  const { service, backend, open, pushed, stores } = opened
  await stores().opsService.stop()
  const isRefusedStarred = await enqueueStar(opened)
  await service.close()
  const refused = Promise.withResolvers<void>()
  // The answer is held back, so that the opening's own refresh cannot be the one that resumes the queue.
  backend.faults.plan(STAR_ROUTE, { heldUntil: refused.promise, answer: refusal(401, 'needs_reauth') })
  await open()
  await service.refreshAccountsFromServer()
  const listed = Promise.withResolvers<void>()
  backend.faults.plan(ACCOUNTS_ROUTE, { heldUntil: listed.promise })
  refused.resolve()
  await waitFor('the notice', () => pushed('onOpsReauthNeeded').length > 0)
  // The refused change waits out its own delay; this one is due at once.
  const isStarred = await enqueueStar(opened)
  expect(backend.requests.to(STAR_ROUTE)).toHaveLength(1)

  listed.resolve()
  await waitFor('the queued change to arrive', isStarred)

  // The database thread has a clock of its own, so the row is made older instead.
  opened.query('UPDATE op_queue SET next_retry_at = next_retry_at - ?', RETRY_DELAYS.reauthMs)
  await service.refreshAccountsFromServer({ force: true })
  await waitFor('the refused change to arrive', isRefusedStarred)
})

test('a refused change gets its list of the accounts also after many were refused in one moment', async () => {
  const opened = await openMailbox(QUIET)
  const { service, backend, pushed, stores } = opened
  const refuse = (count: number) =>
    backend.faults.plan(STAR_ROUTE, { answer: refusal(401, 'needs_reauth') }, count)
  const holdLists = () => {
    const { promise, resolve } = Promise.withResolvers<void>()
    backend.faults.plan(ACCOUNTS_ROUTE, { heldUntil: promise })
    return resolve
  }
  const untilRefused = (count: number) =>
    waitFor(`refusal ${count}`, () => pushed('onOpsReauthNeeded').length === count)

  await service.refreshAccountsFromServer({ force: true })
  refuse(8)
  const endFirstHold = holdLists()
  // Each change goes in a request of its own, because its neighbours say the opposite.
  for (let index = 0; index < 8; index++) await enqueueStar(opened, index % 2 === 0)
  await stores().opsService.retryAwaitedServers()
  await untilRefused(8)
  endFirstHold()
  for (let time = 0; time < 3; time++) await service.refreshAccountsFromServer({ force: true })

  refuse(1)
  const endSecondHold = holdLists()
  await enqueueStar(opened)
  await stores().opsService.retryAwaitedServers()
  await untilRefused(9)
  const isStarred = await enqueueStar(opened)
  endSecondHold()
  await waitFor('the queued change to arrive', isStarred)
})

test.each([
  ['needs_reauth', true],
  ['tenant_resource_disabled', false],
] as const)('an account that is blocked for %s asks for a sign-in: %s', async (reason, needsReauth) => {
  const { service, mail } = await openMailbox(QUIET)
  const { accountId } = mail.of('outlook')
  registerTerminalAuthFailure(accountId, reason)
  const accounts = await service.refreshAccountsFromServer({ force: true })
  expect(accounts.find(({ id }) => id === accountId)).toMatchObject({ needsReauth })
})
