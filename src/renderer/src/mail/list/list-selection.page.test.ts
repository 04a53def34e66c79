/*
 * Drives the mounted message list with real clicks and with calls to its `api`, then reads back
 * which messages a bulk action would touch. A test hands an array of example messages to
 * `showList`, acts on lines named by keys such as `row:a` or `member:a2`, and compares a string of
 * ids. Messages placed behind 200 singles start outside the loaded rows, and promises set on
 * `server` hold back answers so that gestures can overlap. Selection changes that depend on
 * loading arrive later, so those expectations poll.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { useAppToast } from '#renderer/core/toasts.ts'
import { GROUP_FOLDER_PREFIX } from '#shared/mail/folder-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { exampleEmail, exampleThread } from '#tests/support/page/example-emails.ts'
import { frames, showExampleList } from '#tests/support/page/example-list.ts'
import { LINE_HEIGHT } from './list-layout.ts'

/**
 * Each message is one millisecond older than the one before, so `m0` is the newest and the numbers
 * rise down the list. Each has a thread id of its own and thus a row of its own. `fields`
 * overrides single messages by index.
 */
const singles = (count: number, fields: Record<number, Partial<EmailRow>> = {}) =>
  Array.from({ length: count }, (_, index) =>
    exampleEmail(`m${index}`, Date.UTC(2019, 0, 1) - index, { threadId: `m${index}`, ...fields[index] }),
  )
/**
 * Newest first: `conversation('a', 20)` gives `a3`, `a2`, `a1`, so the row is represented by `a3`.
 * The year 2020 puts conversations above the singles, and a higher day puts one above another.
 */
const conversation = (threadId: string, day: number) =>
  [3, 2, 1].map(hour => exampleEmail(`${threadId}${hour}`, Date.UTC(2020, 0, day, hour), { threadId }))

const showList = async (folder: EmailRow[]) => {
  const list = await showExampleList(folder)
  const checkbox = (key: string) => list.line(key).querySelector('input') as HTMLInputElement
  return {
    ...list,
    checkbox,
    click: (id: string, ...modifiers: ('Shift' | 'Control')[]) =>
      userEvent.click(list.line(`row:${id}`), { modifiers }),
    check: (key: string) => userEvent.click(checkbox(key)),
    /** The messages that an action would change. */
    selected(): string {
      // Empties the shared event log, so a test that also needs earlier events must read them
      // before it calls this. The ids come back in the order of their names, not of the list: `a1
      // a2`, although `a2` stands higher.
      list.events.length = 0
      list.api.bulkMarkRead(true)
      return list.events.pop()?.replace('bulk-mark-read ', '') ?? ''
    },
  }
}

test('Shift ranges pivot around one anchor and keep what lies outside them', async () => {
  const { click, selected, events } = await showList(singles(9))
  await click('m1')
  // The plain click on `m1` happened outside bulk mode and only opened it, so this toggle starts
  // from an empty set and leaves `m8` alone. `events.at(-1)` stands first in the array below
  // because `selected()` clears the log.
  await click('m8', 'Control')
  expect([events.at(-1), selected()]).toEqual(['select m8', 'm8'])
  await click('m3')
  await click('m6', 'Shift')
  expect(selected()).toBe('m3 m4 m5 m6 m8')
  // The previous range, `m3` to `m6`, is taken out before the new one goes in: what remains is
  // `m8`, and `m3 m4` joins it. The anchor stays at `m3`, so the next range can turn upwards to
  // `m1`.
  await click('m4', 'Shift')
  expect(selected()).toBe('m3 m4 m8')
  await click('m1', 'Shift')
  expect(selected()).toBe('m1 m2 m3 m8')
})

