/*
 * Checks the list of recent conversations, which the device stores and the server's pages fill.
 * Each test works on three parts: the backend's projects, the device's store and the home
 * operations that reconcile them. The subjects are paging while the list moves, names and
 * deletions that must survive a stale or lost answer, and keeping users apart. Held answers make
 * the timing of the race tests certain.
 */
import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { json, ok } from '#local-backend/answers.ts'
import { startDatabaseThread } from '#tests/support/database-thread.ts'
import { openAgentHome } from '#tests/support/open-agent-home.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const LIST = 'GET /api/project/my'
const UPDATE = 'POST /api/project/update'
const DELETE = 'GET /api/project/delete'

/**
 * Opens the home page with a real store for the user 'ada', and returns helpers that look at the
 * backend, the device's list and the events sent.
 */
const openRecents = async () => {
  const { backend, start } = await openAgentHome()
  const { store } = startDatabaseThread()
  await store.open('ada')
  let openUser = 'ada'
  // The store is handed out only for the user who is open now. Work that still asks with an
  // earlier user's id gets undefined.
  const home = start({ agentRecentsStore: userId => (userId === openUser ? store : undefined) })
  // The store is reopened and openUser changed before startForUser, so the home page finds the new
  // user's store as soon as it starts.
  const signIn = async (userId: string) => {
    await store.open(userId)
    openUser = userId
    home.startForUser(userId)
  }
  const { projects } = backend.store.of(scriptedAgent)
  const create = (name: string, type = 'vedovud_agent') =>
    projects.create({ type, name, sessionState: {} }).id
  // Reads at most two pages of 200, so a test may list up to 400 conversations.
  const list = async () => {
    const { items, total } = await home.listCachedRecents(0, 200)
    const rest = total > 200 ? (await home.listCachedRecents(200, 200)).items : []
    return [...items, ...rest]
  }
  return {
    backend,
    home,
    signIn,
    projects,
    create,
    // Counts the update events so far, which shows whether a change was announced and whether a
    // call without effect stayed silent.
    pushes: () => home.heard.filter(([name]) => name === 'onRecentsUpdated').length,
    /** Returns everything that the device lists. */
    list,
    clear: async () => store.deleteAgentRecents((await list()).map(({ id }) => id)),
  }
}

test('scrolling through a long history lists each conversation once, even if some change meanwhile', async () => {
  const { home, projects, create, list } = await openRecents()
  const ids = Array.from({ length: 300 }, (_, number) => create(`Conversation ${number}`))
  // Pins the first 4 of every 15: 80 of the 300 conversations, which leaves 220 unpinned.
  const isPinned = (id: string) => ids.indexOf(id) % 15 < 4
  for (const id of ids.filter(isPinned)) projects.change(id, { isPinned: true })
  const unpinned = projects.list().filter(project => !project.isPinned)

  let { serverHasMore } = await home.syncRecentsHead()
  for (let page = 1; serverHasMore; page++) {
    // A conversation further down the list gets a new message and jumps to the top. This shifts
    // the others by one place between two page requests, so plain offsets would repeat or skip
    // entries.
    const touched = unpinned[page * 45]?.id ?? ''
    // Each time lies a second later than the one before, which makes the touched conversation the
    // newest without doubt.
    const created_at = new Date(Date.now() + page * 1000).toISOString()
    projects.addMessage(touched, { id: `m${page}`, role: 'user', content: 'More', created_at })
    serverHasMore = (await home.syncRecentsMore()).serverHasMore
  }
  // A last read of the head picks up the conversations that moved to the top after the first one.
  await home.syncRecentsHead()
  // The sync calls may return before the pinned conversations are stored, so the test waits for
  // them.
  await waitFor('the pinned conversations', async () => {
    const listed = (await list()).map(({ id }) => id)
    return ids.filter(isPinned).every(id => listed.includes(id))
  })
  const listed = (await list()).map(({ id }) => id)
  expect(new Set(listed).size).toBe(listed.length)
  const newest = projects.list().filter(project => !project.isPinned)
  // The 200 newest unpinned conversations must all be present, including those that moved during
  // the scrolling.
  expect(newest.slice(0, 200).filter(({ id }) => !listed.includes(id))).toEqual([])
  // At the end of the history, another call fetches nothing and says so.
  expect(await home.syncRecentsMore()).toEqual({ serverHasMore: false, fetched: 0 })
})

