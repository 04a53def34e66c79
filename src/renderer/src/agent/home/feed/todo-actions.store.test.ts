/*
 * Runs the to-do actions of the feed against a local backend that holds the mailboxes and the
 * suggested to-dos. Each test opens its own feed with openFeed, acts on rows by id, and then
 * compares what the list shows, what the backend has stored and which requests were made. Failures
 * come in at two depths: a fault planned on the backend's route, or an intercepted call whose
 * answer replaces the one from the main process. Several tests hold an answer back with a promise,
 * to look at the state while a request is still running.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { todoOfMail } from '#local-backend/agent/todos/todo-records.ts'
import { suggestedTodos } from '#local-backend/agent/todos/todos.ts'
import { refusal } from '#local-backend/answers.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { useNetworkStatus } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { joinActions } from '#renderer/core/join-actions.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { listOf } from '#shared/outside-values.ts'
import type { TodoStatusChange } from '#shared/types/agent-todo.ts'
import type { NetworkState } from '#shared/types/op-queue.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { clearSection } from './clear-section.ts'
import { LOST_REQUEST_PAUSE_MS } from './clearing.ts'
import { createFeedContext } from './context.ts'
import { navigation } from './navigation.ts'
import { rowTexts } from './row-texts.ts'
import { sections } from './sections.ts'
import { subgroups } from './subgroups.ts'
import { todoActions } from './todo-actions.ts'

/**
 * The backend route on which faults are planned. A refusal planned here still passes through the
 * main process, while the two answers below replace the whole result of a call.
 */
const UPDATE = 'POST /api/velmora-agent/update-todo'
const NO_ANSWER = { success: false, error: { message: 'No connection', code: 'ENETWORK' } } as const
const REFUSED = { success: false, error: { message: 'mail_change_refused' } } as const

/** Creates a to-do with its own message for each text. The to-do "gone" no longer exists. */
const openFeed = async (...texts: readonly string[]) => {
  // The usage events come from the same support object, so lastEvent below sees what the actions
  // have reported.
  const { backend, main, window, usageEvents } = await openConversations()
  const gmail = backend.store.of(mailboxes).of('gmail')
  const suggested = backend.store.of(suggestedTodos)
  // Removes the to-dos that the backend starts with. Otherwise the wait for an exact number of
  // rows and the comparisons of all statuses would not hold.
  for (const { id } of suggested.list()) suggested.remove(id)
  // The newest comes first.
  for (const text of texts.toReversed()) {
    const message = gmail.deliver({ subject: text })
    // A message is delivered for "gone" too, but the ids in its metadata are replaced, so the row
    // looks normal while a search for its mail fails.
    const metadata = text === 'gone' ? { message_id: 'gone', email_id: 'gone' } : {}
    suggested.put(todoOfMail(gmail, message, { id: text, text, metadata }))
  }
  const context = createFeedContext()
  const { state, shell } = context
  const feed = joinActions(context, [sections, rowTexts, subgroups, navigation, todoActions, clearSection])
  shell.openTodos()
  // Without texts the expected length is 0. A test that adds its own to-do afterwards has to wait
  // for it itself.
  await waitFor('the to-dos', () => shell.todos.length === texts.length)
  return {
    backend,
    main,
    window,
    suggested,
    state,
    shell,
    feed,
    // Looks the row up at each call. A change of status replaces the row object, so one kept from
    // earlier would still have the old status.
    todo: (id: string) => shell.todos.find(todo => todo.id === id) ?? expect.fail(`No to-do ${id}`),
    statuses: () => Object.fromEntries(shell.todos.map(({ id, status }) => [id, status])),
    lastEvent: () => usageEvents().at(-1),
  }
}

