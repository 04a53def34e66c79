/*
 * Tests the to-dos mostly over HTTP against a started backend, and reaches into the same user's
 * store to cause changes and inspect the result. The first tests use plain sample data and cover
 * waiting, answering and moved messages. The later ones use lifelike data, where meetings,
 * automations and new mail also lead to to-dos. Where a request has to be waiting first, the tests
 * watch the `waits` counter instead of sleeping.
 */
import { expect, test } from 'vitest'
import { startBackend } from '#tests/support/local-backend.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { openCalendar } from '../../calendar/calendar-route.ts'
import { removeAccount } from '../../mail/accounts.ts'
import { inboxSettings } from '../../mail/inbox-settings.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { SAMPLE_TODOS } from '../../sample/agent/todos.ts'
import { sessions } from '../../sessions.ts'
import { scriptedAgent } from '../scripted-agent.ts'
import type { SuggestedTodo } from './todo-records.ts'
import { suggestedTodos } from './todos.ts'

const AGENT = '/api/velmora-agent'

/**
 * `changed` is optional because only the answers to a wait are checked for it.
 */
type Snapshot = Readonly<{
  changed?: boolean
  snapshot_version: string
  todos: readonly Readonly<{ id: string; status: string; stale_reason?: string }>[]
}>

/**
 * Starts a backend and returns helpers that share one user's store, so a test can compare what the
 * API says with what the store holds.
 */
const openTodos = async () => {
  const { origins, store, users } = await startBackend({ messagesPerMailbox: 20 })
  // Opens a new session for each request. Passing another user's store sends the request as that
  // user.
  const ask = (path: string, options: RequestInit = {}, user = store) =>
    fetch(`${origins.default}${AGENT}/${path}`, {
      ...options,
      headers: { cookie: `session_id=${user.of(sessions).open()}` },
    })
  const read = async (path: string) => (await ask(path)).json() as Promise<Snapshot>
  const post = async (path: string, body: object) =>
    (await ask(path, { method: 'POST', body: JSON.stringify(body) })).status
  // The 25 seconds are far longer than a change should take, so a waiting request that is answered
  // early was woken.
  const wait = (cursor: string, signal?: AbortSignal) =>
    ask(`suggested-todos/wait?cursor=${cursor}&timeout_ms=25000`, { signal })
  return { store, users, todos: store.of(suggestedTodos), ask, read, post, wait }
}

test('a waiting client is answered at the next change, or at once if it has missed one', async () => {
  const { store, todos, read, post, wait } = await openTodos()
  const { snapshot_version: version, todos: before } = await read('suggested-todos?arrival_days=9999')
  const [todo, ...others] = before
  if (!todo) throw new Error('There are no to-dos')
  const waiting = wait(version)
  // The wait must be registered before the change is made. Otherwise the request could arrive with
  // an outdated cursor and be answered at once, and the waking would go untested.
  await waitFor('the wait', () => todos.waits === 1)
  expect(await post('update-todo', { todo_id: todo.id, status: 'dismissed' })).toBe(200)
  const next = (await (await waiting).json()) as Snapshot
  expect(next.changed).toBe(true)
  // The dismissed to-do is gone from the list, and the others keep their order.
  expect(next.todos.map(({ id }) => id)).toEqual(others.map(({ id }) => id))
  // The old version again: this client has missed the change and gets the same answer without a
  // further one.
  expect(await (await wait(version)).json()).toEqual(next)
  // With the current version nothing happens, so the wait runs out after 1 ms and reports no
  // change.
  expect(await read(`suggested-todos/wait?cursor=${next.snapshot_version}&timeout_ms=1`)).toMatchObject({
    changed: false,
    snapshot_version: next.snapshot_version,
  })
  expect(await post('update-todo', { todo_id: 'gone', status: 'completed' })).toBe(404)

  const mailbox = store.of(mailboxes).of('outlook')
  const answered = todos.list().find(({ metadata }) => metadata.platform === 'outlook')
  // The answer belongs to the conversation of an existing to-do, because to-dos are matched with
  // new messages by thread id.
  const answer = { from: mailbox.owner, threadId: `${answered?.metadata.thread_id}` }
  // A draft in the conversation is not an answer yet, so the to-do stays active until a message is
  // in the sent folder.
  mailbox.deliver({ ...answer, folderIds: [mailbox.folderId('drafts')] })
  expect(todos.get(`${answered?.id}`)).toMatchObject({ status: 'active' })
  mailbox.deliver({ ...answer, folderIds: [mailbox.folderId('sent')] })
  expect(todos.get(`${answered?.id}`)).toMatchObject({ status: 'stale', stale_reason: 'outbound_replied' })
})

