/*
 * Checks in a real browser that the list loads the right messages and that scrolling, jumps,
 * arriving mail and removals leave the lines in view at the same pixel. A test hands a folder
 * array, newest message first, to `showExampleList` and then scrolls, acts through `store` or
 * `api`, or changes that same array and calls `store.reloadListFromCache()`. `places()` tells
 * which lines are in view and how far below the top of the region, and `events` records what the
 * list has requested, in order. Because drawing and loading are asynchronous, a result is read
 * after `settle()` or `frames()`, or polled.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { frames, showExampleList } from '#tests/support/page/example-list.ts'

const NEWEST_MS = Date.UTC(2020, 0, 1)
/**
 * Message 0 is the newest and each next one is a minute older. A negative index gives a later
 * date: `dateOf(-700)` is 700 minutes after `NEWEST_MS`.
 */
const dateOf = (index: number) => NEWEST_MS - index * 60_000

/**
 * Of every five messages the first two are one conversation, so that the number of lines differs from that of
 * messages.
 */
const createFolder = (count: number) =>
  Array.from({ length: count }, (_, index) =>
    exampleEmail(`m${index}`, dateOf(index), { threadId: `t${index % 5 === 1 ? index - 1 : index}` }),
  )

test('the messages on screen are compared with the server again once the servers answer', async () => {
  const { reconciles, push } = await showExampleList(createFolder(20))
  await expect.poll(() => reconciles).toHaveLength(1)
  // A frame passes after each state, so that the page can react to "offline" before "online"
  // follows.
  for (const state of ['offline', 'online'] as const) {
    push('mail', 'onOpsNetworkStateChanged', { state })
    await frames()
  }
  await expect.poll(() => reconciles).toHaveLength(2)
  // The view has not moved in between, so the second comparison must cover exactly the same range
  // as the first.
  expect(reconciles[1]).toEqual(reconciles[0])
})

test.each([100_000, 800_000])('the end of a folder of %i messages is one drag away', async count => {
  const { region, events, lines, places, scrollTo } = await showExampleList(createFolder(count))
  // At 48 pixels a row, 800,000 messages would take 38.4 million pixels, so the layout has to stay
  // under this limit in another way. 100,000 messages take at most 4.8 million and fit.
  expect(region.scrollHeight).toBeLessThan(8_100_000)
  await scrollTo(region.scrollHeight)
  // Right after the drag the rows are placeholders. Only those around the view may be drawn,
  // however large the folder is.
  expect(region.querySelectorAll('.line-skeleton').length).toBeLessThan(40)

  await expect
    .poll(() => places().at(-1))
    .toEqual({ key: `row:t${count - 1}`, top: region.clientHeight - 48 })
  await expect.poll(() => places().length).toBe(13)
  expect(lines().length).toBeLessThan(40)
  // Loading newer mail above the new place is allowed, but a single jump must have led there,
  // without paging through the folder.
  expect(events.filter(event => !event.startsWith('load-up'))).toEqual([
    expect.stringMatching(/^jump-to \d+$/),
  ])
})

test('pages come one at a time, from seven rows before the end, and no page moves a line', async () => {
  const { region, events, places, scrollTo, store } = await showExampleList(createFolder(5000))
  // A heading and 80 lines; eight rows are drawn below the view.
  const topForLastIndex = (index: number) => 28 + (index - 8) * 48 - region.clientHeight - 1
  // The index counts rows, with the heading as row 0. For 74 the view ends at 28 + 66 * 48 - 1 =
  // 3195, inside row 66, and the eight rows drawn beyond it reach row 74. Rows 74 to 80 are the
  // last seven, so 74 requests a page and 73 does not.
  await scrollTo(topForLastIndex(73))
  expect(events).toEqual([])
  await scrollTo(topForLastIndex(74))
  expect(events).toEqual(['load-more scroll'])

  // Follows the line at the edge towards which the view moves, because that one is still in view
  // after the step. It must have moved by exactly the scrolled distance, whatever was loaded or
  // dropped meanwhile.
  const step = async (pixels: number) => {
    const { key, top } = places().at(pixels > 0 ? -1 : 0) ?? { top: 0 }
    await scrollTo(region.scrollTop + pixels)
    expect(places()).toContainEqual({ key, top: top - pixels })
  }
  // `windowHeadGap` counts the newer messages above the loaded ones. Going down until it reaches
  // 150 makes the window drop messages at its head, and going up until it is 0 loads them again,
  // so both directions are covered.
  while (store.windowHeadGap < 150) await step(500)
  while (store.windowHeadGap > 0) await step(-500)
  expect(new Set(events)).toEqual(new Set(['load-more scroll', 'load-up']))
})

