/*
 * Runs TrayService against a private message bus and a test panel that reads the menu, picks items
 * and clicks the icon. The handlers write a word to told, and so does the test window when it is
 * shown or hidden, so the order of words shows what each pick has run. The theme is changed by
 * calling the listener that the service itself has registered.
 */
import { expect, test } from 'vitest'
import { initMainI18n } from '#main/foundation/translations.ts'
import { openMessageBus } from '#platform/system/message-bus.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { startPrivateBus } from '#tests/support/desktop/private-bus.ts'
import { startTrayHost } from '#tests/support/desktop/tray-host.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { type TrayHandlers, TrayService } from './tray.ts'

type ShownUpdate = ReturnType<TrayHandlers['updates']['getStatus']>

const openTrayService = (
  busAddress: string,
  status: ShownUpdate = { available: false, downloaded: false },
) => {
  // The labels are compared as English text, so the language is set before any menu is built.
  initMainI18n('en-US')
  const sessionBus = openMessageBus({ busAddress })
  afterUse(() => sessionBus.close())
  const { window, told } = createTestWindow()
  const theme = Promise.withResolvers<(prefersDark: boolean) => void>()
  const tray = new TrayService({
    applicationName: 'Vedovud',
    applicationVersion: '1.0.0',
    sessionBus,
    displays: {
      prefersDark: async () => false,
      // The service registers its listener late in initialize. The promise keeps it, so setDark
      // can be called at any time and waits until there is one.
      watchPrefersDark: async listener => theme.resolve(listener),
    },
  })
  const note = (word: string) => () => void told.push(word)
  const handlers: TrayHandlers = {
    getMainWindow: () => window,
    showWindow: () => void window.show(),
    hideWindow: () => void window.hide(),
    openSettings: note('settings'),
    quit: note('quit'),
    updates: { getStatus: () => status, install: note('install') },
  }
  return { tray, handlers, told, setDark: async (isDark: boolean) => (await theme.promise)(isDark) }
}

test('the menu reflects the current state, and a click on the icon shows the window', async () => {
  const { address } = await startPrivateBus()
  const { tray, handlers, told, setDark } = openTrayService(address)
  // The panel starts after the application.
  await tray.initialize(handlers)
  const host = await startTrayHost(address)
  // The panel writes a separator as a dash and a disabled item in brackets. The version is
  // disabled here because no update is downloaded.
  const rest = ['Settings…', '—', '(Version 1.0.0)', '—', 'Quit']
  expect(await host.readMenu()).toEqual(['Hide window', ...rest])
  await host.pick('Hide window')
  // The first label has changed without a call of updateMenu, so the menu is built from the
  // window's state when it is read.
  expect(await host.readMenu()).toEqual(['Show window', ...rest])
  await host.pick('Show window')
  await host.pick('Settings…')
  await host.pick('Quit')
  await host.click()
  expect(told).toEqual(['hide', 'show', 'settings', 'quit', 'show'])

  expect(await host.readIcon()).toBe('trayIconLight')
  await setDark(true)
  expect(await host.readIcon()).toBe('trayIconDark')

  const redrawn = Promise.withResolvers<unknown>()
  // The listener must be in place before updateMenu is called, or the signal could pass unheard.
  await host.bus.onSignal({ interface: 'com.canonical.dbusmenu', member: 'LayoutUpdated' }, redrawn.resolve)
  tray.updateMenu()
  expect(await redrawn.promise).toBeGreaterThan(1)
  tray.destroy()
  // The removal reaches the panel over the bus, some time after destroy has returned.
  await waitFor('the icon to go', async () => !(await host.hasIcon()))
})

// The label needs a version and the click needs a download. In the third row an update is
// available without a version, so the current version is shown.
test.each([
  [{ available: true, version: '2.0.0', downloaded: false }, '(Update from 1.0.0 to 2.0.0)'],
  [{ available: true, version: '2.0.0', downloaded: true }, 'Update from 1.0.0 to 2.0.0'],
  [{ available: true, downloaded: false }, '(Version 1.0.0)'],
])('an update is offered once it is there: %o', async (status, label) => {
  const { address } = await startPrivateBus()
  const { tray, handlers, told } = openTrayService(address, status)
  await tray.initialize(handlers)
  const host = await startTrayHost(address)
  // Index 3 follows the window item, the settings and the separator.
  expect((await host.readMenu())[3]).toBe(label)
  // A disabled item is not picked, and nothing may be installed.
  if (status.downloaded) await host.pick(label)
  expect(told).toEqual(status.downloaded ? ['install'] : [])
})

// There is nothing to compare: the test passes if initialize does not reject and the two later
// calls do not throw.
test('a desktop without a message bus has no tray, and nothing fails', async () => {
  const { tray, handlers } = openTrayService('unix:path=/nowhere')
  await tray.initialize(handlers)
  tray.updateMenu()
  tray.destroy()
})
