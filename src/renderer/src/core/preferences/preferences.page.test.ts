/*
 * Runs the preferences, their setters and the theme against a page bridge whose configuration each
 * test fills with its own answers. Reads enter through `initAppPreferences`,
 * `readAccountPreferences` or a pushed event, writes through the setters, and both end in the
 * shared `appPreferences`, which the tests inspect. That object belongs to the module and outlives
 * a test, so its first values are put back before each one. Promises that a test resolves by hand
 * decide the order in which competing answers arrive.
 */
import { beforeEach, expect, test } from 'vitest'
import { configTable } from '#shared/bridge/config.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { type MainProcess, readFromMain } from '../bridge.ts'
import { dismissAllToasts, useAppToast } from '../toasts.ts'
import { readDogfoodPref, setDogfoodPref } from './dogfood-preferences.ts'
import * as setters from './preference-setters.ts'
import {
  applyConfirmed,
  appPreferences,
  initAppPreferences,
  readAccountPreferences,
  readUnifiedCategories,
} from './preferences.ts'
import { setAccent, setTheme, themeState } from './theme.ts'

type Config = NonNullable<Parameters<typeof openPageBridge>[0]['config']>

/** Opens a configuration that answers every write, and the reads that the test gives. */
const openConfig = (reads: Config, isWritable = true, mail: Partial<MainProcess['mail']> = {}) => {
  // Collects each write as its name followed by its arguments, in the order of the calls.
  const writes: unknown[][] = []
  // The names come from the table of operations, so a setter added there is answered here without
  // a change.
  const names = Object.keys(configTable).filter(name => name.startsWith('set'))
  const answerOf =
    (name: string) =>
    (...args: unknown[]) => {
      writes.push([name, ...args])
      return isWritable
    }
  // The given reads are spread last, so a test can also replace the answer to a write.
  const { push } = openPageBridge({
    config: { ...Object.fromEntries(names.map(name => [name, answerOf(name)])), ...reads },
  })
  // The mail functions are laid over the bridge that has just been opened, and those a test does
  // not give stay as they were. `configurable` lets a later call define the global again, which
  // several tests need.
  const main = readFromMain(main => main)
  Object.defineProperty(globalThis, BRIDGE_GLOBAL, {
    value: { ...main, mail: { ...main.mail, ...mail } },
    configurable: true,
  })
  return { writes, push, signOut: () => push('auth', 'onLoggedOut', { reason: 'user_initiated' }) }
}

const scope = 'google:ada@example.com'
const { toasts } = useAppToast()

/**
 * A copy made while the module loads, before a test has read or set anything. `applyConfirmed`
 * assigns key by key, so handing it the full copy resets each preference.
 */
const unsetPreferences = { ...appPreferences }
beforeEach(() => applyConfirmed(unsetPreferences))

test('after a sign-out all gated features are off, and late answers for the previous user turn none on', async () => {
  // Both answers are held back until the next user's values have been read.
  const formerAnswer = Promise.withResolvers<boolean>()
  const formerCategories = Promise.withResolvers<never>()
  const { signOut } = openConfig(
    { getShowOneClickTidyEffective: () => true, getSnoozeEffective: () => formerAnswer.promise },
    true,
    { getUnifiedCategorySettings: () => formerCategories.promise },
  )
  // Cannot be awaited, as the held answers keep it pending; the poll waits for the one gate that
  // does answer.
  void initAppPreferences()
  await expect.poll(() => appPreferences.showOneClickTidyEffective).toBe(true)
  // The sign-out sets the gates to false and also empties the map of latest requests. A request
  // still under way then finds no symbol of its own there, and its answer is dropped.
  signOut()
  expect(appPreferences.showOneClickTidyEffective).toBe(false)

  // Stands for the next user, for whom the same topics are requested anew. The late answers below
  // therefore meet newer requests too.
  openConfig({ getAiWriteV2Effective: () => true }, true, {
    getUnifiedCategorySettings: async () => ({ success: true, data: { enabled: false, categories: [] } }),
  })
  await readAccountPreferences()
  formerAnswer.resolve(true)
  formerCategories.resolve({ success: true, data: { enabled: true, categories: [] } } as never)
  // A timer fires after the pending promise callbacks, so the late answers have gone through all
  // their steps before the check. Without it the test could pass merely because they had not
  // arrived yet.
  await new Promise(resolve => setTimeout(resolve))
  expect(appPreferences).toMatchObject({
    aiWriteV2Effective: true,
    showOneClickTidyEffective: false,
    snoozeEffective: false,
    unifiedCategoriesEnabled: false,
  })
})