test('a range starts at the open message, and takes a closed conversation whole but an open one line by line', async () => {
  const [a, b] = [conversation('a', 20), conversation('b', 10)]
  const { api, store, line, click, selected } = await showList([...a, ...b, ...singles(2)])
  store.threadMessagesCache = new Map(Object.entries({ a, b }))
  api.openThread('a')
  await click('m1')
  api.clearSelection()
  // Opens `m0` without a click. Clearing has dropped the clicked anchor, so the range has to start
  // at the open message. From there up to `a2` it meets the closed `b`, taken whole, and the
  // separate lines of `a1` and `a2`.
  store.markSelectedById('m0', 'm0')
  await frames()
  await userEvent.click(line('member:a2'), { modifiers: ['Shift'] })
  expect(selected()).toBe('a1 a2 b1 b2 b3 m0')

  api.clearSelection()
  await click('a', 'Control')
  api.clearSelection()
  // A plain click makes the member's own line the anchor. The open row of `a` then contributes
  // just its own message, `a3`, and `a1` below the anchor stays out.
  await userEvent.click(line('member:a2'))
  await click('a', 'Shift')
  expect(selected()).toBe('a2 a3')
})

test('a range also takes conversations whole that were never opened', async () => {
  const { store, click, selected, checkbox, api } = await showList([...conversation('a', 20), ...singles(2)])
  await click('m0')
  await click('a', 'Shift')
  // All three messages are among the loaded rows, so the range can resolve them without reading
  // the thread into the cache, which stays empty.
  expect([selected(), store.threadMessagesCache.size]).toEqual(['a1 a2 a3 m0', 0])

  api.clearSelection()
  // Toggling by id takes exactly one message, unlike a range, so one of three is selected and the
  // checkbox of the row shows the partial state.
  api.toggleBulkSelectById('a3')
  await frames()
  expect([selected(), checkbox('row:a').indeterminate]).toEqual(['a3', true])
})

test('a range also takes the messages of a closed conversation that lie below the loaded rows', async () => {
  const [newest, , oldest] = conversation('a', 20)
  if (!newest || !oldest) throw new Error('The conversation has no messages')
  const sent = { ...oldest, folderId: 'SENT', folders: ['SENT'] }
  const { api, store, events, click, selected, summary } = await showList([newest, ...singles(200), sent])
  // Tells the list that the conversation has two messages while one is loaded. That difference
  // makes the range fetch the rest; the middle message of the helper is left out so that the count
  // fits.
  store.threadsMetadata = new Map(store.threadsMetadata).set('a', exampleThread('a', 2))
  await frames()
  await click('m0')
  await click('a', 'Shift')
  // The range is applied twice: at once with `a3 m0`, then again when `a1` has been read. The
  // second pass is dropped if another gesture has happened in between.
  await expect.poll(selected).toBe('a1 a3 m0')
  // All three messages are selected, but `a1` lies in Sent, so a removal would change two.
  expect(summary.value).toMatchObject({ count: 3, removableCount: 2 })
  // The user's own reply stays read.
  api.bulkMarkRead(false)
  expect(events.at(-1)).toBe('bulk-mark-read a3 m0')
})

test('a range by key also takes what lies below the loaded rows', async () => {
  const [newest, , oldest] = conversation('a', 20)
  if (!newest || !oldest) throw new Error('The conversation has no messages')
  const { api, store, selected } = await showList([newest, ...singles(200), oldest])
  store.threadsMetadata = new Map(store.threadsMetadata).set('a', exampleThread('a', 2))
  await frames()
  // No range exists yet, so the fallback `m0` becomes both its anchor and its moving end. One step
  // up reaches the row of `a`, and the same range is selected again once `a1` is read.
  api.extendBulkSelection(-1, 'm0')
  await expect.poll(selected).toBe('a1 a3 m0')
})

test('clicks with Control also take what lies below the loaded rows, however fast they follow each other', async () => {
  const [a, b] = [conversation('a', 20), conversation('b', 10)]
  // Splits off the first message of each conversation: `a3 b3` go to the top, `a2 a1 b2 b1` behind
  // the singles.
  const [newest, older] = [[a, b].flatMap(([first]) => first ?? []), [a, b].flatMap(([, ...rest]) => rest)]
  const { store, server, click, selected } = await showList([...newest, ...singles(200), ...older])
  store.threadsMetadata = new Map(['a', 'b'].map(id => [id, exampleThread(id, 3)]))
  await frames()
  const members = Promise.withResolvers<void>()
  // Holds back the reading of members, so that the click on `b` comes while `a` is still waiting.
  // Each click later adds its own messages to whatever is selected by then, so neither cancels the
  // other.
  server.threadsReady = members.promise
  await click('m0')
  await click('a', 'Control')
  await click('b', 'Control')
  members.resolve()
  await expect.poll(selected).toBe('a1 a2 a3 b1 b2 b3')
  await click('a', 'Control')
  expect(selected()).toBe('b1 b2 b3')
})

