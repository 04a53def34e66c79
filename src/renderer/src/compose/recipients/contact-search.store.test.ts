/*
 * Checks how recipients get suggestions and names, using a mailbox whose one stored message names
 * its sender but gives its receiver only as an address. Tests that need the address book open that
 * mailbox first, run the composables in an effect scope, and control timing by holding and
 * releasing answers of the main process. Rows made without a cache of their own share the one in
 * the store, which carries names from row to row until a sign-out. The ranking and cache tests
 * work on plain data and need no mailbox.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { afterUse } from '#tests/support/after-use.ts'
import { filedEmail, openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { lookupRecipientDisplayName, useRecipientDisplayNames } from '../recipient-names.ts'
import { useContactSearch } from './contact-search.ts'
import { NAME_CACHE_MAX, NAME_MISS_TTL_MS, RecipientNameCache } from './name-cache.ts'
import { recipientFromSuggestion } from './recipient-text.ts'
import { appendLocalContacts, buildPinnedRows, mergeSuggestions } from './suggestion-rows.ts'

const IN_DIRECTORY = 'xq@quiroga-prints.example'

/**
 * The scope lets `onScopeDispose` and the watchers work without a component, and stopping it ends
 * them. The cast drops the `undefined` that `run` returns only for a scope that has been stopped.
 */
const inScope = <Result>(run: () => Result): Result => {
  const scope = effectScope()
  afterUse(() => scope.stop())
  return scope.run(run) as Result
}

/** A mailbox whose address book knows Quentin, and Ximena without her name. */
const openContacts = async () => {
  const world = await openQuietMailbox(0)
  const { accountId } = world.mail.of('gmail')
  const people = { from: 'Quentin Ode <quentin@x.test>', to: [IN_DIRECTORY] }
  await world
    .stores()
    .storage.setEmails([filedEmail({ accountId, folderId: 'INBOX' }, 'm1', Date.now(), people)])
  return openStores(world)
}

test('typing asks the directory once, which completes the local rows; an older answer changes nothing', async () => {
  const window = await openContacts()
  const { findings, refresh } = inScope(useContactSearch)
  const type = (query: string) => refresh({ query, participants: [], accounts: [] })
  const shown = () =>
    mergeSuggestions(findings.localRows, findings.remoteRows, []).map(
      row => `${row.source} ${row.displayName}`,
    )

  // Both holds must be in place before the first query, or its answers would arrive before the
  // newer queries are typed.
  const [local, remote] = [window.holdNext('searchContacts'), window.holdNext('searchContactsRemote')]
  type('ode')
  await Promise.all([local.answered, remote.answered])
  // These four queries follow each other without a pause, and of them only `quiroga-` may reach
  // the directory.
  for (const query of ['q', 'qu', 'qui', 'quiroga-']) type(query)
  await expect.poll(shown).toEqual(['local Ximena Quiroga'])
  local.release()
  remote.release()
  // This round trip gives the released answers time to arrive before the rows are compared again.
  // The address book knows Quentin, so the lookup adds no directory call to the ones counted
  // below.
  await lookupRecipientDisplayName('quentin@x.test', [])
  expect(shown()).toEqual(['local Ximena Quiroga'])
  expect(window.callsOf('searchContactsRemote')).toMatchObject([{ query: 'ode' }, { query: 'quiroga-' }])
})

test('an empty query lists participants, own mailboxes and the top contacts, each once', async () => {
  await openContacts()
  const { findings, refresh } = inScope(useContactSearch)
  const participants = [{ email: 'QUENTIN@x.test', displayName: 'Q', source: 'thread' }]
  refresh({ query: '', participants, accounts: [{ id: 'a', email: 'me@x.test', name: '', avatar: null }] })
  await expect.poll(() => findings.isLoadingLocal).toBe(false)
  const rows = findings.localRows.filter(({ email }) => /x\.test|xq@/.test(email))
  expect(rows.map(row => `${row.source} ${row.displayName}`)).toEqual(['thread Q', 'account Me', 'local Xq'])
})

