import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startApp } from './support/app/start-app.ts'
import { startTrayHost } from './support/desktop/tray-host.ts'

declare const vedovudBridge: VedovudBridge

test('the tray hides the window, brings it back, follows the language, and quits', async () => {
  const app = await startApp()
  const host = await startTrayHost(app.environment.DBUS_SESSION_BUS_ADDRESS ?? '')
  const readFirst = async () => (await host.readMenu())[0]
  await expect.poll(readFirst).toBe('Hide window')
  await host.pick('Hide window')
  await expect.poll(readFirst).toBe('Show window')
  await host.click()
  await expect.poll(readFirst).toBe('Hide window')

  const redrawn = Promise.withResolvers<unknown>()
  await host.bus.onSignal({ interface: 'com.canonical.dbusmenu', member: 'LayoutUpdated' }, redrawn.resolve)
  await app.page().evaluate(() => vedovudBridge.locale.change('de-DE', { persist: false }))
  await redrawn.promise
  await host.pick('Beenden')
  expect(await app.process().exitCode).toBe(0)
  expect(await host.hasIcon()).toBe(false)
})