test('a to-do is completed only once, and the preview moves to its neighbour', async () => {
  const { feed, main, state, todo, lastEvent } = await openFeed('one', 'two', 'three')
  feed.selectPreview(todo('two'))
  // Holds the answer back, so that the next two calls arrive while "two" is still in
  // pendingTodoIds.
  const update = main.holdNext('homeTodoUpdate')
  const ticking = feed.toggleTodoDone(todo('two'))
  // This call and the dismissal return at once. The first toggle marks the to-do as pending before
  // it first waits, so no pause is needed between them.
  await feed.toggleTodoDone(todo('two'))
  await feed.dismissTodo(todo('two'), 'rail')
  expect(feed.canToggleTodo(todo('two'))).toBe(false)
  await update.answered
  update.release()
  await ticking
  expect(main.callsOf('homeTodoUpdate')).toEqual([{ todoId: 'two', status: 'completed' }])
  // The preview goes to the row below the completed one, here from "two" to "three".
  expect([todo('two').status, state.previewTodoId]).toEqual(['completed', 'three'])

  // Nothing follows "three" and "two" is already completed, so the preview goes up to "one". After
  // that no open to-do is left, and the preview closes.
  await feed.dismissTodo(todo('three'), 'rail')
  expect(state.previewTodoId).toBe('one')
  await feed.toggleTodoDone(todo('one'))
  expect(state.previewTodoId).toBe(null)
  expect(lastEvent()).toMatchObject([
    'agent_todo_done_toggled',
    { next_status: 'completed', saved: true, mark_read_queued: true, preview_closed: true },
  ])
  // The row is shown as done, so the same action now reopens it.
  await feed.toggleTodoDone(todo('one'))
  expect(todo('one').status).toBe('active')
})

test('a refused status does not show, unless the server no longer has the to-do', async () => {
  const { backend, feed, suggested, todo, window, statuses } = await openFeed('one', 'two')
  // Two refusals, one for each of the toggles in the loop.
  backend.faults.plan(UPDATE, { answer: refusal(400, 'invalid_request') }, 2)
  for (const id of ['one', 'two']) await feed.toggleTodoDone(todo(id))
  expect(statuses()).toEqual({ one: 'active', two: 'active' })
  // Two failures leave one message, because a new one replaces the earlier one with the same key.
  // The one that stays is about "two".
  expect(window.toastTexts()).toEqual(['The to-do could not be changed.'])

  const refused = Promise.withResolvers<void>()
  // The refusal waits for the promise, so that a new list can arrive between the request and its
  // answer.
  backend.faults.plan(UPDATE, { heldUntil: refused.promise, answer: refusal(400, 'invalid_request') })
  const dismissing = feed.dismissTodo(todo('one'), 'rail')
  // Changing the other to-do brings a new list, in which "one" is already dismissed although its
  // refusal is still to come.
  suggested.put({ ...(suggested.get('two') ?? expect.fail()), text: 'Two' })
  await waitFor('a list that shows it dismissed', () => todo('one').status === 'dismissed')
  refused.resolve()
  await dismissing
  // The row gets back the status that it had before the attempt. The older message stays beside
  // the new one, because it is about "two" and has a different key.
  expect(todo('one').status).toBe('active')
  expect(window.toastTexts()).toEqual([
    'The to-do could not be dismissed.',
    'The to-do could not be changed.',
  ])

  // With 404 the server has nothing left to change, so the completion counts as saved. The new
  // attempt also withdraws the earlier message about "two", which leaves the one about "one".
  backend.faults.plan(UPDATE, { answer: refusal(404, 'not_found') })
  await feed.toggleTodoDone(todo('two'))
  expect(statuses()).toEqual({ one: 'active', two: 'completed' })
  expect(window.toastTexts()).toEqual(['The to-do could not be dismissed.'])
})