test('without a network the checkbox of a conversation also takes what lies below the loaded rows', async () => {
  const [newest, , oldest] = conversation('a', 20)
  if (!newest || !oldest) throw new Error('The conversation has no messages')
  const { store, server, check, selected } = await showList([newest, ...singles(200), oldest])
  store.threadsMetadata = new Map(store.threadsMetadata).set('a', exampleThread('a', 2))
  await frames()
  // The request to the server fails, and that failure is swallowed. `a1` still arrives because the
  // members are read from the local cache first.
  server.isDown = true
  await check('row:a')
  await expect.poll(selected).toBe('a1 a3')
})

test('a conversation is checked before its server has answered, which can only add to it', async () => {
  const [newest, older, oldest] = conversation('a', 20)
  if (!newest || !older || !oldest) throw new Error('The conversation has no messages')
  const folder = [newest, older, ...singles(3)]
  const { server, click, check, selected } = await showList(folder)
  const answer = Promise.withResolvers<void>()
  server.threadsAnswered = answer.promise
  await click('m0')
  await check('row:a')
  // Checked at once, as an action would otherwise change the open message.
  await expect.poll(selected).toBe('a2 a3')
  // The list helper works on this same array, so the push makes `a1` known to the server after the
  // check was made. The answer is merged by union and cannot deselect `a2` or `a3`.
  folder.push(oldest)
  answer.resolve()
  await expect.poll(selected).toBe('a1 a2 a3')
})

test('checking a conversation of which only one message is loaded does not mark that as read', async () => {
  const [newest, , oldest] = conversation('a', 20)
  if (!newest || !oldest) throw new Error('The conversation has no messages')
  const folder = [newest, ...singles(3)]
  const { store, server, events, check, api } = await showList(folder)
  store.threadsMetadata = new Map(store.threadsMetadata).set('a', exampleThread('a', 2))
  await frames()
  const answer = Promise.withResolvers<void>()
  server.threadsAnswered = answer.promise
  await check('row:a')
  // Checking the first message also opens it, and `unread` records that the list asked to keep it
  // unread. The log is polled directly, since `selected()` would empty it.
  await expect.poll(() => events).toEqual(['select a3 unread'])
  folder.push(oldest)
  answer.resolve()
  await expect.poll(api.selectionCount).toBe(2)
})

test('the last message of a selection opens as read when such a conversation is taken out', async () => {
  const [newest] = conversation('a', 20)
  if (!newest) throw new Error('The conversation has no messages')
  const { store, server, events, check, api } = await showList([newest, ...singles(3)])
  store.threadsMetadata = new Map(store.threadsMetadata).set('a', exampleThread('a', 2))
  await frames()
  server.isDown = true
  await check('row:a')
  await expect.poll(api.selectionCount).toBe(1)
  await check('row:m0')
  await expect.poll(api.selectionCount).toBe(2)
  // The row counts as checked with its one loaded message, so this click deselects it. `m0` is
  // left alone and opens; the request to keep a message unread goes with checking a conversation,
  // not with taking one out.
  await check('row:a')
  await expect.poll(() => events.at(-1)).toBe('select m0')
})

