/*
 * Runs the settings store against real files in a temporary folder, so each test can compare what
 * the getters answer with what is on disk. A test prepares the file through openWith or starts
 * with none, changes settings through the store, and then opens a second store on the same folder
 * to play a restart. Write failures are provoked by directories that occupy the paths of temporary
 * files. The folder and the list of logged errors are shared by the helpers and renewed before
 * each test. The last test needs a real child process, because it kills the writer.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { toLogLine } from '#shared/log-line.ts'
import type { Log } from '#shared/types/log.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { flushDeferredJsonWritesSync } from '../deferred-json.ts'
import { createUserConfigStore, type UserConfigStore } from './store.ts'

let folder: string
let errors: string[]

beforeEach(() => {
  folder = temporaryFolder()
  errors = []
})

const log: Log = {
  debug() {},
  info() {},
  warn() {},
  // Only errors are collected, so the tests on `errors` say nothing about warnings.
  error: (...words) => void errors.push(toLogLine(...words)),
}
const open = (): UserConfigStore => createUserConfigStore(() => folder, log)
const path = () => join(folder, 'user-config.json')
/**
 * Reads the disk and not the store's memory, so it fails if no valid JSON was written yet.
 */
const stored = () => JSON.parse(readFileSync(path(), 'utf8'))
/**
 * Text is written as it stands, which lets a test store broken JSON, a byte order mark or an own
 * "__proto__" key. Anything else is serialised first.
 */
const openWith = (content: unknown): UserConfigStore => {
  writeFileSync(path(), typeof content === 'string' ? content : JSON.stringify(content))
  return open()
}

test('a first start creates the file, and a change is still there after a restart', async () => {
  const first = open()
  expect(first.isInstallPending()).toBe(true)
  expect(stored()).toMatchObject({ version: 6, clientId: first.clientId, firstRunPending: true })

  // Not awaited yet, because the getter has to answer the new value while the write is still under
  // way.
  const saving = first.setTheme('dark')
  expect(first.getTheme()).toBe('dark')
  expect(await saving).toEqual({ ok: true })
  // Two changes that overlap must both reach the file. Neither may write a record that lacks the
  // other.
  await Promise.all([first.setKeybinding('mail.reply', ['g', 'r']), first.clearInstallPending()])

  const second = open()
  expect(second.clientId).toBe(first.clientId)
  // Clearing the install flag leaves the first-run flag set, so the two are independent.
  expect([second.getTheme(), second.isInstallPending(), second.isFirstRunPending()]).toEqual([
    'dark',
    false,
    true,
  ])
  expect(second.getKeybindings()).toEqual({ 'mail.reply': ['g', 'r'] })
})

test('a damaged value loses only itself, and a damaged file is copied and then reset once', () => {
  // Written as text because "__proto__" in an object literal would set the prototype and be lost
  // in JSON.stringify, whereas JSON.parse makes it an ordinary own key.
  const store = openWith(
    '{"version":6,"clientId":"c1","theme":"Dark","accent":"teal","undoSendDelaySeconds":12,"installPending":"true",' +
      '"windowBounds":{"width":0,"height":5},"moveToApplicationsPromptedAt":-5,"updateChannel":null,' +
      '"keybindings":{"a":[1,"x"],"b":7,"":"y"},"__proto__":{"theme":"dark"},"loginEntrySelectByEnv":{"__proto__":true},' +
      '"openWithApps":[{"path":"/a"},{"path":"/a"},null],"mailboxHintLedger":{"u":{"a":{"verdict":"odd"}}}}',
  )
  expect(store.clientId).toBe('c1')
  // "Dark" differs in case from a known theme and gives the default, and 12 seconds falls back to
  // 10. The valid accent between them survives.
  expect([store.getTheme(), store.getAccent(), store.getUndoSendDelaySeconds()]).toEqual([
    'system',
    'teal',
    10,
  ])
  expect([store.isInstallPending(), store.getWindowBounds(), store.getUpdateChannel()]).toEqual([
    false,
    null,
    null,
  ])
  expect(store.getMoveToApplicationsPromptedAt()).toBe(0)
  // A sequence keeps its valid keys, so [1,"x"] becomes ["x"]. The unusable 7 becomes null instead
  // of vanishing, and the entry with an empty name is dropped.
  expect(store.getKeybindings()).toEqual({ a: ['x'], b: null })
  // Plain objects inherit a member called "constructor", so a look-up that is not limited to own
  // entries would find something here.
  expect(store.getLoginEntrySelect('constructor')).toBe(false)
  // The repeated path is merged, null is dropped, and a missing name is filled with the path.
  expect(store.getOpenWithApps()).toEqual([{ path: '/a', name: '/a' }])
  expect(store.getMailboxHintLedger('u')).toEqual({})
  expect(Object.getPrototypeOf({}).theme).toBeUndefined()

  // The JSON breaks off in the middle of a key, so nothing can be saved from it. The reset store
  // gets a new client id, but both flags are false, unlike after a first start.
  const reset = openWith('{"version":6,"clientId":"c1","the')
  expect(reset.clientId).not.toBe('c1')
  expect([reset.isInstallPending(), reset.isFirstRunPending(), errors.length]).toEqual([false, false, 1])
  expect(readFileSync(join(folder, 'user-config.unreadable.json'), 'utf8')).toContain('"clientId":"c1"')
  // Opening again must find the file that the reset wrote. Otherwise the id would change once more
  // and a second error would be logged.
  expect(open().clientId).toBe(reset.clientId)
  expect(errors).toHaveLength(1)
})

