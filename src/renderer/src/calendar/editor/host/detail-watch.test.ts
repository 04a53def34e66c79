/*
 * Checks how `watchDetail` keeps an open event current from two sources, the row in the list and
 * the answer to a single read. `openWatch` starts a watch on a manual clock and returns `world`,
 * whose fields a test changes to simulate the list, the server and the state of the card. The
 * callbacks record requests, shown versions and adopted etags in the same object. A test then
 * calls `read` or advances the clock, and compares these records.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import type { CalendarEvent, GetEventParams } from '#shared/types/calendar-event.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { watchDetail } from './detail-watch.ts'

type Answer = IpcResult<CalendarEvent | null>

const EVENT = exampleEvent({ etag: '1', description: 'Bring  seeds', accountEmail: 'ada@example.com' })
const found = (event: CalendarEvent | null): Answer => ({ success: true, data: event })
const failed = (error: Partial<IpcError>): Answer => ({ success: false, error: { message: 'no', ...error } })

/** Watches an event. The list and the server return what `world` contains, at first the same event. */
const openWatch = async (
  opened = EVENT,
  first: Partial<{ answer: () => Answer | Promise<Answer>; hasEdits: boolean }> = {},
) => {
  const clock = manualClock()
  const world = {
    row: opened as CalendarEvent | undefined,
    // `first` is spread last and so replaces these defaults before the watch begins, which matters
    // because the first read starts at once.
    answer: (): Answer | Promise<Answer> => found(opened),
    isBusy: false,
    hasEdits: false,
    requests: [] as GetEventParams[],
    /** What the card received, and whether it came from the list. */
    shown: [] as (readonly [title: string, skipDetailEnrichment: boolean])[],
    etags: [] as string[],
    ...first,
  }
  const watch = watchDetail(opened, {
    startTimer: clock.startTimer,
    // The request is recorded before `answer` runs, so an answer can depend on the latest request.
    async readEvent(request) {
      world.requests.push(request)
      return world.answer()
    },
    findRow: () => world.row,
    isCardBusy: () => world.isBusy,
    holdsEdits: () => world.hasEdits,
    show: ({ event, skipDetailEnrichment }) => world.shown.push([event.title, skipDetailEnrichment]),
    setEtag: etag => world.etags.push(etag),
  })
  onTestFinished(watch.stop)
  await nextTurn()
  // Does not wait for the read itself, which may hang on a pending answer. One turn of the event
  // loop is enough for an answer that is already there.
  const read = async () => {
    void watch.read()
    await nextTurn()
  }
  return { watch, world, clock, read }
}

test('an event is read at once and every five seconds, and less often while that fails', async () => {
  const { watch, world, clock, read } = await openWatch()
  expect(world.requests).toHaveLength(1)
  expect(world.shown).toEqual([])
  const delays = [clock.armedDelays()]
  world.answer = () => failed({ status: 503 })
  // Each wait is exactly the delay armed before it, so each step triggers one read. Four failures
  // raise the delay from 5 to 10, 30 and 60 seconds, where it stays, and with the read at opening
  // that makes five requests.
  for (const wait of [5, 10, 30, 60]) {
    await clock.advance(wait * 1000)
    await nextTurn()
    delays.push(clock.armedDelays())
  }
  expect(delays).toEqual([[5000], [10_000], [30_000], [60_000], [60_000]])
  expect(world.requests).toHaveLength(5)
  world.answer = () => found(EVENT)
  await read()
  expect(clock.armedDelays()).toEqual([5000])
  watch.stop()
  expect(clock.armedDelays()).toEqual([])
})

// The event can be reported as gone by the status 404 or by the code alone. No timer remains then,
// but an explicit read can find the event again and restarts the clock.
test.each([{ status: 404 }, { status: -2, code: 'event_not_found' }])(
  'an event that is gone (%o) is not asked for by the clock any more, but can come back',
  async error => {
    const { watch, world, clock, read } = await openWatch()
    world.answer = () => failed(error)
    await read()
    expect([watch.state.isUnavailable, clock.armedDelays()]).toEqual([true, []])
    world.answer = () => found(EVENT)
    await read()
    expect([watch.state.isUnavailable, clock.armedDelays()]).toEqual([false, [5000]])
  },
)