test('a range over sixty conversations takes each of them whole, and its delete says how many messages go', async () => {
  // The third message of each conversation lies in Sent. Sixty times three gives the 180 selected
  // messages, and without the 60 sent ones the question names 120.
  const sent = { folderId: 'SENT', folders: ['SENT'] }
  const threads = Array.from({ length: 60 }, (_, index) =>
    conversation(`t${index}-`, 20).map((email, place) => (place === 2 ? { ...email, ...sent } : email)),
  )
  const [newest, older] = [threads.flatMap(([first]) => first ?? []), threads.flatMap(([, ...rest]) => rest)]
  const { api, store, click, line, scrollTo, summary } = await showList([
    ...newest,
    ...singles(200),
    ...older,
  ])
  store.threadsMetadata = new Map(threads.map((_, index) => [`t${index}-`, exampleThread(`t${index}-`, 3)]))
  await frames()
  await click('t0-')
  // Brings the end of the sixty rows into view, so that `t59-` has a line to click. The height is
  // measured on the first row before it scrolls away.
  await scrollTo(60 * line('row:t0-').getBoundingClientRect().height - 300)
  await click('t59-', 'Shift')
  await expect.poll(() => summary.value?.count).toBe(180)
  api.bulkDelete()
  await expect.element(page.getByRole('alertdialog', { name: 'Delete 120 messages?' })).toBeVisible()
})

test('all lines count that are checked while the members of the first conversation load slowly', async () => {
  const folder = [...conversation('a', 20), ...conversation('b', 10), ...singles(3)]
  const { server, check, checkbox, click, selected } = await showList(folder)
  const members = Promise.withResolvers<void>()
  server.threadsReady = members.promise
  // `row:a` is checked twice while its members load. The later check replaces the earlier one, so
  // the conversation is toggled once; applying both would select it and deselect it again. `m1`
  // has nothing to load and is selected at once.
  for (const key of ['row:a', 'row:b', 'row:a', 'row:m1']) await check(key)
  // A click with Control leaves the waiting checks alive, whereas most other gestures would end
  // them.
  await click('m0', 'Control')
  expect([selected(), checkbox('row:b').checked]).toEqual(['m0 m1', false])
  members.resolve()
  await expect.poll(selected).toBe('a1 a2 a3 b1 b2 b3 m0 m1')
  // The range starts at `m0`, the line used last, although the conversations finished loading
  // after it. What was selected outside the range stays.
  await click('m2', 'Shift')
  expect(selected()).toBe('a1 a2 a3 b1 b2 b3 m0 m1 m2')

  // Checking `b` also opened it, which gives `b2` a line of its own. Without `b2` the row is
  // partial, and checking a partial row completes it instead of clearing it.
  await check('member:b2')
  expect([selected(), checkbox('row:b').indeterminate]).toEqual(['a1 a2 a3 b1 b3 m0 m1 m2', true])
  await check('row:b')
  expect(selected()).toBe('a1 a2 a3 b1 b2 b3 m0 m1 m2')
})

test('the keyboard toggles the open message and grows and shrinks a range', async () => {
  const { api, click, selected } = await showList(singles(4))
  await click('m3')
  api.toggleBulkSelectById('m3')
  expect(selected()).toBe('m3')
  // `m3` is the last line, so the first step down changes nothing but keeps the anchor. Two steps
  // up reach `m1`, and one step down gives `m1` back.
  const steps = ([1, -1, -1, 1] as const).map(direction => {
    api.extendBulkSelection(direction, 'm3')
    return selected()
  })
  expect(steps).toEqual(['m3', 'm2 m3', 'm1 m2 m3', 'm2 m3'])
})

test('the keyboard extends a range by the lines on screen, not by hidden messages of a conversation', async () => {
  const inYear = (id: string, year: number) =>
    exampleEmail(id, Date.UTC(year, 0, 1), { threadId: id.charAt(0) })
  // The first letter is the thread id, so `a3` and `a1` share one row at the top, although `a1` is
  // older than `m0`. The lines are `a`, `m0`, `z`, and one step down from `m0` reaches `z`.
  const [newer, older, last] = [inYear('a3', 2020), inYear('a1', 2018), inYear('z', 2017)]
  const { api, store, selected } = await showList([newer, ...singles(1), older, last])
  api.extendBulkSelection(1, 'm0')
  expect(selected()).toBe('m0 z')

  api.clearSelection()
  // `a1` has no line while its conversation is closed, so its row stands in for it. The range then
  // runs from that row, taken whole, to `m0`.
  api.extendBulkSelection(1, 'a1')
  expect(selected()).toBe('a1 a3 m0')

  api.clearSelection()
  store.threadMessagesCache = new Map([['a', [newer, older]]])
  api.openThread('a')
  await frames()
  // Once open, the row itself is skipped and its members are stepped through: `a1`, then `a3`. The
  // third step finds no line above and leaves the range as it is.
  const steps = Array.from({ length: 3 }, () => {
    api.extendBulkSelection(-1, 'm0')
    return selected()
  })
  expect(steps).toEqual(['a1 m0', 'a1 a3 m0', 'a1 a3 m0'])
})