test('a file that an editor has saved with a byte order mark keeps its settings', () => {
  // JSON.parse rejects a leading U+FEFF, so unless the mark is removed first, this file would
  // count as damaged and be reset.
  expect(openWith('\uFEFF{\r\n"version": 6, "clientId": "c1", "theme": "dark"}\r\n').getTheme()).toBe('dark')
  expect(errors).toEqual([])
})

test('older files are migrated once, and newer ones keep values that this version does not know', async () => {
  // A file without a version is the oldest form: its delay of 10 becomes 0 and the false switch
  // becomes true. With version 5 the same 10 is kept, and with version 6 the false is kept too.
  expect(openWith({ undoSendDelaySeconds: 10, aiWriteV2Enabled: false }).getUndoSendDelaySeconds()).toBe(0)
  expect(stored()).toMatchObject({ version: 6, aiWriteV2Enabled: true })
  expect(openWith({ version: 5, undoSendDelaySeconds: 10 }).getUndoSendDelaySeconds()).toBe(10)
  expect(openWith({ version: 6, aiWriteV2Enabled: false }).getAiWriteV2Enabled()).toBe(false)
  const newer = openWith({ version: 9, later: { a: 1 } })
  // A missing channel reads as "beta", while the stored null in the test of damaged values reads
  // as null.
  expect(newer.getUpdateChannel()).toBe('beta')
  // Opening alone must not rewrite a newer file. The first change adds its field and keeps both
  // the higher version and the unknown one.
  expect(stored()).toEqual({ version: 9, later: { a: 1 } })
  await newer.setTheme('dark')
  expect(stored()).toMatchObject({ version: 9, later: { a: 1 }, theme: 'dark' })
})

test('a change that could not be written is undone', async () => {
  const store = open()
  await store.setAccent('teal')
  const blockade = `${path()}.async.tmp`
  // A directory at the temporary path of the normal write makes that write fail with EISDIR, while
  // the settings file itself stays intact.
  mkdirSync(blockade)
  // The second call changes nothing in memory, yet it must not report success, because the value
  // it relies on is not stored and will be undone.
  const pressedTwice = [store.setAccent('coral'), store.setAccent('coral')]
  const outcomes = [...pressedTwice, store.setShowFolderChips(false)]
  store.markLastMailboxRemovedInApp('u')
  expect(store.getAccent()).toBe('coral')
  expect(await Promise.all(outcomes)).toEqual(outcomes.map(() => ({ ok: false, errorClass: 'EISDIR' })))
  expect([store.getAccent(), store.getShowFolderChips(), store.didRemoveLastMailboxInApp('u')]).toEqual([
    'teal',
    true,
    false,
  ])
  expect(errors[0]).toBe('[UserConfig] persist failed field:accent error_class:EISDIR')
  // After the path is free again, the next change is written without the undone ones, so
  // showFolderChips is still true on disk.
  rmSync(blockade, { recursive: true })
  expect(await store.setAccent('blue')).toEqual({ ok: true })
  expect(stored()).toMatchObject({ accent: 'blue', showFolderChips: true })
})

test('undoing a failed change keeps a newer one', async () => {
  const store = open()
  await store.setAccent('teal')
  // Blocks the temporary path of the synchronous flush only. The later asynchronous write uses
  // another name and can succeed.
  mkdirSync(`${path()}.quit.tmp`)
  const refused = store.setAccent('coral')
  // The write fails at once, but the store learns about it only after the next change.
  flushDeferredJsonWritesSync()
  const newer = store.setTheme('dark')
  expect(await Promise.all([refused, newer])).toEqual([{ ok: false, errorClass: 'EISDIR' }, { ok: true }])
  // Restoring the whole earlier record would also remove the theme that was set in the meantime.
  // Memory and disk must agree on it.
  expect([store.getTheme(), stored().theme]).toEqual(['dark', 'dark'])
})