test('a to-do whose mail was archived offline is completed with the next connection, unless it was reopened', async () => {
  const { feed, main, suggested, todo, window } = await openFeed('one', 'two')
  // Fails the status request but not the archiving, so the mail changes while the server still has
  // both to-dos as active.
  const reconnect = main.intercept('homeTodoUpdate', () => NO_ANSWER)
  for (const id of ['one', 'two']) expect(await feed.archiveTodo(todo(id), 'row')).toBe(true)
  expect(['one', 'two'].map(id => suggested.get(id)?.status)).toEqual(['active', 'active'])
  // The user has opened a conversation meanwhile, so the home is a new one.
  await useAccountsStore().ensureLoaded()
  // A second feed with its own context. It still sends the completion of "one", so what is unsaved
  // has to outlive the feed in which it arose.
  const home = joinActions(createFeedContext(), [sections, rowTexts, subgroups, navigation, todoActions])
  reconnect()
  // The row shows as completed, so this reopens it. Saving that status also drops the completion
  // that was waiting to be sent.
  await home.toggleTodoDone(todo('two'))
  expect(todo('two').status).toBe('active')
  // Counted after the reopening, so that the comparisons below cover just the requests caused by
  // the changes of the network state.
  const before = main.callsOf('homeTodoUpdate').length
  const passThrough = async (...states: readonly NetworkState[]) => {
    for (const state of states) {
      window.push('onOpsNetworkStateChanged', { state })
      // Lets watchers run after each state. Two changes in the same tick would reach a Vue watcher
      // as one, and the step through "offline" would be lost.
      await nextTick()
    }
  }
  // The server of the to-dos can be down while others answer. It must not be asked again and again.
  await passThrough('degraded', 'online')
  expect(main.callsOf('homeTodoUpdate')).toHaveLength(before)
  // Coming back from "offline" sends the request again, unlike the return from "degraded" above.
  // "two" is missing from the calls because it was reopened.
  await passThrough('offline', 'online')
  await waitFor('the end of the to-do', () => suggested.get('one')?.status === 'completed')
  expect(main.callsOf('homeTodoUpdate').slice(before)).toEqual([
    { todoId: 'one', status: 'completed', isLate: true, mailChangedAtMs: expect.any(Number) },
  ])
})

test('a to-do whose mail was archived offline shows as completed after a restart, and is completed with the next connection, unless reopened', async () => {
  const { feed, main, suggested, todo, window } = await openFeed('one', 'two', 'three')
  // The user id has to be known before the archiving, and it is needed again for signing in below.
  await useAccountsStore().ensureLoaded()
  const reconnect = main.intercept('homeTodoUpdate', () => NO_ANSWER)
  for (const id of ['one', 'two', 'three']) await feed.archiveTodo(todo(id), 'row')
  reconnect()
  await feed.toggleTodoDone(todo('two'))
  const { userId } = useAccountsStore()
  // The previous window must not send the requests.
  window.signOut()
  window.signIn(userId ?? '')
  const before = main.callsOf('homeTodoUpdate').length
  window.restartWindow()
  const connected = Promise.withResolvers<void>()
  // Holds the requests until the restored statuses have been checked. Then "three" is refused, and
  // the others get the real answer.
  main.intercept('homeTodoUpdate', async (answer, change) => {
    await connected.promise
    return (change as TodoStatusChange).todoId === 'three' ? REFUSED : answer()
  })
  const context = createFeedContext()
  joinActions(context, [sections, rowTexts, subgroups, navigation, todoActions])
  const { shell } = context
  const shownStatuses = () => Object.fromEntries(shell.todos.map(({ id, status }) => [id, status]))
  await shell.loadCachedTodos()
  await useAccountsStore().ensureLoaded()
  // "one" and "three" show as completed although the server has not accepted that yet. "two" was
  // reopened before the restart.
  const shown = { one: 'completed', two: 'active', three: 'completed' }
  await expect.poll(shownStatuses).toEqual(shown)
  // Loading the cached list once more must not bring back the old statuses.
  await shell.loadCachedTodos()
  expect(shownStatuses()).toEqual(shown)
  connected.resolve()
  await waitFor('the end of the to-do', () => suggested.get('one')?.status === 'completed')
  // The lengths are compared as well, so this also proves that nothing was sent for "two".
  expect(main.callsOf('homeTodoUpdate').slice(before)).toMatchObject([{ todoId: 'one' }, { todoId: 'three' }])
  // After the refusal "three" shows as active again, while "one" keeps its completion.
  await expect.poll(shownStatuses).toEqual({ ...shown, three: 'active' })
})