test('a wait ends when its client has gone', async () => {
  const { todos, wait } = await openTodos()
  const gone = new AbortController()
  // The expectation is attached before the abort, so that the rejection has a handler when it
  // happens.
  const waiting = expect(wait(todos.version, gone.signal)).rejects.toThrow()
  await waitFor('the wait', () => todos.waits === 1)
  gone.abort()
  await waiting
  // The server notices the closed connection a little later, hence the second wait for the counter
  // to return to 0.
  await waitFor('the end of the wait', () => todos.waits === 0)
})

test('a to-do follows its moved message, and "Your own mail" has no to-dos', async () => {
  const { todos, post, ask, users } = await openTodos()
  const [todo] = todos.list()
  const from = `${todo?.metadata.message_id}`
  // One move has to change both `message_id` and `email_id`, since they hold the same id.
  const moves = [{ old_message_id: from, new_message_id: 'imap:v2:new:1:7' }]
  expect(await post('rekey-todo-messages', { moves })).toBe(200)
  expect(todos.get(`${todo?.id}`)?.metadata).toMatchObject({
    message_id: 'imap:v2:new:1:7',
    email_id: 'imap:v2:new:1:7',
  })
  // Checked only when the backend has such a user.
  if (users.own) expect((await ask('suggested-todos', {}, users.own)).status).toBe(403)
})

test('lifelike data has to-dos for mail, meetings and automations, and each names something that exists', async () => {
  const { origins, store } = await startBackend({ messagesPerMailbox: 50, isLifelike: true })
  const headers = { cookie: `session_id=${store.of(sessions).open()}` }
  const readTodos = async () => {
    const answer = await fetch(`${origins.default}${AGENT}/suggested-todos?arrival_days=14`, { headers })
    return ((await answer.json()) as { todos: SuggestedTodo[] }).todos
  }
  const todos = await readTodos()
  const byKind = Object.groupBy(todos, ({ kind }) => kind)
  // A plan whose message is not found is dropped silently, so equal numbers prove that each one
  // found its message.
  expect(byKind.mail).toHaveLength(SAMPLE_TODOS.length)
  expect(byKind.calendar).toHaveLength(3)
  const { calendars } = await openCalendar(store)
  for (const { metadata } of byKind.calendar ?? [])
    expect(calendars.find(`${metadata.event_id}`)).toBeDefined()
  // Takes two of the three meetings: one to rename and one to remove.
  const [moved, gone] = (byKind.calendar ?? []).map(({ metadata }) => calendars.get(`${metadata.event_id}`))
  if (!moved || !gone) throw new Error('There are too few meetings')
  // Completed before the renaming, to show that a renewal from the calendar keeps the user's
  // status and the time of the action.
  store.of(suggestedTodos).answer(`meeting-${moved.id}`, 'completed')
  calendars.put({ ...moved.event, title: 'Another title' })
  // The to-do disappears through the calendar's change listener, without a new request.
  calendars.remove(gone.event.id)
  const meetings = store
    .of(suggestedTodos)
    .list()
    .filter(({ kind }) => kind === 'calendar')
  expect(meetings.find(({ text }) => text === 'Another title')).toMatchObject({
    status: 'completed',
    last_user_action_at: expect.stringMatching(/./),
  })
  expect(meetings.map(({ id }) => id)).not.toContain(`meeting-${gone.id}`)
  // A meeting that is added later gets a to-do too, here before all others.
  const longAgo = { start: '2020-01-01T00:00:00', lengthMs: 1e13, rule: undefined }
  // 1e13 ms are about 317 years, so an event that began in 2020 is still running. Its early start
  // puts it first in the order, and thus within the three meetings that a request considers.
  calendars.put({ ...gone.event, ...longAgo, id: 'entered' })
  // A second request adds the new meeting but must not set the completed one back to active.
  const statuses = new Map((await readTodos()).map(({ id, status }) => [id, status]))
  expect(statuses.get('meeting-entered')).toBe('active')
  expect(statuses.get(`meeting-${moved.id}`)).toBe('completed')

  for (const { project_id: id } of byKind.scheduled_skill ?? [])
    expect(store.of(scriptedAgent).projects.get(`${id}`)?.origin).toBe('scheduled_run')

  // Asks for the calendar event behind the message of a to-do, which it finds by part of the
  // subject.
  const resolve = async (subject: string) => {
    const { account_email: email, message_id } =
      todos.find(({ metadata }) => metadata.subject?.includes(subject))?.metadata ?? {}
    const request = { method: 'POST', headers, body: JSON.stringify({ email, message_id }) }
    return (await fetch(`${origins.default}/api/vu-zodar/emails/resolve-calendar-event`, request)).json()
  }
  expect(await resolve('Design review')).toMatchObject({
    found: true,
    event_id: expect.stringMatching(/./),
    provider: 'google',
    summary: 'Design review',
  })
  expect(await resolve('Lunch next week')).toMatchObject({ found: false, reason: 'no_invitation' })
})

