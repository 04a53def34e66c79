/*
 * Drives the search store and `useSearch` together over a small filled mailbox and checks what the
 * panel would show. Each test opens its own search through `openSearch`, types through the
 * returned helper, waits until no run is scheduled and then reads the store. Answers of the main
 * process are held back, replaced or pushed by hand, which brings about the orders of events that
 * the fences must withstand: late answers, failures during paging, and batches of an older sweep.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import type { SemanticSearchResult, SweepHit, SweepRequest } from '#shared/types/semantic-search.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { filedEmail, openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { FAILURE } from '#tests/support/store/open-reading-store.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useSearchStore } from './search-store.ts'
import { useSearch } from './use-search.ts'

/**
 * A fixed time keeps the order predictable: m0 is the newest, m1 is a minute older, and so on.
 */
const NOON = Date.UTC(2026, 0, 1, 12)
const MINUTE_MS = 60_000

/** Opens a search over these messages. The age of each in minutes is its index, unless it sets another date. */
const openSearch = async (emails: readonly Parameters<typeof filedEmail>[3][]) => {
  const world = await openQuietMailbox(0)
  const folder = { accountId: world.mail.of('gmail').accountId, folderId: 'INBOX' }
  await world
    .stores()
    .storage.setEmails(
      emails.map((fields, index) => filedEmail(folder, `m${index}`, NOON - index * MINUTE_MS, fields)),
    )
  const main = openStores(world)
  const scope = effectScope()
  // `useSearch` creates computed values and a listener outside a component, so a scope has to own
  // them and end them after the test.
  afterUse(() => scope.stop())
  // The cast is needed because `run` is typed to return undefined for a scope that has ended.
  const search = scope.run(useSearch) as ReturnType<typeof useSearch>
  const store = useSearchStore()
  return {
    main,
    search,
    store,
    // Both calls are needed: `runSearch` does not store the text, while paging and filter changes
    // read it from the store.
    type(text: string): void {
      search.setQuery(text)
      search.runSearch(text)
    },
    // Covers the mail search and the contact search, from the planned start to the answer, but not
    // the sweep.
    settled: () => expect.poll(() => search.hasScheduledRun.value).toBe(false),
    found: () => store.mergedResults.map(({ email }) => email.id),
  }
}

test('typing sends one request, and an older answer changes nothing, also when it is a failure', async () => {
  const { main, search, store, type, settled, found } = await openSearch([
    { subject: 'lighthouse' },
    { subject: 'light' },
  ])
  // The five calls follow each other without a pause, so each cancels the timer of the one before,
  // and only "light" is sent.
  for (const length of [1, 2, 3, 4, 5]) type('light'.slice(0, length))
  await settled()
  expect([found(), main.callsOf('search').length]).toEqual([['m0', 'm1'], 1])

  const older = main.holdNext('search')
  type('lig')
  await older.answered
  // While one search runs, the others wait, and only the last of them is sent.
  type('nothing')
  // Longer than the delay of 150 ms: the timer has fired, and this search now waits for the one
  // that is held back.
  await new Promise(resolve => setTimeout(resolve, 200))
  type(' lighth ')
  await new Promise(resolve => setTimeout(resolve, 200))
  // The two requests are "light" and "lig". The status comes from "lig", as the waiting searches
  // have not touched the store yet.
  expect([main.callsOf('search').length, store.instant.status]).toEqual([2, 'loading'])
  older.release()
  await settled()
  // After the release, "nothing" finds itself outdated and ends unsent. Only "lighth" goes out,
  // without the spaces around it.
  expect(main.callsOf('search').slice(2)).toMatchObject([{ query: 'lighth' }])
  expect(found()).toEqual(['m0'])

  let failing = Promise.resolve()
  // The function reads `failing` at each call, so assigning another promise below delays the next
  // failure.
  main.intercept('search', () => failing.then(() => FAILURE))
  type('light')
  await settled()
  // The row of "lighth" stays visible although the search after it has failed.
  expect([store.instant.status, store.instant.error, found()]).toEqual(['error', 'HTTP_500', ['m0']])
  const late = Promise.withResolvers<void>()
  failing = late.promise
  type('ligh')
  // The requests so far are "light", "lig", "lighth", "light" and "ligh". Only once the last is
  // under way can its answer be late.
  await expect.poll(() => main.callsOf('search').length).toBe(5)
  type('')
  late.resolve()
  await new Promise(resolve => setTimeout(resolve, 20))
  // Clearing the text took effect at once, and the late failure must not turn the idle state into
  // an error.
  expect([store.instant.status, found(), search.instantPending.value]).toEqual(['idle', [], false])
})