test('an answer is ignored if the event has changed since the request', async () => {
  const { world, read } = await openWatch()
  const first = Promise.withResolvers<Answer>()
  world.answer = () => first.promise
  // This read stays pending, and the next two start no request of their own. They lead to a single
  // further request once the pending one has been answered, so there are three with the one at
  // opening, and "Older" is never shown.
  await read()
  await read()
  await read()
  world.answer = () => found({ ...EVENT, title: 'Newest', description: 'Other' })
  first.resolve(found({ ...EVENT, title: 'Older', description: 'Other' }))
  await nextTurn()
  expect(world.requests).toHaveLength(3)
  expect(world.shown).toEqual([['Newest', false]])
})

test('an event is still available if the server cannot fetch its attachments', async () => {
  const capabilities = { canManageAttachments: true }
  const { watch, world, read } = await openWatch({ ...EVENT, source: 'outlook', capabilities })
  const asksAttachments = () => world.requests.map(({ refreshAttachments }) => refreshAttachments)
  expect(asksAttachments()).toEqual([true])
  world.answer = () => (world.requests.at(-1)?.refreshAttachments ? failed({ status: 404 }) : found(EVENT))
  await read()
  await read()
  // Three reads make four requests: the one that fails with attachments is followed by one
  // without, and attachments are not asked for again afterwards.
  expect(asksAttachments()).toEqual([true, true, false, false])
  expect(watch.state.isUnavailable).toBe(false)
})

test('whichever of the list and the single event has changed is shown', async () => {
  const { world, read } = await openWatch()
  const renamed = { ...EVENT, etag: '2', title: 'Renamed' }
  // Lists contain no formatting, and can break the same text into lines differently.
  world.row = { ...renamed, description: 'Bring seeds' }
  world.answer = () => found(renamed)
  await read()
  expect(world.shown).toEqual([['Renamed', false]])

  // Now only the list has changed, while the single read still returns "Renamed". The row is
  // shown, with the flag that marks it as coming from the list.
  world.row = { ...renamed, etag: '3', title: 'Of the list', description: 'Bring a spade' }
  await read()
  expect(world.shown.at(-1)).toEqual(['Of the list', true])

  world.answer = () => found({ ...renamed, etag: '4', title: 'Of the event', description: 'Bring nothing' })
  await read()
  expect(world.shown.at(-1)).toEqual(['Of the event', false])
  // Nothing has changed since the last read, so the count stays at three.
  await read()
  expect(world.shown).toHaveLength(3)
})

test('the provider is asked only until it has returned what the list shows', async () => {
  const { world, read } = await openWatch()
  await read()
  world.row = { ...EVENT, etag: '2' }
  await read()
  await read()
  const asked = world.requests.map(({ refreshProvider, calendarId }) => [refreshProvider, calendarId])
  // The calendar is named only when the provider is asked. The new etag in the list causes one
  // more such request, and the read after it goes without again.
  expect(asked).toEqual([
    [true, 'team'],
    [false, undefined],
    [true, 'team'],
    [false, undefined],
  ])
})

test('a reminder set in another window appears in the card', async () => {
  const { world, read } = await openWatch()
  // Only the reminder differs, and the etag is the same, so comparing etags would not notice this
  // change.
  world.row = { ...EVENT, reminder: { mode: 'none' } }
  await read()
  expect(world.shown).toHaveLength(1)
})