test.each([
  ['a request that was lost on a good connection', 'ENETWORK', undefined],
  ['an outage of the server', 'HttpStatusError', 503],
])('a to-do whose mail was archived is completed even after %s', async (_, code, status) => {
  const { feed, main, suggested, todo, window } = await openFeed('one')
  const { state } = useNetworkStatus()
  // The connection is good from the start, so no change of the network state can cause the second
  // attempt. It has to come from a timer.
  window.push('onOpsNetworkStateChanged', { state: 'online' })
  expect(state.value).toBe('online')
  // Holds the failure back until the fake timers are in place. A timer that was started with the
  // real setTimeout would not react to the advanced clock.
  const lost = Promise.withResolvers<void>()
  const stopLosing = main.intercept('homeTodoUpdate', async () => {
    await lost.promise
    return { success: false, error: { message: 'No answer', code, status } }
  })
  const archiving = feed.archiveTodo(todo('one'), 'row')
  // The request follows the pause for the leaving row, so that pause has already passed in real
  // time when the timers are replaced.
  await waitFor('the request', () => main.callsOf('homeTodoUpdate').length === 1)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  lost.resolve()
  await archiving
  // Must come before the clock is advanced, or the second attempt would be lost as well.
  stopLosing()
  vi.advanceTimersByTime(LOST_REQUEST_PAUSE_MS)
  // The wait below and the repeated request need real time again. The callback registered above
  // does the same if the test fails earlier.
  vi.useRealTimers()
  await waitFor('the end of the to-do', () => suggested.get('one')?.status === 'completed')
})

test('archiving the mail of a to-do completes it, and a failure changes nothing', async () => {
  const { feed, main, state, suggested, todo, window, lastEvent } = await openFeed('one', 'gone')
  feed.selectPreview(todo('one'))
  // Both calls start in the same tick. The first marks the to-do as pending before it waits, so
  // the second returns false without a request. The preview closes, because a quick action does
  // not move it to a neighbour.
  const [isArchived, isArchivedTwice] = await Promise.all([
    feed.archiveTodo(todo('one'), 'row'),
    feed.archiveTodo(todo('one'), 'preview'),
  ])
  expect([isArchived, isArchivedTwice, state.previewTodoId]).toEqual([true, false, null])
  expect([todo('one').status, suggested.get('one')?.status]).toEqual(['completed', 'completed'])
  expect(lastEvent()).toMatchObject([
    'agent_todo_quick_action_succeeded',
    { surface: 'row', action: 'archive' },
  ])

  expect(await feed.archiveTodo(todo('gone'), 'row')).toBe(false)
  expect(lastEvent()).toMatchObject(['agent_todo_quick_action_failed', { reason: 'email_not_found' }])
  // Opening the message fails for this account before its folders are looked at, so the list of
  // folders can be empty.
  const nowhere = { accountId: 'nobody', folderId: 'Plans', folders: [] }
  expect(await feed.moveTodoToFolder(todo('gone'), nowhere, 'preview')).toBe(false)
  expect([todo('gone').status, feed.isTodoClearing(todo('gone'))]).toEqual(['active', false])
  // The message about the failed archiving is gone, because the new attempt withdrew it.
  expect(window.toastTexts()).toEqual(['The message could not be moved.'])

  const calls = main.callsOf('homeCleanupBatch').length
  // Without its metadata the to-do has no message to archive, so the action ends before any
  // request.
  expect(await feed.archiveTodo({ ...todo('gone'), meta: {} }, 'row')).toBe(false)
  expect(main.callsOf('homeCleanupBatch')).toHaveLength(calls)
})

test('a move is reported as done, unless the server refuses it at once', async () => {
  const { backend, feed, todo, window } = await openFeed('one', 'two')
  const { accountId } = backend.store.of(mailboxes).of('gmail')
  const target = { accountId, folderId: 'Plans', folders: [] }
  const groups = [{ opType: 'move', errorClass: 'reject', count: 1 }] as const
  // Runs the callback inside the intercepted call, so a refusal arrives before the move is
  // answered and while the action is still listening.
  const move = (id: string, answer: () => void) => {
    window.intercept('moveToFolder', async () => {
      answer()
      return { success: true, data: true }
    })
    return feed.moveTodoToFolder(todo(id), target, 'row')
  }
  // The move was accepted, but the refusal for the same account suppresses the message of success.
  await move('one', () => window.push('onOpsDrainErrors', { accountId, groups, sendFailures: [] }))
  expect(window.toastTexts()).toEqual([])
  await move('two', () => {})
  expect(window.toastTexts()).toEqual(['Message moved'])
})