test('the account’s features appear also when the backend is reachable only after the start', async () => {
  // Both reads look at this flag when they are called, so changing it acts as the backend coming
  // within reach or leaving it.
  let isKnown = false
  const { push } = openConfig({ getSnoozeEffective: () => isKnown }, true, {
    getUnifiedCategorySettings: async () =>
      isKnown
        ? { success: true, data: { enabled: true, categories: [] } }
        : { success: false, error: { message: 'offline' } },
  })
  const shown = () => [appPreferences.snoozeEffective, appPreferences.unifiedCategoriesEnabled]
  await initAppPreferences()
  expect(shown()).toEqual([false, false])
  isKnown = true
  // Reads the gates again, and the categories too, because their first read has failed and was
  // noted as missed.
  push('userCenter', 'onInfoArrived', undefined)
  await expect.poll(shown).toEqual([true, true])

  // A failed read leaves the category value as it was, here true from the step before. It is set
  // to false by hand so that the next successful read can be seen.
  applyConfirmed({ unifiedCategoriesEnabled: false })
  isKnown = false
  // This read fails and notes the categories as missed again; without that, the event below would
  // not ask for them.
  await readAccountPreferences()
  expect(shown()).toEqual([false, false])
  isKnown = true
  // A change of accounts repeats the missed categories but not the gates, so snooze stays false
  // although the backend would now allow it.
  push('mail', 'onAccountsChanged', undefined)
  await expect.poll(shown).toEqual([false, true])
})

/**
 * Functions instead of started calls, because two tests run the list, each against the
 * configuration it has opened itself. A new setter belongs here, so that both its failure and its
 * success are covered.
 */
const everySetter: readonly (() => Promise<boolean>)[] = [
  () => setters.switchSetters.setAutoLoadRemoteImages(true),
  () => setters.switchSetters.setAiWriteAutoOpenOnReply(false),
  () => setters.setUndoSendDelaySeconds(20),
  () => setters.switchSetters.setSidebarGmailFoldersExpanded(true),
  () => setters.switchSetters.setSidebarOutlookFoldersExpanded(false),
  () => setters.switchSetters.setConversationViewEnabled(false),
  () => setters.switchSetters.setShowZaraClassification(true),
  () => setters.switchSetters.setShowFolderChips(true),
  () => setters.switchSetters.setAiWriteV2Enabled(false),
  () => setters.switchSetters.setCalendarDezarudGroupChatEnabled(true),
  () => setters.switchSetters.setShowOneClickTidy(true),
  () => setters.switchSetters.setShowZaraSemanticSearch(true),
  () => setters.setAiWriteSpaceTrigger(true, { retireOptout: false }),
  () => setters.setSidebarFolderOrder('gmail-ada', 'root', ['b', 'a']),
  () => setters.setCalendarSidebarOrder('accounts', ['2', '1']),
  () => setters.setCalendarGuestPermissionDefaults(scope, { guestsCanModify: true }),
  () => setDogfoodPref('vedovud-send-check-enabled', true),
  () => setTheme('dark'),
  () => setAccent('teal'),
]

test('while the configuration cannot be written, every setter says so once and changes nothing', async () => {
  openConfig({})
  // Stores false while writing still works. The list then tries true, and the last check shows
  // that the refused write has left the false in place.
  await setDogfoodPref('vedovud-send-check-enabled', false)
  openConfig({}, false)
  // Compared as text, so a change inside a nested record, such as a sort order, would show as
  // well.
  const before = JSON.stringify([appPreferences, themeState])
  for (const set of everySetter) {
    // Cleared before each setter, so that the count of 1 belongs to this one alone. The setter's
    // source text serves as the message if the check fails.
    dismissAllToasts()
    expect([await set(), toasts.value.length], String(set)).toEqual([false, 1])
  }
  expect(JSON.stringify([appPreferences, themeState])).toBe(before)
  expect(readDogfoodPref('vedovud-send-check-enabled')).toBe(false)
})

