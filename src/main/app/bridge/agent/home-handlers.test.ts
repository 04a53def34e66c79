/*
 * Runs the home handlers and the clean-up handler against a mailbox with a local mail server and
 * an invented to-do service. A call changes to-dos in the invented service and puts mail changes
 * into the operation queue, whose rows the tests read as the result. The requests for marking as
 * read and archiving are held at the server, because a finished operation could otherwise leave
 * the queue before it is read. Failures of to-dos and failures of mail come back separately, and
 * the tests follow both.
 */
import { expect, test } from 'vitest'
import { VURaziError } from '#main/foundation/http/errors.ts'
import type { AgentTodo, TodoMeta } from '#shared/types/agent-todo.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { filedEmail, folderOf, openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { WINDOW } from '#tests/support/mailbox/open-sending.ts'
import { agentCleanupHandler } from './cleanup-handler.ts'
import { agentHomeHandlers } from './home-handlers.ts'

/** Opens a Gmail account with three unread messages and to-dos about them. Changes of the mail stay in the queue. */
const openToDos = async () => {
  const world = await openQuietMailbox(0)
  const gmail = world.mail.of('gmail')
  const ids = [1, 2, 3].map(() => gmail.deliver().id)
  // Resolved only when the test is cleaned up, so the held requests do not hang beyond it.
  const end = Promise.withResolvers<void>()
  afterUse(end.resolve)
  for (const change of ['mark-read', 'mark-read-batch', 'archive', 'archive-batch'])
    world.backend.faults.plan(`POST /api/vu-zodar/emails/${change}`, { heldUntil: end.promise }, 99)
  const accountEmail = gmail.owner.address
  // The first two share a message, once by messageId and once by emailId with the address in
  // capitals. The two "gone" entries share a message that the server does not have. "homeless"
  // lacks an account, so its mail is left alone. "talk" points to a message that exists only where
  // a test stores it.
  const metas: Readonly<Record<string, TodoMeta>> = {
    first: { accountEmail, messageId: ids[0] ?? '' },
    second: { accountEmail: accountEmail.toUpperCase(), emailId: ids[0] ?? '' },
    third: { accountEmail, messageId: ids[1] ?? '' },
    gone: { accountEmail, messageId: 'gone' },
    'gone too': { accountEmail, messageId: 'gone' },
    homeless: { messageId: ids[2] ?? '' },
    talk: { accountEmail, messageId: 'dealt-with' },
  }
  // Holds accepted changes only, since the refusals below throw before anything is added.
  const updates: string[] = []
  const nativeAgentHomeService = {
    async getTodoById(todoId: string) {
      // After the update, the to-do is no longer in the list.
      if (updates.some(update => update.startsWith(`${todoId} `))) return undefined
      // "refused" and "unanswered" have no entry above, so they get no meta and therefore no mail
      // to change.
      return { meta: metas[todoId] } as AgentTodo
    },
    async updateTodo(todoId: string, status: string) {
      if (todoId === 'refused')
        throw new VURaziError('HttpStatusError', 'No such to-do', { code: 'HttpStatusError', status: 404 })
      // This error code is the one that makes the batch handler give up on the remaining to-dos.
      if (todoId === 'unanswered')
        throw new VURaziError('ConnectionTimeout', 'No answer', { code: 'ETIMEDOUT', timeout: 15_000 })
      updates.push(`${todoId} ${status}`)
    },
  }
  const services = { nativeAgentHomeService, mailService: world.service }
  world.service.markSessionRestoreComplete()
  return {
    ...world,
    ids,
    accountEmail,
    updates,
    handlers: { ...agentHomeHandlers(services), ...agentCleanupHandler(services) },
    // The fixed order makes comparisons independent of the order in which operations were queued.
    // Expected ids must therefore be sorted too if there are several.
    queued: () => world.query('SELECT email_id FROM op_queue ORDER BY email_id'),
  }
}

test('completing a to-do marks its mail as read, and works even if the mail cannot be found', async () => {
  const { handlers, updates, queued, ids } = await openToDos()
  const update = (todoId: string, status: 'completed' | 'dismissed' = 'completed') =>
    handlers.homeTodoUpdate(WINDOW, { todoId, status })
  expect(await dataOf(update('third', 'dismissed'))).toEqual({ failed: [] })
  expect(await dataOf(update('homeless'))).toEqual({ failed: [] })
  // A dismissal leaves the mail alone even though "third" has a message, and "homeless" names no
  // account to look in.
  expect(queued()).toEqual([])
  expect(await dataOf(update('first'))).toEqual({ failed: [] })
  expect(queued()).toEqual([ids[0]])
  // The missing message is reported, yet the call succeeds and the to-do counts as completed in
  // the list below.
  expect(await dataOf(update('gone'))).toMatchObject({
    failed: [{ todoId: 'gone', code: 'email_not_found' }],
  })
  expect(updates).toEqual(['third dismissed', 'homeless completed', 'first completed', 'gone completed'])
  // A refused status change fails the whole call when there is a single to-do. In a batch it
  // becomes an entry of the failed list.
  expect(await update('refused')).toMatchObject({ success: false, error: { status: 404 } })
})