test('a newer version waits while the user has unsaved edits', async () => {
  const { watch, world, read } = await openWatch()
  const change = async (title: string) => {
    world.row = { ...EVENT, title }
    world.answer = () => found({ ...EVENT, title })
    await read()
  }
  world.hasEdits = true
  await change('Second')
  expect([watch.state.held?.event.title, world.shown]).toEqual(['Second', []])
  // `settle` respects unsaved edits and leaves the version held, whereas `showHeld` shows it in
  // spite of them.
  watch.settle()
  expect(world.shown).toEqual([])
  watch.showHeld()
  expect(world.shown).toEqual([['Second', false]])

  Object.assign(world, { hasEdits: false, isBusy: true })
  await change('Third')
  // A busy card takes nothing, not even on request. The version stays held until `settle` is
  // called after the card is free.
  watch.showHeld()
  expect(world.shown).toHaveLength(1)
  world.isBusy = false
  watch.settle()
  expect([watch.state.held, world.shown.at(-1)]).toEqual([null, ['Third', false]])
})

test('a meeting can still be saved after a guest has answered during the edit', async () => {
  const guest = { email: 'jo@example.com', name: 'Jo', optional: false }
  const { watch, world, read } = await openWatch({ ...EVENT, attendees: [guest] })
  const change = async (event: Partial<CalendarEvent>) => {
    const changed = { ...EVENT, attendees: [{ ...guest, responseStatus: 'accepted' as const }], ...event }
    Object.assign(world, { row: changed, answer: () => found(changed) })
    await read()
  }
  world.hasEdits = true
  await change({ etag: '2' })
  // Only a guest's answer differs, so the card adopts the new etag for saving and has nothing to
  // offer.
  expect([world.etags, watch.state.held, world.shown]).toEqual([['2'], null, []])
  await change({ etag: '3', title: 'Theirs' })
  await change({ etag: '4', title: 'Theirs' })
  // A changed title is held instead, and its etag is not adopted. The later version replaces the
  // held one, so the user is offered version 4.
  expect([world.etags, watch.state.held?.event.etag]).toEqual([['2'], '4'])
})

test("a guest's answer that the list lacks does not prevent saving", async () => {
  const answer = () => found({ ...EVENT, etag: '2' })
  // The row keeps etag "1" throughout, so the new etag can come only from the single read.
  const { watch, world, read } = await openWatch(EVENT, { answer, hasEdits: true })
  await read()
  expect([world.etags, watch.state.held, world.shown]).toEqual([['2'], null, []])
})

test('after saving, the saved event is shown, not the outdated list', async () => {
  const { watch, world, read } = await openWatch()
  world.answer = () => found({ ...EVENT, etag: '2', title: 'Saved', description: 'New' })
  watch.readSaved()
  expect(watch.state.isAwaitingSaved).toBe(true)
  await nextTurn()
  expect([watch.state.isAwaitingSaved, world.shown]).toEqual([false, [['Saved', false]]])
  expect(world.requests.at(-1)?.refreshProvider).toBe(true)
  // The row is still the one from before the save and differs from the saved event, but it may not
  // bring the old title back.
  await read()
  expect(world.shown).toHaveLength(1)
  // The row differs from the outdated one now, so it counts as news again.
  world.row = { ...EVENT, etag: '3', title: 'Changed since', description: 'Newer' }
  await read()
  expect(world.shown.at(-1)).toEqual(['Changed since', true])
})

test("the card's own change of attachments is not shown as a newer version, but any other change is", async () => {
  const { watch, world, read } = await openWatch()
  const own = { ...EVENT, etag: '2', attachments: [{ filename: 'Plan.pdf' }] }
  const change = (event: CalendarEvent) => Object.assign(world, { row: event, answer: () => found(event) })
  const older = Promise.withResolvers<Answer>()
  world.answer = () => older.promise
  await read()
  change(own)
  // The read begun before the change still returns the event without the file. Its answer has to
  // be dropped, or the card would lose its own attachment.
  watch.recordFileChange(own)
  older.resolve(found(EVENT))
  await nextTurn()
  expect([watch.state.event, world.shown]).toEqual([own, []])

  change({ ...own, title: 'Later' })
  await read()
  // The same field as in the card's own change, but this time changed elsewhere, so it is shown
  // like the new title before it.
  change({ ...own, title: 'Later', etag: '3', attachments: [] })
  await read()
  expect(world.shown).toHaveLength(2)
})