test.each<[string, (store: UserConfigStore) => unknown]>([
  ['keybindings', store => store.getKeybindings()],
  ['a key sequence', store => store.getKeybindings().reply],
  ['window bounds', store => store.getWindowBounds()],
  ['developer switches', store => store.getDogfoodPrefs()],
  ['the order of folders', store => store.getSidebarFolderOrder()],
  ['the order of calendars', store => store.getCalendarSidebarOrder()],
  ['guest permissions', store => store.getCalendarGuestPermissionDefaults()],
  ['programs for files', store => store.getOpenWithApps()],
  ['mailbox hints', store => store.getMailboxHintLedger('u')],
  ['one mailbox hint', store => store.getMailboxHintEntry('u', 'a')],
])('a write to what a getter has answered changes nothing: %s', (_, read) => {
  const store = openWith({
    version: 6,
    keybindings: { reply: ['g', 'r'] },
    windowBounds: { x: 0, y: 0, width: 900, height: 700 },
    mailboxHintLedger: { u: { a: { verdict: 'clean' } } },
  })
  const before = structuredClone(read(store))
  // Key 0 replaces the first element of a list and adds an entry to a record, so one write serves
  // all rows. Object.assign throws for null and for a frozen target, so each getter has to answer
  // with a writable object.
  Object.assign(read(store) as object, { 0: 'changed' })
  expect(read(store)).toEqual(before)
})

test('setters refuse or correct values that they cannot store', async () => {
  const store = open()
  const outcomes = [
    await store.setAccent('orange' as 'teal'),
    await store.setKeybinding('', 'x'),
    await store.setKeybinding('a', []),
    await store.setDogfoodPref('vedovud-send-check-enabled', 'yes'),
    await store.setLoginEndpoint('default'),
    await store.setUpdateChannel('stable'),
  ]
  // Only the fourth value is refused. The others report success although they are corrected or
  // skipped: the unknown accent becomes "purple", the empty command name is not stored, and an
  // empty sequence is stored as null.
  expect(outcomes.map(outcome => outcome.ok)).toEqual([true, true, true, false, true, true])
  expect([store.getAccent(), store.getLoginEndpoint(), store.getUpdateChannel()]).toEqual([
    'purple',
    null,
    null,
  ])
  expect(store.getKeybindings()).toEqual({ a: null })

  // An explicit false as second argument leaves the opt-out flag alone. Leaving the argument out
  // sets it.
  await store.setAiWriteSpaceTrigger(true, false)
  expect(store.getAiWriteSpaceOptoutRetired()).toBe(false)
  await store.setAiWriteSpaceTrigger(true)
  expect(store.getAiWriteSpaceOptoutRetired()).toBe(true)
})

test('a process that is killed during rapid changes leaves one complete record', async () => {
  const script = join(folder, 'writer.mjs')
  // The race with setImmediate starts the next change without waiting for the write, but still
  // lets the event loop run so that writes make progress. The long text makes each record large.
  writeFileSync(
    script,
    `import { createUserConfigStore } from ${JSON.stringify(new URL('./store.ts', import.meta.url).href)}
    const quiet = { debug() {}, info() {}, warn() {}, error() {} }
    const store = createUserConfigStore(() => ${JSON.stringify(folder)}, quiet)
    store.setLocale('x0')
    console.log('writing')
    for (let n = 1; ; n++) await Promise.race([store.setLocale('x'.repeat(20_000) + n), new Promise(setImmediate)])`,
  )
  const clientIds = new Set<string>()
  for (let round = 0; round < 4; round++) {
    const writer = spawn(process.execPath, [script], { stdio: ['ignore', 'pipe', 'inherit'] })
    // Listens before the kill, so that the exit cannot be missed.
    const ended = once(writer, 'exit')
    for await (const output of writer.stdout) if (String(output).includes('writing')) break
    // Waits 0, 7, 14 and 21 ms, so that the kills hit different moments of the writing.
    await new Promise(resolve => setTimeout(resolve, round * 7))
    writer.kill('SIGKILL')
    await ended
    clientIds.add(stored().clientId)
    // The locale may be absent if the kill came before its first write. A half-written record
    // would already fail in JSON.parse.
    expect(stored().locale ?? 'x0').toMatch(/^x+\d+$/)
  }
  // A record found damaged at the next start would be reset with a new id, so one id over four
  // rounds shows that none was.
  expect(clientIds.size).toBe(1)
})