test('new mail becomes a to-do only if the user has it sorted, and a removed mailbox has no to-dos', async () => {
  // Lifelike data is needed here, because new mail leads to new to-dos only there.
  const { store } = await startBackend({ messagesPerMailbox: 0, isLifelike: true })
  const todos = store.of(suggestedTodos)
  const mail = store.of(mailboxes)
  const mailbox = mail.of('outlook')
  const settings = store.of(inboxSettings)
  // Delivers an unread message and tells whether a to-do with its subject exists. Each call needs
  // a subject of its own, or an earlier to-do would count.
  const writes = (subject: string) => {
    const from = { name: 'Tom Whitcombe', address: 'tom@atelier-9.example' }
    mailbox.deliver({ subject, from, unread: true })
    return todos.list().some(({ metadata }) => metadata.subject === subject)
  }
  expect(writes('Do you like larch?')).toBe(true)
  // Without a sender's name the address takes its place in the text.
  mailbox.deliver({ subject: 'Larch?', from: { name: '', address: 'a@b.example' }, unread: true })
  expect(todos.list()).toContainEqual(
    expect.objectContaining({
      text: 'Answer a@b.example: Larch?',
      brief: expect.objectContaining({
        agent_can_do: expect.arrayContaining([
          expect.objectContaining({ action_type: 'reply' }),
          expect.objectContaining({ action_type: 'archive' }),
        ]),
      }),
    }),
  )
  // The id is in capitals to show that accounts are compared without regard to case.
  settings.set({ ...settings.get(), triage_disabled_accounts: [mailbox.accountId.toUpperCase()] })
  expect(writes('Do you like oak?')).toBe(false)
  // The account is sorted again here, so only the general switch can prevent the to-do.
  settings.set({ ...settings.get(), triage_disabled_accounts: [], auto_sort_enabled: false })
  expect(writes('Do you like pine?')).toBe(false)
  // Sorting is on again before the removal, so that the settings cannot be the reason for the next
  // result.
  settings.set({ ...settings.get(), auto_sort_enabled: true })
  removeAccount(store, mailbox.accountId)
  expect(writes('Do you like elm?')).toBe(false)
  expect(todos.list().filter(({ metadata }) => metadata.platform === 'outlook')).toEqual([])
  // After reconnecting, new mail leads to to-dos again.
  mail.reconnect(mailbox.accountId)
  expect(writes('Do you like ash?')).toBe(true)
})