test('a jump fills the place under the scrollbar, and a window that another has moved is followed', async () => {
  const { region, events, places, scrollTo, settle, store } = await showExampleList(createFolder(100_000))
  await scrollTo(region.scrollHeight / 4)
  await scrollTo(region.scrollHeight / 2)
  // Reads the position from the key of the first line in view: `row:t50000` gives 0.5. With three
  // digits the result may be off by less than 0.0005, which is 50 messages here.
  const shareAbove = () => Number(places()[0]?.key?.slice('row:t'.length)) / 100_000
  await expect.poll(shareAbove).toBeCloseTo(0.5, 3)
  // After the jump the list also loads the page above the view. The rows added there must not move
  // the place that was reached.
  await expect.poll(() => events.at(-1)).toBe('load-up')
  await settle()
  expect(shareAbove()).toBeCloseTo(0.5, 3)
  expect(region.scrollTop / region.scrollHeight).toBeCloseTo(0.5, 3)

  // This jump does not come from the list, so `expectJump` has not been called. Since the new
  // window shares no line with the old one, the view must go to the start of the new window
  // instead of keeping its offset.
  await store.jumpToWindowCursor({ id: 'm90000', ts: dateOf(90_000) })
  await settle()
  expect(places()[0]?.key).toBe('row:t90000')
})

test('cached mail shows under the scrollbar while a server is slow with its older page', async () => {
  const { region, places, store } = await showExampleList(createFolder(5000))
  // Stands for a request for older mail that has not been answered. The jumps must not wait for
  // it, and the first must not hold up the second.
  store.listLoadingMore = true
  for (const share of [0.8, 0.4]) {
    region.scrollTop = region.scrollHeight * share
    await expect.poll(() => places().length).toBeGreaterThan(10)
  }
})

test('new mail moves no line in view, also while the list is hidden, and appears when the user is at the top', async () => {
  const folder = createFolder(300)
  const { region, store, isHidden, places, scrollTo, settle } = await showExampleList(folder)
  const arrive = async (id: string, threadId: string) => {
    // The example list reads from this same array, so it has to be changed in place before the
    // reload.
    folder.unshift(exampleEmail(id, Date.now(), { threadId }))
    await store.reloadListFromCache()
    await settle()
  }
  await arrive('first', 'first')
  // At offset 0 the view stays at the top, so the new line appears directly below the heading,
  // which is 28 pixels high.
  expect(places()[0]).toEqual({ key: 'row:first', top: 28 })

  await scrollTo(1000)
  const before = places()
  await arrive('second', 'second')
  expect(places()).toEqual(before)

  isHidden.value = true
  await arrive('third', 'third')
  // A hidden region reports a scroll offset of 0. This event makes the list read its offset just
  // then, and the one it has stored must survive.
  region.dispatchEvent(new Event('scroll'))
  isHidden.value = false
  await settle()
  expect(places()).toEqual(before)

  // The reply takes the first line in view to the top of the folder. Another line fills its place,
  // so only the lines from the second on can be compared.
  await arrive('reply', before[0]?.key?.slice('row:'.length) ?? '')
  expect(places().slice(1)).toEqual(before.slice(1))
})

test('a thousand new messages at once push out neither the lines in view nor the selected ones', async () => {
  const folder = createFolder(600)
  const { api, store, summary, places, scrollTo, settle } = await showExampleList(folder)
  const arrive = async (count: number) => {
    // Numbers the new messages on from the length of the folder, so that ids stay unique and dates
    // newer than before: with 600 messages, `arrive(100)` adds `new700` down to `new601`, and
    // `arrive(1000)` then adds `new1700` down to `new701`.
    const newest = folder.length + count
    const fresh = Array.from({ length: count }, (_, n) =>
      exampleEmail(`new${newest - n}`, dateOf(n - newest)),
    )
    folder.unshift(...fresh)
    await store.reloadListFromCache()
    await settle()
  }
  while (store.emails.length < 500) await store.loadMoreEmails('scroll')
  await scrollTo(10_000)
  const before = places()
  api.selectAllLoaded()
  await arrive(100)
  await arrive(1000)
  expect(places()).toEqual(before)
  // The 500 messages selected earlier still count although 1100 newer ones have arrived, and none
  // of the new ones has joined them.
  expect(summary.value?.count).toBe(500)
})