test('an own mailbox is offered by the name of its owner and the address that gets its mail', () => {
  const accounts = [
    { id: 'imap-ada@x.test', email: 'ada@x.test', name: 'iCloud Mail', avatar: null, senderName: 'Ada Berg' },
    { id: 'imap-eve@x.test', email: 'eve@x.test', name: 'iCloud Mail', avatar: null },
    { id: 'outlook-u1@x.test', email: 'u1@x.test', displayEmail: 'bo@x.test', name: 'Bo Ek', avatar: null },
  ]
  const rows = buildPinnedRows('', [], accounts)
  expect(rows.map(recipientFromSuggestion)).toEqual([
    'Ada Berg <ada@x.test>',
    'eve@x.test',
    'Bo Ek <bo@x.test>',
  ])
  // The label of an account is no name of a person, so searching for it must not offer the
  // mailbox.
  expect(buildPinnedRows('icloud', [], accounts)).toEqual([])
})

test('a person stands before a service that writes in their name', () => {
  const services = ['ada.no-reply@social.test', 'notification+x1@code.test', 'ada@noreply.code.test']
  const people = ['ada@x.test', 'team@x.test']
  const found = [...services, ...people].map(email => ({ email, displayName: 'Ada', photoUrl: null }))
  const tracker = { email: 'tracker@x.test', displayName: 'Ada (Tracker)', photoUrl: null }
  // Each word in parentheses here equals the part of the address before the @, apart from case,
  // and so does that of `Ada (Tracker)`. That match alone therefore cannot tell colleagues from
  // the tracker. The names cover umlauts, accents, another script and a login of initials with
  // digits.
  const colleagues = [
    { email: 'aberg@x.test', displayName: 'Ada Berg (aberg)', photoUrl: null },
    { email: 'jmueller@x.test', displayName: 'Jörg Müller (jmueller)', photoUrl: null },
    { email: 'jnunez@x.test', displayName: 'José Núñez (jnunez)', photoUrl: null },
    { email: 'tanaka@x.test', displayName: '田中太郎 (tanaka)', photoUrl: null },
    { email: 'ms2345@x.test', displayName: 'Mary Smith (MS2345)', photoUrl: null },
  ]
  expect(appendLocalContacts([], [tracker, ...found, ...colleagues]).map(({ email }) => email)).toEqual([
    ...people,
    ...colleagues.map(({ email }) => email),
    tracker.email,
    ...services,
  ])
})

const keepNamed = (entries: readonly string[], paused = () => false) => {
  const list = ref(entries)
  const { settle } = inScope(() =>
    useRecipientDisplayNames({
      lists: [list],
      paused,
      lookup: address => lookupRecipientDisplayName(address, []),
      // Assigning the list triggers the watcher again, which finds the entries named and leaves
      // them alone.
      write(target, next) {
        target.value = next
      },
    }),
  )
  return { list, settle }
}

test('bare addresses get their names after a hold, and only those that the address book lacks are asked for', async () => {
  const window = await openContacts()
  const isHeld = ref(true)
  // Outlook writes people in this way when it does not know them.
  const unnamed = `"'quentin@x.test'" <quentin@x.test>`
  const entries = [
    'Quentin@x.test',
    IN_DIRECTORY,
    'Q <quentin@x.test>',
    'nobody@x.test',
    IN_DIRECTORY,
    unnamed,
  ]
  const { list, settle } = keepNamed(entries, () => isHeld.value)
  // All lookups end here while the row is paused, so the names are only in the cache. Lifting the
  // pause writes them through the watcher on `paused`, which needs one tick.
  await settle(60_000)
  expect(list.value).toEqual(entries)
  isHeld.value = false
  await nextTick()
  const ximena = `Ximena Quiroga <${IN_DIRECTORY}>`
  expect(list.value).toEqual([
    'Quentin Ode <Quentin@x.test>',
    ximena,
    'Q <quentin@x.test>',
    'nobody@x.test',
    ximena,
    'Quentin Ode <quentin@x.test>',
  ])
  // The address that occurs twice is asked for once, and the three entries for Quentin never get
  // past the address book.
  expect(window.callsOf('searchContactsRemote')).toMatchObject([
    { query: IN_DIRECTORY },
    { query: 'nobody@x.test' },
  ])
})

