/*
 * Tests the account records through the complete store, with a real file in a temporary folder.
 * Before each test, the folder, the collected log lines and the store are replaced. Changes are
 * visible in memory at once but written later, so a test that wants to know what reached the file
 * calls restart, which writes what is waiting and opens a second store on the same folder.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { toLogLine } from '#shared/log-line.ts'
import { SIDEBAR_ROOT_SCOPE } from '#shared/mail/folder-ids.ts'
import type { Log } from '#shared/types/log.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { flushDeferredJsonWritesSync } from '../deferred-json.ts'
import { OPEN_WITH_MRU_MAX } from './account-records.ts'
import { createUserConfigStore, type UserConfigStore } from './store.ts'

const ADA = 'gmail-ada@x.example'
const NADA = 'gmail-nada@x.example'

let folder: string
let lines: string[]
let store: UserConfigStore

const log: Log = {
  debug() {},
  info: (...words) => void lines.push(toLogLine(...words)),
  warn() {},
  error() {},
}

const open = (): UserConfigStore => createUserConfigStore(() => folder, log)

/**
 * Without the flush, the new store could read a file that lacks the latest changes.
 */
const restart = (): UserConfigStore => {
  flushDeferredJsonWritesSync()
  return open()
}

beforeEach(() => {
  folder = temporaryFolder()
  lines = []
  store = open()
})

test('the records of a removed account are deleted, also those for its other provider', () => {
  for (const accountId of [ADA, NADA]) {
    void store.setSidebarFolderOrder(accountId, SIDEBAR_ROOT_SCOPE, ['b', '', 'a'])
    void store.setCalendarSidebarOrder(`calendar:${accountId}`, ['work'])
  }
  void store.setCalendarSidebarOrder('accounts', [ADA, NADA])
  for (const key of ['google:ada@x.example', ' Outlook:ADA@x.example ', 'google:nada@x.example'])
    void store.setCalendarGuestPermissionDefaults(key, { guestsCanSeeOtherGuests: false })
  expect(Object.keys(store.getCalendarGuestPermissionDefaults())).toContain('outlook:ada@x.example')

  const removeRecords = (accountId: string) => {
    store.clearSidebarFolderOrderForAccount(accountId)
    store.clearCalendarSidebarOrderForAccount(accountId)
    store.clearCalendarGuestPermissionDefaultsForAccount(accountId)
  }
  removeRecords(ADA)
  // An id without an address matches no record and must delete nothing.
  removeRecords('gmail-x.example')
  // The first round checks the memory, the second what was written to the file.
  for (const config of [store, restart()]) {
    expect(config.getSidebarFolderOrder()).toEqual({ [NADA]: { [SIDEBAR_ROOT_SCOPE]: ['b', 'a'] } })
    expect(config.getCalendarSidebarOrder()).toEqual({
      accounts: [ADA, NADA],
      [`calendar:${NADA}`]: ['work'],
    })
    expect(config.getCalendarGuestPermissionDefaults()).toEqual({
      'google:nada@x.example': { guestsCanSeeOtherGuests: false },
    })
  }
  // Account ids are logged as hashes and scopes by provider, so no info line may contain an
  // address.
  expect(lines.filter(line => line.includes('@'))).toEqual([])
})

test("saving the provider's own values clears the defaults of an account", () => {
  const save = (key: string, flags: object | null) => {
    void store.setCalendarGuestPermissionDefaults(key, flags)
    return store.getCalendarGuestPermissionDefaults()
  }
  const key = 'outlook:ada@x.example'
  expect(save(key, { guestsCanSeeOtherGuests: false, guestsCanModify: true })).toEqual({
    [key]: { guestsCanSeeOtherGuests: false },
  })
  // An unsupported provider is skipped and leaves the other record alone. The key is given as an
  // array because toHaveProperty would read the dots in a plain string as a path.
  expect(save('caldav:ada@x.example', { guestsCanSeeOtherGuests: false })).toHaveProperty([key])
  expect(save(key, { guestsCanModify: true })).toEqual({})
  // Clearing what is not stored must neither write nor log, so the number of lines stays the same.
  const written = lines.length
  expect(save(key, null)).toEqual({})
  expect(lines).toHaveLength(written)
})

test('the latest applications for attachments come first, and those that are chosen for a file type are kept', () => {
  store.rememberOpenWithApp('PDF', { path: '/reader', name: 'Reader' })
  // These fill all places of the menu. The reader comes after them and stays because pdf still
  // names it.
  for (let n = 0; n < OPEN_WITH_MRU_MAX; n++) store.rememberOpenWithApp('', { path: `/app${n}` })
  store.rememberOpenWithApp('txt', { path: '' })
  expect(store.getOpenWithApps().map(({ path }) => path)).toEqual([
    ...Array.from({ length: OPEN_WITH_MRU_MAX }, (_, n) => `/app${OPEN_WITH_MRU_MAX - 1 - n}`),
    '/reader',
  ])
  expect(restart().getOpenWithAppForExtension('pdf')).toBe('/reader')
  store.clearOpenWithForExtension('Pdf')
  expect(store.getOpenWithAppForExtension('pdf')).toBeUndefined()
  // Clearing pdf left the reader in the list. Remembering the next application drops it, because
  // it is past the limit and no file type names it any more.
  store.rememberOpenWithApp('png', { path: '/app0' })
  expect(store.getOpenWithApps()).toHaveLength(OPEN_WITH_MRU_MAX)
  store.forgetOpenWithApp('/app0')
  expect(store.getOpenWithAppForExtension('png')).toBeUndefined()
  expect(store.getOpenWithApps().map(({ path }) => path)).not.toContain('/app0')
})

test('ids from outside are ordinary keys, whatever they are called', () => {
  for (const id of ['__proto__', 'constructor']) {
    expect([store.getOpenWithAppForExtension(id), store.didRemoveLastMailboxInApp(id)]).toEqual([
      undefined,
      false,
    ])
    // Nothing is stored under the id yet, so an inherited property must not be taken for a record.
    store.clearSidebarFolderOrderForAccount(id)
    void store.setSidebarFolderOrder(id, id, ['a'])
    void store.setCalendarSidebarOrder(id, ['a'])
    store.rememberOpenWithApp(id, { path: '/a' })
    store.markLastMailboxRemovedInApp(id)
    // The second call must not add the user again.
    store.markLastMailboxRemovedInApp(id)
  }
  const next = restart()
  expect(Object.keys(next.getSidebarFolderOrder())).toEqual(['__proto__', 'constructor'])
  expect(next.getOpenWithAppForExtension('__proto__')).toBe('/a')
  // The id "__proto__" must have become a key of the record and not its prototype.
  expect(Object.getPrototypeOf(next.getCalendarSidebarOrder())).toBe(Object.prototype)
  // The store answers for one user at a time, so the whole list is read from the file.
  const { lastMailboxRemovedInAppUserIds } = JSON.parse(
    readFileSync(join(folder, 'user-config.json'), 'utf8'),
  )
  expect(lastMailboxRemovedInAppUserIds).toEqual(['__proto__', 'constructor'])
  next.clearLastMailboxRemovedInApp('constructor')
  expect(next.didRemoveLastMailboxInApp('constructor')).toBe(false)
})