test('a failed page is not requested over and over: a button takes its place', async () => {
  const { events, server, places, scrollTo, store } = await showExampleList(createFolder(300))
  server.isDown = true
  await scrollTo(3500)
  // The second scroll is still near the end of the loaded mail, where a page would normally be
  // requested. After the failure it must request nothing.
  await scrollTo(3550)
  expect([store.loadMoreFailed, events]).toEqual([true, ['load-more scroll']])

  server.isDown = false
  document.querySelector<HTMLElement>('.mail-pager button')?.click()
  // The first page ends with message 99, so this line can only come from the page that the button
  // has loaded.
  await expect.poll(() => places().at(-1)?.key).toBe('row:t107')
  expect(events).toEqual(['load-more scroll', 'load-more explicit_pager'])
})

test('a user at the end of the list sees older mail once a failed load has brought what was missing above', async () => {
  const { events, server, scrollTo, store } = await showExampleList(createFolder(300))
  server.isDown = true
  await scrollTo(3500)
  await expect.poll(() => store.loadMoreFailed).toBe(true)
  server.isDown = false
  // Does what a successful load elsewhere would do to the flag. Nothing scrolls after this, so the
  // second request has to follow from the change of state alone.
  store.loadMoreFailed = false
  await expect.poll(() => events).toEqual(['load-more scroll', 'load-more scroll'])
})

test('a short list asks again for older mail when some has come to its folder after an empty answer', async () => {
  const folder = createFolder(5)
  const { events, lines, settle, store } = await showExampleList(folder)
  store.listHasMore = true
  // The list is too short to scroll, so it must ask by itself as soon as there may be more. The
  // empty answer then sets the flag back to false.
  await expect.poll(() => store.listHasMore).toBe(false)
  await settle()
  // Adds `m5` to `m11`. The 12 messages make 9 lines, since `m1`, `m6` and `m11` share the lines
  // of the messages before them.
  folder.push(...createFolder(12).slice(5))
  store.listHasMore = true
  await expect.poll(() => lines().length).toBe(9)
  expect(events).toEqual(['load-more scroll', 'load-more scroll'])
})

test('older mail that is due once the servers answer pushes no line out of view', async () => {
  const { places, scrollTo, settle, store, server } = await showExampleList(createFolder(900))
  // Fills the window until it drops its newest messages, then loads those again. Now the window
  // starts at the top of the folder, and it is large enough that loading older mail could push out
  // lines at its head.
  while (store.windowHeadGap === 0) await store.loadMoreEmails('scroll')
  while (store.windowHeadGap > 0) await store.loadWindowUp()
  // Away from offset 0 the list writes the id of the first drawn message to `store.windowPlaceId`.
  // At the top it writes null instead.
  await scrollTo(200)
  const before = places()
  server.isDown = true
  await store.loadMoreEmails('scroll')
  expect(store.loadMoreFailed).toBe(true)
  server.isDown = false
  await store.loadMoreEmails('gap')
  await settle()
  expect([places(), store.loadMoreFailed]).toEqual([before, false])
})

test('removing the last loaded message moves no line in view', async () => {
  const folder = createFolder(1000)
  const { region, events, store, places, scrollTo, settle } = await showExampleList(folder)
  await scrollTo(region.scrollHeight / 2)
  await expect.poll(() => events.at(-1)).toBe('load-up')
  await settle()
  const before = places()
  // The message at the lower edge of the window borders on older mail that is not loaded. Its
  // removal changes where the window ends, far from the lines in view.
  const last = folder.findIndex(({ id }) => id === store.emails.at(-1)?.id)
  folder.splice(last, 1)
  await store.reloadListFromCache()
  await settle()
  expect(places()).toEqual(before)
})

test('the oldest message shows again each time its removal is undone', async () => {
  const folder = createFolder(3)
  const { store, places, settle } = await showExampleList(folder)
  const shown = places()
  // The second round starts from the state that the first undo has left behind, which the first
  // round alone would not test.
  for (let undos = 0; undos < 2; undos++) {
    const removed = folder.splice(-1)
    await store.reloadListFromCache()
    await settle()
    folder.push(...removed)
    await store.reloadListFromCache()
    await expect.poll(places).toEqual(shown)
  }
})