test('a name that comes after the wait is still written, but none after a sign-out', async () => {
  const window = await openContacts()
  const slow = window.holdNext('searchContacts')
  const first = keepNamed(['quentin@x.test'])
  // One millisecond is too short for the held lookup, so the name has to come through the later
  // batch.
  await first.settle(1)
  slow.release()
  await expect.poll(() => first.list.value).toEqual(['Quentin Ode <quentin@x.test>'])

  const inFlight = window.holdNext('searchContactsRemote')
  const settled = keepNamed([IN_DIRECTORY]).settle(60_000)
  // The answer exists before the sign-out but is delivered after it, so it must not fill the
  // cleared cache.
  await inFlight.answered
  window.signOut()
  // A new row takes cached names at once, before its own lookup ends. A bare address right after
  // creation thus shows that the cache is empty.
  await expect.poll(() => keepNamed(['quentin@x.test']).list.value).toEqual(['quentin@x.test'])
  inFlight.release()
  await settled
  expect(keepNamed([IN_DIRECTORY]).list.value).toEqual([IN_DIRECTORY])
})

test('more addresses than the cache holds are all named, a few at a time, in one write', async () => {
  const list = ref(Array.from({ length: NAME_CACHE_MAX + 20 }, (_, index) => `${index}@x.test`))
  const write = vi.fn()
  let [running, mostAtOnce] = [0, 0]
  const lookup = async (address: string) => {
    mostAtOnce = Math.max(mostAtOnce, ++running)
    await new Promise(setImmediate)
    running--
    return `Person ${parseInt(address, 10)}`
  }
  // Nobody advances these timers, so neither the 50 ms batch nor the limit of 1500 ms fires.
  // `setImmediate` stays real and lets the lookups finish, after which `settle` makes the single
  // write. Names that the full cache has dropped by then come from `arrived`.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  afterUse(() => vi.useRealTimers())
  const { settle } = inScope(() =>
    useRecipientDisplayNames({ lists: [list], lookup, write, cache: new RecipientNameCache() }),
  )
  await settle(1500)
  expect(write.mock.calls.map(([, , renamed]) => renamed)).toEqual([NAME_CACHE_MAX + 20])
  expect(mostAtOnce).toBeLessThan(20)
})

test('a failed lookup is not repeated for a while, and a full cache starts over', async () => {
  let now = 0
  const cache = new RecipientNameCache(() => now)
  const fail = vi.fn(() => Promise.reject(new Error('offline')))
  // The lookup runs at 0, is skipped one millisecond before the limit, and runs again exactly at
  // it: two calls. `resolve` must not reject, or the loop would throw.
  for (const time of [0, NAME_MISS_TTL_MS - 1, NAME_MISS_TTL_MS]) {
    now = time
    await cache.resolve('miss@x.test', fail)
  }
  expect(fail).toHaveBeenCalledTimes(2)

  // Starting at 1 leaves room for the miss stored above: together they make `NAME_CACHE_MAX`
  // entries, so the next address is the one that empties the cache.
  for (let count = 1; count < NAME_CACHE_MAX; count++)
    await cache.resolve(`${count}@x.test`, async () => 'Name')
  expect(cache.get('1@x.test')).toBe('Name')
  await cache.resolve('last@x.test', async () => 'Last')
  expect([cache.get('1@x.test'), cache.get('last@x.test')]).toEqual([undefined, 'Last'])
})
