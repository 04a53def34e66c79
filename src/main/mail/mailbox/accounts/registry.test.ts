import { expect, test } from 'vitest'
import { json, refusal } from '#local-backend/answers.ts'
import { clearAuthFailures, registerTerminalAuthFailure } from '#main/mail-api/direct/auth-failure-gate.ts'
import { flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { createImapMailbox, openMailbox } from '#tests/support/open-mailbox.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const ACCOUNTS_ROUTE = 'GET /api/vu-zodar/mailbox/accounts'
const STAR_ROUTE = 'POST /api/vu-zodar/emails/toggle-star-batch'
const QUIET = { messagesPerMailbox: 20, longPollOptions: { enabled: false } }

/** Leaves a change in the queue without waking its worker. */
const enqueueStar = async ({ mail, stores }: Awaited<ReturnType<typeof openMailbox>>) => {
  const gmail = mail.of('gmail')
  const { id: emailId } = gmail.deliver()
  await stores().opQueueStorage.enqueue({
    accountId: gmail.accountId,
    accountEmail: gmail.owner.address,
    emailId,
    opType: 'star',
    apply: { isStarred: true },
  })
  return () => gmail.find(emailId)?.starred
}

test('a start without the account list knows the stored folders, empties the queue and syncs IMAP', async () => {
  const opened = await createImapMailbox(QUIET)
  const { service, backend, accountId, open, stores, pushed } = opened
  const describeAccounts = () =>
    service
      .listKnownAccounts()
      .map(({ id, folders }) => [id, flattenAccountFolders(folders).map(folder => folder.id)])
  await open()
  const known = describeAccounts()
  await stores().opsService.stop()
  const isStarred = await enqueueStar(opened)
  await service.close()

  backend.faults.plan(ACCOUNTS_ROUTE, { answer: json({}, 500) }, Infinity)
  const reconnect = backend.faults.plan(STAR_ROUTE, { drop: 'before-effect' }, Infinity)
  await open()
  expect(describeAccounts()).toEqual(known)
  await backend.requests.waitFor(STAR_ROUTE)
  expect(isStarred()).toBe(false)

  reconnect()
  await waitFor('the queued change to arrive', isStarred)
  opened.pushes.length = 0
  opened.clock.advance(30_000)
  await waitFor('the sweep to sync the IMAP inbox', () =>
    pushed('onFolderSyncCompleted').some(pass => pass.accountId === accountId && pass.ok),
  )
  expect(opened.mailbox.lastAccountsRefreshAt).toBe(0)
})

test('a queue that a refused sign-in has paused goes on once the account is listed healthy', async () => {
  const opened = await openMailbox(QUIET)
  const { service, backend, mail, open, pushed, stores } = opened
  const { accountId } = mail.of('gmail')
  await stores().opsService.stop()
  await enqueueStar(opened)
  await service.close()
  const refused = Promise.withResolvers<void>()
  // Held back, so that the opening's own refresh cannot be the one that resumes the queue.
  backend.faults.plan(STAR_ROUTE, { heldUntil: refused.promise, answer: refusal(401, 'needs_reauth') })
  await open()
  refused.resolve()
  await waitFor('the notice', () => pushed('onOpsReauthNeeded').length > 0)
  // The refused change waits out its own delay; this one is due at once.
  const isStarred = await enqueueStar(opened)
  expect(backend.requests.to(STAR_ROUTE)).toHaveLength(1)

  clearAuthFailures(accountId)
  await service.refreshAccountsFromServer({ force: true })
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