test('pages follow each other without repeats, also when all messages of a page have the same time', async () => {
  const noon = new Date(NOON).toISOString()
  // 120 messages share one time, more than two pages of 50. The last 30 have different, older
  // times.
  const { main, search, store, type, settled, found } = await openSearch([
    ...Array.from({ length: 120 }, () => ({ subject: 'alarm', date: noon })),
    ...Array.from({ length: 30 }, () => ({ subject: 'alarm' })),
  ])
  type('alarm')
  await settled()
  // The limits grow from 50 to 100 to 150, since the rows of the same time come again. Without
  // that growth the second page would hold only repeats, and paging would stop at 50.
  while (store.instant.hasMore) await search.loadMoreInstant()
  expect([found().length, new Set(found()).size]).toEqual([150, 150])

  type('ala')
  await settled()
  main.intercept('search', () => FAILURE)
  await search.loadMoreInstant()
  // A failed page ends the paging but keeps the first 50 rows.
  expect([store.instant.hasMore, store.instant.loadingMore, found().length]).toEqual([false, false, 50])
})

test('a failed search ends the wait for a further page of the previous one', async () => {
  const { main, search, store, type, settled } = await openSearch(
    Array.from({ length: 60 }, () => ({ subject: 'alarm' })),
  )
  type('alarm')
  await settled()
  main.intercept('search', () => FAILURE)
  // Not awaited, so the test can look at the state while the page is loading.
  const page = search.loadMoreInstant()
  expect(store.instant.loadingMore).toBe(true)
  // The new input makes the page outdated, so its failure no longer resets `loadingMore`. The
  // start of the new search has to do so.
  type('alar')
  await page
  await settled()
  expect([store.instant.status, store.instant.loadingMore]).toEqual(['error', false])
})

test('a pinned contact lists its mail, filters reduce it, and an empty result says how much was searched', async () => {
  const eve = { from: 'Eve <eve@x.test>', platform: 'gmail' }
  // m0 is unread and from Eve, m1 is read and from her, m2 is unread and sent to her, and m3 has
  // nothing to do with her.
  const { main, search, store, type, settled, found } = await openSearch([
    { ...eve, unread: true },
    eve,
    { to: ['eve@x.test'], platform: 'gmail', unread: true },
    {},
  ])
  type('eve')
  await settled()
  expect(store.contacts.results).toMatchObject([{ email: 'eve@x.test', displayName: 'Eve' }])

  store.setActiveContact({ email: 'eve@x.test', displayName: 'Eve' })
  type('')
  // Checked before any wait: without a text the panel changes to loading at once, and a pinned
  // contact ends the contact search.
  expect([store.instant.status, store.hasContacts]).toEqual(['loading', false])
  await settled()
  expect(found()).toEqual(['m0', 'm1', 'm2'])
  search.toggleFilter('unread')
  search.toggleFilter('gmail')
  await settled()
  expect(found()).toEqual(['m0', 'm2'])
  search.toggleFilter('imap')
  await settled()
  // "imap" has taken the place of "gmail", and none of Eve's mail is on an IMAP account.
  expect([store.filters, found()]).toEqual([['unread', 'imap'], []])
  // The count is requested only after the empty result has settled, hence the separate wait.
  await expect.poll(() => store.scope.indexedCount).toBe(4)

  store.openOverlay()
  main.signOut()
  expect([store.overlayOpen, store.activeContact, store.filters]).toEqual([false, null, []])
})