test.each([
  ['deleted', 'trash'],
  ['filed below the inbox', 'Larch'],
])('a message that was %s can be moved back to the inbox, even from the cache', async (_, folder) => {
  const { backend, feed, shell, suggested, todo, window } = await openFeed()
  const outlook = backend.store.of(mailboxes).of('outlook')
  const inbox = outlook.folderId('inbox')
  // Nested below the inbox, so a search through the top level of the folders alone would miss it.
  outlook.addFolder({ id: 'Larch', name: 'Larch', wellKnownName: null, parentId: inbox })
  await useMail().refreshAccounts()
  const place = outlook.findFolder(folder)?.id ?? expect.fail(`No folder ${folder}`)
  const message = outlook.deliver({ folderIds: [place] })
  suggested.put(todoOfMail(outlook, message, { id: 'away', text: 'away' }))
  await waitFor('the to-do', () => shell.todos.length === 1)
  const { accountId } = outlook
  // Opens the message once beforehand, so that the action gets it from the cache, where its folder
  // has to be found through the conversation.
  await callMain(main => main.mail?.openEmail({ emailId: message.id, accountId }))
  const accounts = await callMain(main => main.mail?.listAccounts({ includeFolders: true }))
  const account = accounts.success ? accounts.data.find(({ id }) => id === accountId) : undefined
  const folders = [...listOf(account?.folders?.primary), ...listOf(account?.folders?.more)]
  expect(await feed.moveTodoToFolder(todo('away'), { accountId, folderId: inbox, folders }, 'row')).toBe(true)
  // The source has to be the real folder. If the inbox were taken for it, source and target would
  // be equal and no request would be sent.
  expect(window.callsOf('moveToFolder')).toMatchObject([{ folderId: place, targetFolderId: inbox }])
})

test('a section is cleared with one request, and to-dos that the server refuses stay', async () => {
  const { feed, main, todo, statuses } = await openFeed('one', 'gone', 'two', 'three')
  const [section] = feed.todoSections.value
  if (!section) throw new Error('There is no section')
  // Not awaited, so the second call finds the section still being cleared and adds no request.
  const clearing = feed.runCleanupSection(section, 'archive')
  await feed.runCleanupSection(section, 'archive')
  expect(feed.isCleanupPending(section.key)).toBe(true)
  // The rows leave one after another: when "one" is going, "three" is not yet, and the status of
  // "one" has not changed.
  await waitFor('the first row to go', () => feed.isTodoClearing(todo('one')))
  expect([feed.isTodoClearing(todo('three')), todo('one').status]).toEqual([false, 'active'])
  await clearing
  expect(main.callsOf('homeCleanupBatch')).toHaveLength(1)
  expect(statuses()).toEqual({ one: 'completed', gone: 'active', two: 'completed', three: 'completed' })
  expect([feed.isCleanupPending(section.key), feed.isTodoClearing(todo('one'))]).toEqual([false, false])
})

test('when a section is marked as read, to-dos that the server refuses stay', async () => {
  const { backend, feed, main, statuses } = await openFeed('one', 'two', 'three')
  const [section] = feed.todoSections.value
  if (!section) throw new Error('There is no section')
  // Planned for one request, so it hits the first to-do alone. The section goes to the main
  // process in one call, yet each to-do is accepted or refused separately.
  backend.faults.plan(UPDATE, { answer: refusal(400, 'invalid_request') })
  await feed.runCleanupSection(section, 'mark_read')
  expect(main.callsOf('homeTodosUpdate')).toHaveLength(1)
  expect(statuses()).toEqual({ one: 'active', two: 'completed', three: 'completed' })
})