test('a list that the user has cleared is filled again as far as before', async () => {
  const { home, projects, create, list, clear } = await openRecents()
  const ids = Array.from({ length: 120 }, (_, number) => create(`Conversation ${number}`))
  projects.change(ids[0] ?? '', { isPinned: true })
  // Scrolls to the end and then waits, since the pinned conversation may arrive on its own.
  const readAll = async () => {
    let { serverHasMore } = await home.syncRecentsHead()
    while (serverHasMore) serverHasMore = (await home.syncRecentsMore()).serverHasMore
    await waitFor('all conversations', async () => (await list()).length === ids.length)
  }
  await readAll()
  // Empties only the device's list. The server still has all 120, so a second scroll must not stop
  // early at what was read before.
  await clear()
  await readAll()
})

test('a conversation keeps its name if the application was killed before the server had it', async () => {
  const { backend, home, projects, create, list } = await openRecents()
  // Projects have this name when their sandbox was started while the user was still writing.
  const id = create('vedovud_agent')
  await home.addRecent(id, 'Lunch on Friday')
  // Makes the first attempt to send the name fail. A planned answer serves one request, so the
  // next attempt goes through.
  backend.faults.plan(UPDATE, { answer: json({}, 500) })
  // After the first sync the server still has the placeholder, and after the second the real name.
  // The device shows 'Lunch on Friday' both times.
  for (const known of ['vedovud_agent', 'Lunch on Friday']) {
    await home.syncRecentsHead()
    expect([projects.get(id)?.name, (await list())[0]?.name]).toEqual([known, 'Lunch on Friday'])
  }
})

test('the list contains no other projects and no runs of automations, and drops conversations deleted elsewhere', async () => {
  const { backend, home, projects, create, list, pushes } = await openRecents()
  // The empty name checks that a conversation without a title is listed as 'Untitled'.
  const [kept, deleted] = [create(''), create('Deleted')]
  create('A document', 'document')
  await home.syncRecentsHead()
  expect((await list()).map(({ name }) => name).toSorted()).toEqual(['Deleted', 'Untitled'])

  projects.delete(deleted)
  // The deleted conversation is no longer in the page, and its absence there is enough to remove
  // it from the device.
  expect(await home.syncRecentsHead()).toEqual({ serverHasMore: false, fetched: 1 })
  expect((await list()).map(({ id }) => id)).toEqual([kept])
  // One event for the first sync and one for the deletion.
  expect(pushes()).toBe(2)

  // The conversation that was listed now comes back marked as a scheduled run. It has to leave the
  // list, not merely stay out of new pages.
  const run = { id: kept, type: 'vedovud_agent', name: 'Run', origin: 'scheduled_run' }
  backend.faults.plan(LIST, { answer: ok({ projects: [run] }) })
  await home.syncRecentsHead()
  expect(await list()).toEqual([])
})

test('a rename is kept when an older page arrives after it', async () => {
  const { backend, home, create, list } = await openRecents()
  const id = create('Old')
  const held = Promise.withResolvers<void>()
  const answer = ok({ data: { projects: [{ id, type: 'vedovud_agent', name: 'Old' }] } })
  // Holds back a page that still has the old name, so the rename can be started while the page is
  // on its way.
  backend.faults.plan(LIST, { heldUntil: held.promise, answer })
  const syncing = home.syncRecentsHead()
  // The list request must have reached the server before the rename starts, or the order under
  // test would not be certain.
  await backend.requests.waitFor(LIST)
  const renaming = home.renameRecent(id, '  New ')
  // A rename that did not wait would be finished by then.
  for (let request = 0; request < 3; request++) await home.getProjectMessages(id)
  held.resolve()
  await Promise.all([syncing, renaming])
  expect(await list()).toMatchObject([{ id, name: 'New' }])
  // A blank name is ignored: the count below still shows only the request of the first rename.
  await home.renameRecent(id, '  ')
  expect(backend.requests.to(UPDATE)).toHaveLength(1)
})