test('while several messages are selected the focus still shows which one a key has opened', async () => {
  const { api, store, click, line } = await showList(singles(4))
  await click('m0')
  api.extendBulkSelection(1, 'm0')
  const [, , third] = store.emails
  if (third) store.markSelected(third)
  await expect.poll(() => document.activeElement).toBe(line('row:m2'))
})

test('the list follows the end of a range that the keyboard extends', async () => {
  const { api, region, line } = await showList(singles(60))
  for (let step = 0; step < 20; step++) api.extendBulkSelection(1, 'm0')
  // A line that is not rendered counts as infinitely low, so the poll goes on until `m20` exists
  // and its lower edge is inside the list.
  const bottomOf = (element: HTMLElement | null) => element?.getBoundingClientRect().bottom ?? Infinity
  await expect.poll(() => bottomOf(line('row:m20'))).toBeLessThanOrEqual(bottomOf(region))
})

test('after select-all the list says that older mail is not selected, and a delete asks first and deletes exactly that selection', async () => {
  const { api, store, events, summary } = await showList(singles(150, { 7: { unread: true } }))
  api.selectAllLoaded()
  await frames()
  expect(summary.value).toMatchObject({ count: 100, anyUnread: true, allLoadedSelected: true })
  // The two answers part here: the summary needs mail beyond the selection, while the method of
  // the `api` only asks whether the loaded messages are all selected.
  store.listHasMore = false
  await frames()
  expect([summary.value?.allLoadedSelected, api.allLoadedSelected()]).toEqual([false, true])

  api.bulkDelete()
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect([events, api.selectionCount()]).toEqual([[], 100])
  api.bulkDelete()
  // Changes the selection while the question is open. The delete still covers the 100 messages
  // that the question named: the event has 101 words, its name and 100 ids.
  api.toggleBulkSelectById('m0')
  await page
    .getByRole('alertdialog', { name: 'Delete 100 messages?' })
    .getByText('Delete', { exact: true })
    .click()
  expect([events[0]?.split(' ').length, api.hasSelection()]).toEqual([101, false])
})

test('one click deselects a conversation that was never opened after all were selected', async () => {
  const [newest, , oldest] = conversation('a', 20)
  if (!newest || !oldest) throw new Error('The conversation has no messages')
  const { api, store, check, checkbox, selected } = await showList([newest, ...singles(200), oldest])
  store.threadsMetadata = new Map(store.threadsMetadata).set('a', exampleThread('a', 2))
  api.selectAllLoaded()
  await expect.poll(() => checkbox('row:a').checked).toBe(true)
  // The row counts as checked although `a1` is neither loaded nor selected. Loading `a1` first
  // would make the row partial, and the click would then select it instead.
  await check('row:a')
  await expect.poll(selected).toMatch(/^m0 /)
})

test('at the end of a folder the list says after select-all that the mail above the loaded rows is not selected', async () => {
  const { api, store, region, scrollTo, summary } = await showList(singles(900))
  // At the bottom nothing older is left, but the loaded rows no longer reach the top. The summary
  // must still report mail outside the selection, this time newer mail.
  await scrollTo(region.scrollHeight)
  await expect.poll(() => store.listHasMore).toBe(false)
  api.selectAllLoaded()
  await expect.poll(() => summary.value?.allLoadedSelected).toBe(true)
})