test('a reply that arrived before a to-do could be completed stays unread', async () => {
  const { handlers, queued, mailbox, mail, stores } = await openToDos()
  const inbox = folderOf(mailbox, mail.of('gmail').accountId, 'inbox')
  // The three messages form one conversation and are dated 0, 1000 and 2000 milliseconds. The
  // to-do was made from the middle one.
  const unread = { threadId: 'talk', unread: true }
  await stores().storage.setEmails(
    ['before', 'dealt-with', 'since'].map((id, index) => filedEmail(inbox, id, index * 1000, unread)),
  )
  // With isLate, marking stops at the to-do's own message. The one dated 2000 came later, and the
  // user may not have seen it.
  await dataOf(handlers.homeTodoUpdate(WINDOW, { todoId: 'talk', status: 'completed', isLate: true }))
  expect(queued()).toEqual(['before', 'dealt-with'])
})

test('each failure among many to-dos is reported, and shared mail is marked as read once', async () => {
  const { handlers, updates, queued, ids } = await openToDos()
  const all = ['first', 'refused', 'second', 'third', 'gone', 'gone too', 'homeless']
  const items = all.map(todoId => ({ todoId, status: 'completed' as const }))
  const { failed, mailFailed } = await dataOf(handlers.homeTodosUpdate(WINDOW, { items }))
  expect(failed).toEqual([{ todoId: 'refused', reason: 'No such to-do' }])
  // "gone" and "gone too" share one message, and the handler names the first to-do for it. A set
  // accepts the failure whether it is listed once or twice.
  expect(new Set(mailFailed.map(({ todoId, code }) => `${todoId} ${code}`))).toEqual(
    new Set(['gone email_not_found']),
  )
  // Six of the seven are accepted. Only "refused" is not, and the missing mail of the two "gone"
  // entries takes nothing away.
  expect(updates).toHaveLength(all.length - 1)
  // "first" and "second" lead to one message and "third" to another, so four to-dos with an
  // account and a known or unknown message leave two rows.
  expect(queued()).toEqual(ids.slice(0, 2).sort())
})

test('once a server no longer answers, the remaining to-dos fail at once', async () => {
  const { handlers, updates } = await openToDos()
  // The silent one comes second, so one to-do precedes it and two follow.
  const all = ['homeless', 'unanswered', 'first', 'third']
  const items = all.map(todoId => ({ todoId, status: 'completed' as const }))
  const { failed } = await dataOf(handlers.homeTodosUpdate(WINDOW, { items }))
  expect(failed.map(({ todoId }) => todoId)).toEqual(all.slice(1))
  // "first" and "third" were not even tried: they would be listed here, as the service accepts
  // them.
  expect(updates).toEqual(['homeless completed'])
})

test('a clean-up archives the messages that it finds, and does nothing else', async () => {
  const { handlers, queued, ids, accountEmail } = await openToDos()
  // The address in capitals must still lead to the account. The item also carries a threadId,
  // which has to come back unchanged in a failure.
  const item = { accountEmail: accountEmail.toUpperCase(), messageId: ids[0] ?? '', threadId: 'kept' }
  const stranger = { ...item, accountEmail: 'nobody@mail.test' }
  const gone = { ...item, messageId: 'gone' }
  // The good item stands between two bad ones, so a failure that stopped the batch would leave it
  // unarchived.
  const cleanUp = (action: string) =>
    dataOf(handlers.homeCleanupBatch(WINDOW, { action, items: [stranger, item, gone] }))
  // An unknown action fails item by item, with the reason added to the fields that were given.
  expect((await cleanUp('mark_read')).failed).toEqual(
    [stranger, item, gone].map(failed => ({ ...failed, reason: 'unsupported_action: mark_read' })),
  )
  expect(queued()).toEqual([])
  expect((await cleanUp('archive')).failed).toEqual([
    { ...stranger, reason: 'account_not_registered' },
    { ...gone, reason: 'email_not_found' },
  ])
  expect(queued()).toEqual([ids[0]])
})