test('a reveal waits for its line and ends with it clear of the heading; a wheel turn stops it', async () => {
  const { api, region, places, store } = await showExampleList(createFolder(1000))
  // `m111` is not loaded yet, and its conversation is closed, so the reveal has to wait for the
  // row `t110`. The view then moves as little as possible, which leaves that row at the lower
  // edge.
  api.scrollEmailIntoView('m111', 't110')
  await store.loadMoreEmails('scroll')
  await expect.poll(() => places().at(-1)).toEqual({ key: 'row:t110', top: region.clientHeight - 48 })
  // This line lies above the view. The smallest scroll that shows it must still subtract the
  // heading, which covers the top 28 pixels.
  api.scrollEmailIntoView('m52', 't52')
  await expect.poll(places).toContainEqual({ key: 'row:t52', top: 28 })

  api.scrollEmailIntoView('m160', 't160')
  // The user takes over, so the waiting reveal is dropped. The page that arrives next must leave
  // `t52` where it is, and five frames give a late scroll time to show.
  region.dispatchEvent(new WheelEvent('wheel'))
  await store.loadMoreEmails('scroll')
  await frames(5)
  expect(places()).toContainEqual({ key: 'row:t52', top: 28 })
})

test('a message that opens inside its conversation is in view, and the arrow keys continue from it', async () => {
  // Without real time the list does not give up, however slow the frames are.
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const folder = createFolder(300)
  const { api, places, server, store } = await showExampleList(folder)
  const members = Promise.withResolvers<void>()
  // Holds back the messages of the conversation until `members.resolve()`, so that the reveal is
  // requested while the line of `m51` does not exist.
  server.threadsReady = members.promise
  await userEvent.tab()
  const email = folder[51]
  if (!email) throw new Error('The folder is too small.')
  store.markSelected(email)
  api.openThread('t50')
  api.scrollEmailIntoView(email.id, 't50')
  await frames(10)
  members.resolve()
  await expect.poll(() => places().at(-1)?.key).toBe('member:m51')
  // The focus was in the list before the message opened, so it moves on to the line of that
  // message.
  await expect.poll(() => document.activeElement?.getAttribute('data-line-key')).toBe('member:m51')
})

test('the first message of a conversation comes into view together with the row of that conversation', async () => {
  const { api, places, scrollTo } = await showExampleList(createFolder(300))
  api.openThread('t0')
  await expect.poll(() => places()[1]?.key).toBe('member:m0')
  // Takes the conversation out of view. Scrolling just far enough for `m0` would leave the row
  // `t0` behind the heading, so the reveal must go one row further.
  await scrollTo(1000)
  api.scrollEmailIntoView('m0', 't0')
  await expect.poll(() => places()[0]).toEqual({ key: 'row:t0', top: 28 })
})

test('the keyboard keeps its place in the list through scrolling, a jump and the loss of its line', async () => {
  const { region, places, scrollTo, settle, store } = await showExampleList(createFolder(10_000))
  const focusedKey = () => document.activeElement?.getAttribute('data-line-key')
  await userEvent.tab()
  // Holds the key for 20 repeats. Four lines stand for five messages, so 20 lines below `t0` is
  // `t25`, which scrolling has brought to the lower edge.
  await userEvent.keyboard('{ArrowDown>20/}')
  await expect.poll(() => [focusedKey(), places().at(-1)?.key]).toEqual(['row:t25', 'row:t25'])

  // 2500 lies within the first page, whose 80 lines end at 28 + 80 * 48 = 3868. 200,000 lies far
  // beyond it, so the window there shares no line with the first.
  for (const top of [2500, 200_000]) {
    await scrollTo(top)
    await expect.poll(() => places().some(({ key }) => key === focusedKey())).toBe(true)
  }
  await settle()
  store.emails = store.emails.filter(({ threadId }) => `row:${threadId}` !== focusedKey())
  await settle()
  // Exactly one element may be reachable with Tab, and it must be the one that has the focus.
  // Otherwise Tab could lead to a second place in the list, or to none.
  expect([...region.querySelectorAll('[tabindex="0"]')]).toEqual([document.activeElement])
})