test('the assistant sorts the results, and its sweep adds messages that the search has missed', async () => {
  const { main, search, store, type, settled, found } = await openSearch(
    Array.from({ length: 60 }, () => ({ subject: 'larch' })),
  )
  type('larch')
  await settled()
  expect(store.sweepRunning).toBe(false)
  // The first search runs without the assistant, to get four real rows for the answer made up
  // below.
  const [first, second, third, fourth] = store.instant.results
  if (!first || !second || !third || !fourth) throw new Error('Nothing was found')

  const verdict = { relevance: 'exact', keepProbability: 0.9, confidence: 1 } as const
  // The third message comes before the first, the second is removed, and the fourth is not
  // mentioned, so that the sweep can find it.
  const judged: SemanticSearchResult = {
    emails: [third, first],
    hasMore: true,
    nextBeforeDate: third.date,
    prunedIds: [second.id],
    semantic: { applied: true, model: 'm', intent: 'topic', intentConfidence: 1, judged: 3, dropped: 1 },
    verdicts: [{ emailId: third.id, ...verdict }],
  }
  const hitOf = (id: string): SweepHit => ({
    ...verdict,
    ...{ id, accountId: first.accountId, threadId: null, conversationId: null, subject: id, from: 'x' },
    ...{ snippet: '', date: first.date, unread: false, isDraft: false, hasAttachments: false },
    senderPhotoUrl: null,
  })
  const meta = { applied: true, shards: 1, shardsFailed: 0, judged: 9, hits: 1 }
  const report = { ...meta, model: 'm', elapsedMs: 1, inputTokens: 1 }
  // The sweep's final answer stays open, so that batches arrive while it is running.
  const answerSweep = Promise.withResolvers<unknown>()
  main.intercept('searchSemantic', () => ({ success: true, data: judged }))
  main.intercept('searchSweep', () => answerSweep.promise)
  const pushBatch = (reqId: string, ids: readonly string[]) =>
    main.push('onSweepBatch', { reqId, hits: ids.map(hitOf), meta: report })
  Object.assign(appPreferences, { showZaraSemanticSearchEffective: true })
  afterUse(() => Object.assign(appPreferences, { showZaraSemanticSearchEffective: false }))

  // The space changes nothing in the trimmed query, but typing starts a new run, which now sees
  // the changed preference.
  type(' larch')
  await expect.poll(() => main.callsOf('searchSweep').length).toBe(1)
  const [request] = main.callsOf('searchSweep') as readonly SweepRequest[]
  const reqId = request?.reqId ?? ''
  expect(request).toMatchObject({ query: 'larch', excludeIds: [third.id, first.id] })
  // This batch carries the id of another sweep and must be ignored.
  pushBatch('older', ['stale'])
  pushBatch(reqId, ['new', first.id, second.id, fourth.id])
  // Of the four hits, the first message is already shown and the second was removed. Only the new
  // one and the fourth are added.
  expect(found()).toEqual([third.id, first.id, 'new', fourth.id])

  // The next page continues where the first one had ended before it was sorted. Its messages no longer count as found
  // by the sweep.
  await search.loadMoreInstant()
  expect(main.callsOf('search').at(-1)).toMatchObject({ beforeDate: third.date })
  // The fourth message has moved from the sweep's hits to the search's rows, and the second is
  // still left out.
  expect(found().slice(0, 3)).toEqual([third.id, first.id, fourth.id])
  expect([...store.sweepIds]).toEqual(['new'])

  type('larch ')
  // Typing has ended the sweep. This empty batch and the empty answer after it would otherwise
  // erase the hit that is still shown.
  pushBatch(reqId, [])
  answerSweep.resolve({ success: true, data: { hits: [], meta: report } })
  await new Promise(resolve => setTimeout(resolve, 0))
  expect([...store.sweepIds]).toEqual(['new'])
})
