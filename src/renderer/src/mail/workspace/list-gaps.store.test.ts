// The list of all accounts after a network has returned: the cache of one account ends far above that of the other.

import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { listFromRemote } from '#main/mail/mailbox/lists/remote-page.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { folderOf } from '#tests/support/mailbox/listed-mail.ts'
import { failureOf, NEWEST_MS } from '#tests/support/store/open-list.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'

/** Shows all 100 cached messages. Between them 70 of the Gmail account are missing. */
const openWithoutNetwork = async () => {
  const opened = await openWorkspace()
  const { world, main, store, gmail, outlook, settle } = opened
  await settle()
  // The changes of the Gmail account would bring the messages that must be missing.
  const changes = 'POST /api/vu-zodar/mailbox/emails/changes'
  world.backend.faults.plan(changes, { heldUntil: new Promise(() => undefined) }, 1000)
  const sent: number[] = []
  for (const [server, count, minutesBetween] of [
    [gmail, 120, 1],
    [outlook, 50, 60],
  ] as const) {
    const dates = Array.from({ length: count }, (_, n) => NEWEST_MS - n * minutesBetween * 60_000)
    for (const date of dates) server.deliver({ folderIds: [server.folderId('trash')], date, attachments: [] })
    await listFromRemote(world.mailbox, folderOf(world.mailbox, server.accountId, 'trash'))
    sent.push(...dates)
  }
  // `expect.poll` advances fake timers, so that later tries come at once.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  afterUse(() => void vi.useRealTimers())

  const { opsService } = world.stores()
  const report = opsService.reportNetSignal.bind(opsService)
  let isOnline = false
  // The answers to earlier requests would count as a sign of the network.
  vi.spyOn(opsService, 'reportNetSignal').mockImplementation(signal => {
    if (isOnline) report(signal)
  })
  const setOnline = (value: boolean) => {
    isOnline = value
    opsService.reportNavigator(value)
    if (value) opsService.reportNetSignal({ kind: 'ok' })
  }
  setOnline(false)
  main.intercept('kickoffAggregateSync', () => failureOf('Offline'))
  store.$patch({ activeAccountId: null, activeFolderKey: 'trash' })
  await settle()
  await store.loadWindowDown()
  expect(store.emails).toHaveLength(100)
  return {
    ...opened,
    setOnline,
    async scrollTo(index: number): Promise<void> {
      store.windowPlaceId = store.emails[index]?.id ?? null
      // Lets running reads end: they do not know the user's place, and would cut the list there after the network's
      // return.
      await settle()
    },
    allDates: sent.toSorted((a, b) => b - a),
    shownDates: () => store.emails.map(({ date }) => Date.parse(date)),
  }
}

test('missing rows are loaded when the network returns, also after failed tries', async () => {
  const { main, store, setOnline, scrollTo, allDates, shownDates } = await openWithoutNetwork()
  await scrollTo(90)
  const repair = main.intercept('loadMoreAggregate', () => failureOf('HTTP_500'))
  setOnline(true)
  await expect.poll(() => main.callsOf('loadMoreAggregate')).toHaveLength(4)
  await expect.poll(() => store.listLoadingMore).toBe(false)
  expect(store.emails).toHaveLength(100)
  repair()
  setOnline(false)
  await nextTick()
  setOnline(true)
  await expect.poll(shownDates).toEqual(allDates)
  await expect.poll(() => store.loadMoreFailed).toBe(false)
})

test('missing rows are also loaded when the last try without a network still hangs', async () => {
  const { main, store, setOnline, scrollTo, allDates, shownDates } = await openWithoutNetwork()
  await scrollTo(90)
  const hanging = Promise.withResolvers<void>()
  const tries = () => main.callsOf('loadMoreAggregate')
  const reconnect = main.intercept('loadMoreAggregate', async () => {
    if (tries().length === 4) await hanging.promise
    return failureOf('Offline')
  })
  void store.loadMoreEmails('scroll')
  await expect.poll(tries).toHaveLength(4)
  setOnline(true)
  await store.reloadListFromCache()
  reconnect()
  hanging.resolve()
  await expect.poll(shownDates).toEqual(allDates)
})

test('a short way up the scrollbar leads no further while rows are missing above', async () => {
  const { main, store, setOnline, scrollTo, shownDates } = await openWithoutNetwork()
  await store.jumpToWindowIndex(80)
  await scrollTo(5)
  const before = shownDates()
  main.intercept('loadMoreAggregate', () => new Promise(() => {}))
  setOnline(true)
  await store.reloadListFromCache()
  await store.jumpToWindowIndex(70)
  expect([store.windowHeadGap, shownDates().slice(10)]).toEqual([70, before])
})