test.for([
  { folderKey: 'inbox', count: 49, asks: false },
  { folderKey: 'inbox', count: 50, asks: true },
  { folderKey: 'trash', count: 50, asks: false },
] as const)('deleting $count messages in $folderKey asks: $asks', async ({ folderKey, count, asks }) => {
  const { api, store, events } = await showList(singles(60))
  store.activeFolderKey = folderKey
  await frames()
  // `m0` is the first message and each step adds one, so 49 steps select 50. A question holds the
  // event back, hence the count of 0 or 1 below.
  for (let step = 1; step < count; step++) api.extendBulkSelection(1, 'm0')
  api.bulkDelete()
  expect(events.length).toBe(asks ? 0 : 1)
})

test.for([
  { activeAccountId: null },
  { activeFolderId: 'Receipts' },
  { activeFilter: 'unread' },
  { filterFlagged: true },
] as const)('%o ends the selection, its question and a check that still waits', async change => {
  const { api, store, server, settle, check } = await showList([...conversation('a', 20), ...singles(3)])
  const members = Promise.withResolvers<void>()
  server.threadsReady = members.promise
  // A selection that began with select-all makes the delete ask even for these few messages.
  api.selectAllLoaded()
  await check('row:a')
  api.bulkDelete()
  await expect.element(page.getByRole('alertdialog')).toBeVisible()
  store.$patch(change)
  members.resolve()
  // Waits until loading has ended and the page has settled, so that a late check would have had
  // time to bring the selection back.
  await expect.poll(() => store.threadLoadingIds.size).toBe(0)
  await settle()
  expect([api.hasSelection(), document.querySelector('[role="alertdialog"]')]).toEqual([false, null])
})

test('the selection stays while the user scrolls far away, and loses only messages that have left the folder', async () => {
  const folder = singles(2000)
  const { api, store, check, click, selected, scrollTo, settle } = await showList(folder)
  const listsFirst = () => store.emails.some(({ id }) => id === 'm0')
  await check('row:m0')
  await check('row:m1')
  await scrollTo(1500 * LINE_HEIGHT)
  await expect.poll(listsFirst).toBe(false)
  await settle()
  // In bulk mode a plain click adds a line, so `m0` and `m1` must survive although their rows have
  // left the loaded window.
  await click('m1501')
  expect(selected()).toBe('m0 m1 m1501')

  // Removes `m1` from the folder itself. After the reload the selection can tell it from `m0`,
  // which is merely out of the window.
  folder.splice(1, 1)
  await store.reloadListFromCache()
  await settle()
  expect(selected()).toBe('m0 m1501')
  api.bulkArchive()
  await settle()
  expect([api.hasSelection(), store.selectedRowsOutside]).toEqual([false, []])

  await scrollTo(0)
  await expect.poll(listsFirst).toBe(true)
  await settle()
  // A plain click only opens a message.
  await click('m2')
  await scrollTo(1500 * LINE_HEIGHT)
  await expect.poll(api.hasSelection).toBe(false)
})

test('messages that leave the list leave the selection, and group posts stay out of an action', async () => {
  const post = { folderId: `${GROUP_FOLDER_PREFIX}team` }
  const { api, store, events, summary } = await showList(singles(4, { 1: post, 2: post }))
  api.selectAllLoaded()
  // Drops `m3` from the list, and the selection follows. Of the three that remain, `m1` and `m2`
  // are group posts, so the archive names `m0` alone.
  store.emails = store.emails.slice(0, 3)
  await frames()
  expect(summary.value?.count).toBe(3)
  api.bulkArchive()
  expect([events, api.hasSelection()]).toEqual([['bulk-archive m0'], false])
  expect(useAppToast().toasts.value).toMatchObject([{ text: '2 messages of a group mailbox were left out.' }])

  api.extendBulkSelection(1, 'm1')
  api.bulkDelete()
  // With nothing but group posts selected, the delete sends no event, so the log keeps its one
  // entry and both posts stay selected.
  expect([events.length, api.selectionCount()]).toEqual([1, 2])
})