test('a stored value applies at once, as corrected by the main process', async () => {
  // Nothing here reads the preferences at a start, so the tidy gate can open only through a read
  // that its setter brings about. The other gate's read fails, which counts as closed even though
  // the setting itself was stored.
  const { writes } = openConfig({
    getShowOneClickTidyEffective: () => true,
    getAiWriteV2Effective: () => Promise.reject(new Error('gone')),
  })
  for (const set of everySetter) expect(await set(), String(set)).toBe(true)
  expect(appPreferences).toMatchObject({
    autoLoadRemoteImages: true,
    undoSendDelaySeconds: 20,
    conversationViewEnabled: false,
    aiWriteV2Effective: false,
    showOneClickTidyEffective: true,
    aiWriteSpaceOptoutRetired: false,
    sidebarFolderOrder: { 'gmail-ada': { root: ['b', 'a'] } },
    calendarSidebarOrder: { accounts: ['2', '1'] },
    calendarGuestPermissionDefaults: { [scope]: { guestsCanModify: true } },
  })
  expect([themeState.preference, themeState.accent, toasts.value]).toEqual(['dark', 'teal', []])

  // Without the option the opt-out is retired, whereas the list above passed `retireOptout: false`
  // and left it at false.
  await setters.setAiWriteSpaceTrigger(true)
  expect(appPreferences.aiWriteSpaceOptoutRetired).toBe(true)
  // With its one permission turned off, nothing differs from the defaults. The entry is removed
  // instead of kept as false, and null is what gets written.
  await setters.setCalendarGuestPermissionDefaults(scope, { guestsCanModify: false })
  expect(appPreferences.calendarGuestPermissionDefaults).toEqual({})
  expect(writes.at(-1)).toEqual(['setCalendarGuestPermissionDefaults', scope, null])
  expect(await setters.setCalendarGuestPermissionDefaults('', null)).toBe(false)
})

test('a removed mailbox loses its sort orders and guest permissions, and has the defaults when it is added again', async () => {
  const ofMailbox = {
    sidebarFolderOrder: { 'gmail-ada': { root: ['b', 'a'] } },
    calendarSidebarOrder: { 'calendar:gmail-ada': ['2', '1'] },
    calendarGuestPermissionDefaults: { [scope]: { guestsCanModify: true } },
  }
  const nothing = { sidebarFolderOrder: {}, calendarSidebarOrder: {}, calendarGuestPermissionDefaults: {} }
  const held = () => {
    const { sidebarFolderOrder, calendarSidebarOrder, calendarGuestPermissionDefaults } = appPreferences
    return { sidebarFolderOrder, calendarSidebarOrder, calendarGuestPermissionDefaults }
  }
  // The reads below look at this variable at each call, so assigning it changes what the main
  // process appears to hold.
  let stored: typeof ofMailbox | typeof nothing = ofMailbox
  const { push } = openConfig({
    getSidebarFolderOrder: () => stored.sidebarFolderOrder,
    getCalendarSidebarOrder: () => stored.calendarSidebarOrder,
    getCalendarGuestPermissionDefaults: () => stored.calendarGuestPermissionDefaults,
  })
  await initAppPreferences()
  expect(held()).toEqual(ofMailbox)
  stored = nothing
  // Makes the window read the three records again. An empty object is a valid answer and replaces
  // the old record, while a failed read would leave it standing.
  push('mail', 'onAccountsChanged', undefined)
  await expect.poll(held).toEqual(nothing)
})

test('the category tabs follow what the mail server has accepted', async () => {
  // Both answers carry `enabled: true`, and only the first succeeds. Turning the tabs off
  // therefore fails, and they stay on.
  const answers = [true, false].map(success => ({ success, data: { enabled: true, categories: [] } }))
  openConfig({}, true, { updateUnifiedCategorySettings: async () => answers.shift() as never })
  expect([await setters.setUnifiedCategoriesEnabled(true), appPreferences.unifiedCategoriesEnabled]).toEqual([
    true,
    true,
  ])
  expect([await setters.setUnifiedCategoriesEnabled(false), appPreferences.unifiedCategoriesEnabled]).toEqual(
    [false, true],
  )
  expect(toasts.value).toEqual([])
})

test.each(['before', 'after'])(
  'the tabs keep the choice made here when the server’s old one is read meanwhile and arrives %s the new one',
  async moment => {
    const [read, change] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
    const answer = (enabled: boolean) => ({ success: true, data: { enabled, categories: [] } }) as const
    openConfig({}, true, {
      getUnifiedCategorySettings: () => read.promise.then(() => answer(false)),
      updateUnifiedCategorySettings: () => change.promise.then(() => answer(true)),
    })
    applyConfirmed({ unifiedCategoriesEnabled: false })
    // The change starts first and the read second, so both are under way before either is
    // answered.
    const changing = setters.setUnifiedCategoriesEnabled(true)
    const reading = readUnifiedCategories()
    const ends = [
      { end: read.resolve, work: reading },
      { end: change.resolve, work: changing },
    ]
    // With 'before', the read's false arrives first and the new true follows. With 'after', the
    // true is already in place when the old false comes, which must then be ignored. Awaiting each
    // piece of work keeps the two from overlapping.
    for (const { end, work } of moment === 'before' ? ends : ends.toReversed()) {
      end()
      await work
    }
    expect(appPreferences.unifiedCategoriesEnabled).toBe(true)
  },
)