test('the keyboard keeps its place when the lines are redrawn before the list has handled the scrolling', async () => {
  const { region, places, scrollTo } = await showExampleList(createFolder(300))
  await userEvent.tab()
  // Scrolls on just before the list notices after 150 ms that the scrolling has ended.
  const scrollsOn = () => setTimeout(() => region.scrollTo({ top: 2500 }), 150)
  // As a capturing listener this runs before the scroll listener of the list on the same element,
  // so its timer starts first.
  region.addEventListener('scroll', scrollsOn, { capture: true, once: true })
  await scrollTo(100)
  await expect.poll(() => region.scrollTop).toBe(2500)
  const focusedKey = () => document.activeElement?.getAttribute('data-line-key')
  await expect.poll(() => places().some(({ key }) => key === focusedKey())).toBe(true)
})

test('a clicked line keeps the focus when a reply moves its conversation to the top', async () => {
  const folder = createFolder(5)
  const { line, places, settle, store } = await showExampleList(folder)
  await userEvent.click(line('row:t4'))
  // The row is keyed by its conversation and not by its newest message, so the key `row:t4` stays
  // valid after the reply.
  folder.unshift(exampleEmail('reply', Date.now(), { threadId: 't4' }))
  await store.reloadListFromCache()
  await settle()
  expect(places()[0]?.key).toBe('row:t4')
  expect(document.activeElement).toBe(line('row:t4'))
})

test('after a reply the keys continue from the message that was open, also when it was read outside the list', async () => {
  const { api, store, line, settle } = await showExampleList(createFolder(5))
  // Selects the message without a click or key press in the list, so the list can learn of it only
  // from the store.
  store.markSelected(exampleEmail('m3', dateOf(3), { threadId: 't3' }))
  await settle()
  store.clearSelection()
  await settle()
  // The first save selects the draft, which no line may show.
  store.composerActiveEmailId = 'draft'
  store.markSelectedById('draft', null)
  await settle()
  store.clearSelection()
  await settle()
  // Two selections have come and gone by now, and the later one was the draft. The focus must go
  // to the last message that has a line, `m3`.
  api.takeFocus()
  await expect.element(line('row:t3')).toHaveFocus()
})

test('after scrolling the dates on screen are compared once, but not in the view of all accounts or while hidden', async () => {
  // Only timeouts are faked. Animation frames continue in real time, so the list still draws while
  // the delay before a comparison is under control.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const folder = Array.from({ length: 100 }, (_, index) => exampleEmail(`m${index}`, dateOf(index)))
  const { region, reconciles, store, isHidden } = await showExampleList(folder)
  const scrollThrough = async (...firstLines: number[]) => {
    for (const index of firstLines) {
      // One pixel past the start of the line, so that the line with this index is the first in
      // view.
      region.scrollTop = 28 + index * 48 + 1
      await frames()
    }
    await vi.advanceTimersByTimeAsync(1000)
    // Empties the record, so that each call returns only the comparisons made since the previous
    // one.
    return reconciles.splice(0).map(({ folderId, fromDate, toDate }) => [folderId, toDate, fromDate])
  }
  // The range runs from the date of the oldest line to one second after that of the newest. The
  // outer array has one element, which also demands that there was a single comparison.
  const range = (folderId: string, newest: number, oldest: number) => [
    [folderId, new Date(Date.parse(folder[newest]?.date ?? '') + 1000).toISOString(), folder[oldest]?.date],
  ]

  expect(await scrollThrough(10, 20, 30)).toEqual(range('INBOX', 20, 52))
  expect(await scrollThrough(35, 30)).toEqual([])
  expect(await scrollThrough(31)).toEqual(range('INBOX', 21, 53))
  // The same dates are due again, because they now belong to another folder.
  store.activeFolderId = 'Projects'
  await frames()
  expect(await scrollThrough(31)).toEqual(range('Projects', 21, 53))

  region.scrollTop = 0
  await frames()
  // The return to the top would be followed by a comparison, but the list is hidden before the
  // delay has passed.
  isHidden.value = true
  expect(await scrollThrough()).toEqual([])
  isHidden.value = false
  store.$patch({ activeAccountId: null, activeFolderKey: 'inbox', activeFolderId: null })
  await frames()
  expect(await scrollThrough(60)).toEqual([])
})
