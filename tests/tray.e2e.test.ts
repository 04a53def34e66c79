/*
 * Operates the app through its tray icon, as a desktop would over D-Bus, and reads the menu back
 * after each action. The first entry tells whether the window is showing, so polling it replaces a
 * look at the window. Quitting comes last and must end the process cleanly and take the icon away.
 */
import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startApp } from './support/app/start-app.ts'
import { startTrayHost } from './support/desktop/tray-host.ts'
import { waitFor } from './support/wait-for.ts'

declare const vedovudBridge: VedovudBridge

test("the tray's menu hides and shows the window, follows the language, and quits", async () => {
  const app = await startApp()
  const host = await startTrayHost(app.environment.DBUS_SESSION_BUS_ADDRESS ?? '')
  const readFirst = async () => (await host.readMenu())[0]
  await expect.poll(readFirst).toBe('Hide window')
  await host.pick('Hide window')
  await expect.poll(readFirst).toBe('Show window')
  await host.click()
  await expect.poll(readFirst).toBe('Hide window')

  let isRedrawn = false
  // Subscribed before the language changes, so that the signal cannot be missed. The menu is read
  // only after a signal has come.
  await host.bus.onSignal({ interface: 'com.canonical.dbusmenu', member: 'LayoutUpdated' }, () => {
    isRedrawn = true
  })
  await app.page().evaluate(() => vedovudBridge.locale.change('de-DE', { persist: false }))
  // The announcement of an earlier change can arrive only now.
  await waitFor('the German menu', async () => isRedrawn && (await host.readMenu()).includes('Beenden'))
  await host.pick('Beenden')
  expect(await app.process().exitCode).toBe(0)
  expect(await host.hasIcon()).toBe(false)
})