test.each([
  [
    'a gateway’s page',
    { status: 200, headers: { 'content-type': 'text/html' }, body: '<html></html>' },
    /JSON/,
  ],
  ['a refusal', json({ status: -13, message: 'Not yours.' }), /Not yours|-13/],
  ['a failure', json({}, 500), /500/],
])('%s changes nothing in the list, and the caller gets the error', async (_, answer, reason) => {
  const { backend, home, create, list, pushes } = await openRecents()
  const id = create('Lunch')
  await home.syncRecentsHead()
  // Each endpoint fails once, so every call below meets its own failure and later calls work
  // again.
  for (const endpoint of [LIST, UPDATE, DELETE] as const) backend.faults.plan(endpoint, { answer })
  await expect(home.syncRecentsHead()).rejects.toThrow(reason)
  await expect(home.renameRecent(id, 'Dinner')).rejects.toThrow(reason)
  await expect(home.deleteRecent(id)).rejects.toThrow(reason)
  // The name is still 'Lunch', so neither the rename nor the deletion was applied to the device
  // before the server agreed.
  expect(await list()).toMatchObject([{ id, name: 'Lunch' }])
  // The only event is that of the first sync; failed calls announce nothing.
  expect(pushes()).toBe(1)

  // The failed deletion has left no trace, and trying again succeeds.
  await home.deleteRecent(id)
  expect(await list()).toEqual([])
})

test('a conversation is deleted even if the answer was lost and the request was sent again', async () => {
  const { backend, home, create, list } = await openRecents()
  const id = create('Lunch')
  await home.syncRecentsHead()
  // The server deletes the conversation, but the connection breaks before its answer arrives.
  backend.faults.plan(DELETE, { drop: 'after-effect' })
  await home.deleteRecent(id)
  // The second request finds nothing to delete. After a lost answer that counts as success,
  // because the first may have done the work.
  expect(backend.requests.to(DELETE)).toHaveLength(2)
  expect(await list()).toEqual([])
  // A new request no longer finds it.
  await expect(home.deleteRecent(id)).rejects.toThrow('no such conversation')
})

test("a page that was requested before the sign-out never reaches the next user's list", async () => {
  const { backend, home, signIn, create, list } = await openRecents()
  create('Secret')
  const held = Promise.withResolvers<void>()
  backend.faults.plan(LIST, { heldUntil: held.promise })
  // The expectation is attached at once, before the sign-out causes the rejection, so the
  // rejection never goes unhandled.
  const syncing = expect(home.syncRecentsHead()).rejects.toThrow('session_ended')
  await backend.requests.waitFor(LIST)
  // Signs out and signs in the next user while the page is still held. Only then is it released,
  // the moment at which it could land in the wrong list.
  home.stop()
  await signIn('grace')
  held.resolve()
  await syncing
  expect(await list()).toEqual([])
})

test('a conversation is listed when it begins, and unread from its end until the user opens it', async () => {
  const { home, list, pushes } = await openRecents()
  await home.addRecent('a', 'Lunch')
  expect(await list()).toMatchObject([{ id: 'a', name: 'Lunch', unread: false }])
  // The end is dated a millisecond back, so the view further down is later even if both calls fall
  // into the same millisecond.
  await home.markRecentEnded('a', Date.now() - 1)
  // The end of a conversation that is not on the list adds no entry and no unread mark: the total
  // stays 1.
  await home.markRecentEnded('elsewhere', Date.now())
  expect(await home.listCachedRecents(0, 10)).toMatchObject({ total: 1, unreadTotal: 1 })
  // Ids passed as the third argument are left out of the unread count, although the conversation
  // itself is still unread.
  expect((await home.listCachedRecents(0, 10, ['a'])).unreadTotal).toBe(0)
  await home.markRecentViewed('a')
  expect(await list()).toMatchObject([{ unread: false }])
  // Three events match the three changes: added, ended and viewed. The unknown conversation caused
  // none.
  expect(pushes()).toBe(3)
  home.stop()
  // Without a user the list is empty instead of failing, and nothing of the last user's shows.
  expect(await home.listCachedRecents(0, 10)).toEqual({ items: [], total: 0, unreadTotal: 0, hasMore: false })
})