test('a clean-up asks no server for a message that is stored on the device', async () => {
  const { handlers, queued, accountEmail, mailbox, mail, stores } = await openToDos()
  const inbox = folderOf(mailbox, mail.of('gmail').accountId, 'inbox')
  // Stored on the device only. Asking the server would end in email_not_found, as for "gone"
  // above.
  await stores().storage.setEmails([filedEmail(inbox, 'listed', Date.now())])
  // The server would not find this message.
  const items = [{ accountEmail, messageId: 'listed' }]
  expect(await dataOf(handlers.homeCleanupBatch(WINDOW, { action: 'archive', items }))).toEqual({
    failed: [],
  })
  expect(queued()).toEqual(['listed'])
})

test.each(['first', 'last'])(
  'with one address at two providers, the mail of a to-do changes in its own account, which is listed %s',
  async place => {
    const { handlers, query, queued, ids, accountEmail, mailbox, mail } = await openToDos()
    const { accounts } = mailbox
    const own = accounts.get(mail.of('gmail').accountId) ?? expect.fail()
    const other = accounts.get(mail.of('outlook').accountId) ?? expect.fail()
    // The Outlook account borrows the Gmail address, so the address alone no longer tells which
    // account holds a message.
    const listed = [own, { ...other, email: accountEmail }]
    accounts.clear()
    // A map lists its entries in the order of insertion. Clearing and refilling it decides which
    // account a search by address meets first.
    for (const account of place === 'first' ? listed : listed.toReversed()) accounts.set(account.id, account)

    const completed = handlers.homeTodoUpdate(WINDOW, { todoId: 'first', status: 'completed' })
    expect(await dataOf(completed)).toEqual({ failed: [] })
    const items = [{ accountEmail, messageId: ids[1] ?? '' }]
    const archived = handlers.homeCleanupBatch(WINDOW, { action: 'archive', items })
    expect(await dataOf(archived)).toEqual({ failed: [] })
    expect(queued()).toEqual(ids.slice(0, 2).sort())
    // A single account id covers both rows, the completed to-do and the archived message.
    expect(query('SELECT DISTINCT account_id FROM op_queue')).toEqual([own.id])
  },
)

test("a clean-up archives mail from the user's own folders, but none that was deleted, archived or written by the user", async () => {
  const { handlers, queued, mail, mailbox, stores } = await openToDos()
  const outlook = mail.of('outlook')
  // A folder without a well-known name is one that the user has made.
  const own = outlook.folders.find(({ wellKnownName }) => !wellKnownName)?.id ?? expect.fail()
  // "trash" stands here twice because the first two messages are stored below without a folder,
  // one without and one with a body.
  const usual = (['trash', 'trash', 'spam', 'archive', 'sent', 'drafts'] as const).map(key =>
    outlook.folderId(key),
  )
  const items = [...usual, own].map(folderId => ({
    accountEmail: outlook.owner.address,
    messageId: outlook.deliver({ folderIds: [folderId] }).id,
  }))
  // A message that was loaded with its conversation may have no folder here.
  const inbox = folderOf(mailbox, outlook.accountId, 'inbox')
  // Index 0 gets no body and index 1 gets one. Both lie in the trash at the server, which the
  // stored copy does not reveal.
  for (const [index, htmlBody] of [null, '<p>Text</p>'].entries()) {
    const unfiled = filedEmail(inbox, items[index]?.messageId ?? '', Date.now(), { htmlBody })
    await stores().storage.setEmails([{ ...unfiled, folders: [] }])
  }
  const cleanUp = () => dataOf(handlers.homeCleanupBatch(WINDOW, { action: 'archive', items }))
  // Messages that are left where they are do not count as failures, so the list is empty although
  // six of the seven are skipped.
  expect(await cleanUp()).toEqual({ failed: [] })
  // Now the messages are cached.
  expect(await cleanUp()).toEqual({ failed: [] })
  // The message in the user's own folder was added last, and it is the only one queued after both
  // runs.
  expect(queued()).toEqual([items.at(-1)?.messageId])
})

test('a clean-up archives no mail that is just being deleted', async () => {
  const { handlers, query, service, mail } = await openToDos()
  const outlook = mail.of('outlook')
  const accountEmail = outlook.owner.address
  const { id: emailId } = outlook.deliver()
  const account = service.listKnownAccounts().find(({ email }) => email === accountEmail)
  // The deletion enters the queue first and is still there when the clean-up looks at the same
  // message.
  await service.context.opsService?.deleteEmail({
    emailId,
    accountId: account?.id ?? '',
    accountEmail,
    sourceFolder: outlook.folderId('inbox'),
  })
  const items = [{ accountEmail, messageId: emailId }]
  expect(await dataOf(handlers.homeCleanupBatch(WINDOW, { action: 'archive', items }))).toEqual({
    failed: [],
  })
  // Only the deletion remains. An archive operation beside it could bring the message out of the
  // trash again.
  expect(query('SELECT op_type FROM op_queue')).toEqual(['delete-soft'])
})
