/*
 * Tests the calls with which a window reads messages and counts, against a local backend and a
 * real cache. The helper call runs a handler by its name with any value as the query, so that one
 * loop can try many handlers with the same input. The tests cover found and lost messages, counts
 * per account and over all accounts, and the answers when the arguments, the account or the
 * mailbox cannot be used.
 */
import { expect, test } from 'vitest'
import { openReading } from '#tests/support/mailbox/open-reading.ts'
import { readingHandlers } from './reading-handlers.ts'

type Name = keyof ReturnType<typeof readingHandlers>

const refusal = (message: string) => ({ success: false, error: { message } })

const openHandlers = async () => {
  const reading = await openReading()
  reading.service.markSessionRestoreComplete()
  const handlers = readingHandlers({ mailService: reading.service, emailApi: reading.api })
  // The window is undefined, which works only as long as the handlers under test do not use it.
  const call = (name: Name, query?: unknown): Promise<unknown> =>
    handlers[name](undefined as never, query as never)
  return { ...reading, handlers, call }
}

test('a window reads mail without giving an address, and gets the code of a failure', async () => {
  const { call, server, accountId, accountEmail, cache } = await openHandlers()
  const { id: emailId, threadId } = server.deliver()
  // The folderId is not a text. The calls below do not depend on it and must succeed all the same.
  const query = { accountId, emailId, threadId, folderId: 7 }
  expect(await call('openEmail', query)).toMatchObject({ data: { email: { id: emailId } } })
  expect(await call('readEmail', { ...query, forceRemote: true })).toMatchObject({ data: { id: emailId } })
  for (const name of ['listThreadMessages', 'getLocalThreadMembers'] as const)
    expect(await call(name, query)).toMatchObject({ data: [{ id: emailId }] })
  expect(await call('openEmail', { accountId, emailId: 'lost' })).toMatchObject({
    error: { code: 'email-gone', status: -1 },
  })

  // A cached message whose account is not registered can still be located, but without an address
  // or a platform.
  await cache({ id: 'orphan', threadId: 'other' }, { accountId: 'removed' })
  expect(await call('locateEmail', query)).toMatchObject({
    data: { accountId, accountEmail, platform: 'gmail' },
  })
  expect(await call('locateEmail', { emailId: 'orphan' })).toMatchObject({
    data: { accountId: 'removed', accountEmail: null, platform: null },
  })
  // Not finding a message is a success with null, not a failure.
  expect(await call('locateEmail', { emailId: 'lost' })).toEqual({ success: true, data: null })
})

test('counts are those of one account, or of one kind of folder in all accounts', async () => {
  const { call, mail, server, service, accountId, cache } = await openHandlers()
  const outlook = mail.of('outlook')
  // Caches one unread, starred message for the first account and two for the other, which gives 1
  // flagged for one account and 3 for all inboxes.
  for (const mailbox of [server, outlook, outlook]) {
    const fields = { accountId: mailbox.accountId, unread: true, isStarred: true }
    await cache(mailbox.deliver(), fields, [mailbox.folderId('inbox')])
  }
  for (const id of ['one', 'two']) await cache({ id, threadId: id }, { isDraft: true }, ['DRAFT'])
  await service.refreshAccountsFromServer({ reason: 'manual', force: true })

  // Counts on the side of the test server, so the expected number also includes messages that were
  // not cached here.
  const countUnread = (mailbox: typeof server) =>
    mailbox.messages.filter(
      ({ unread, folderIds }) => unread && folderIds.includes(mailbox.folderId('inbox')),
    ).length
  expect(await call('countInboxUnread', { accountId })).toMatchObject({ data: { count: 1 } })
  expect(await call('countDrafts', { accountId })).toMatchObject({ data: { count: 2 } })
  // The name "constructor" exists on every plain object. It must count as an unknown folder and
  // not find that inherited property.
  for (const [query, unread, flagged] of [
    [{ accountId, folderId: 'INBOX' }, countUnread(server), 1],
    [{ folderId: 'inbox' }, mail.all.reduce((sum, one) => sum + countUnread(one), 0), 3],
    [{ folderId: 'constructor' }, 0, 0],
  ] as const)
    expect(await call('folderStats', query)).toMatchObject({ data: { unread, flagged } })
})

test('invalid arguments, an unknown account and a closed mailbox are answered, never rejected', async () => {
  const { call, handlers, service, accountId } = await openHandlers()
  for (const name of (Object.keys(handlers) as Name[]).filter(name => name !== 'locateEmail'))
    for (const query of [undefined, null, 'text', { accountId: 1, emailId: 2, threadId: 3, folderId: 4 }])
      expect(await call(name, query)).toEqual(refusal('invalid_args'))

  // Opening and reading need a registered account and are refused, while calls about local data
  // give an empty result. A count of null says that the number is not known, which differs from 0.
  const expectNothingOf = async (accountId: string) => {
    const query = { accountId, emailId: 'one', threadId: 'one', folderId: 'INBOX' }
    for (const name of ['openEmail', 'readEmail', 'listThreadMessages'] as const)
      expect(await call(name, query)).toEqual(refusal('account_not_registered'))
    for (const [name, data] of [
      ['getLocalThreadMembers', []],
      ['locateEmail', null],
      ['folderStats', { unread: 0, flagged: 0 }],
      ['countInboxUnread', { count: null }],
      ['countDrafts', { count: null }],
    ] as const)
      expect(await call(name, query)).toEqual({ success: true, data })
  }
  await expectNothingOf('gmail-nobody@post.example')
  // After closing, even the account that worked before must get the same answers as an unknown
  // one.
  await service.close()
  await expectNothingOf(accountId)
})
