/*
 * Checks `openPower` against a private message bus and a clock that the test moves. `open` uses
 * one bus connection as both system and session bus and collects the events in `seen`, in order. A
 * test sends signals or moves the clock, then compares that whole list, so an extra or repeated
 * event fails it too.
 */
import { Variant } from '@jellybrick/dbus-next'
import { expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { startPrivateBus } from '#tests/support/desktop/private-bus.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { openMessageBus } from './message-bus.ts'
import { openPower, type PowerEvent, type PowerSources } from './power.ts'

const EVENTS: readonly PowerEvent[] = ['suspend', 'resume', 'lock', 'unlock', 'battery', 'mains']

const open = (busAddress: string, sources: Partial<PowerSources> = {}) => {
  const bus = openMessageBus({ busAddress })
  const power = openPower({ systemBus: bus, sessionBus: bus, ...sources })
  afterUse(() => {
    power.close()
    bus.close()
  })
  const seen: PowerEvent[] = []
  for (const event of EVENTS) power.on(event, () => seen.push(event))
  return { power, seen }
}

test('reports each change from the desktop once', async () => {
  const { address, offerService } = await startPrivateBus()
  let onBattery = true
  const services = await offerService('org.freedesktop.UPower', {
    // Reads the variable at each call, so a later change shows without a new service.
    Get: (_interface: string, name: string) => ['v', new Variant('b', name === 'OnBattery' && onBattery)],
  })
  await offerService('org.gnome.Mutter.IdleMonitor', { GetIdletime: () => ['t', 90_000n] })
  const { power, seen } = open(address)
  await waitFor('the first state', () => power.isOnBattery())

  const sleep = (isStarting: boolean) =>
    services.signal('/org/freedesktop/login1', 'org.freedesktop.login1.Manager', 'PrepareForSleep', [
      'b',
      isStarting,
    ])
  const lock = (isActive: boolean) =>
    services.signal('/org/gnome/ScreenSaver', 'org.gnome.ScreenSaver', 'ActiveChanged', ['b', isActive])
  // The second `true` changes nothing and must add no event.
  for (const isOn of [true, true, false]) {
    lock(isOn)
    sleep(isOn)
  }
  // Must precede the signal, which carries no value and only makes `openPower` read the property
  // again.
  onBattery = false
  const change = ['sa{sv}as', 'org.freedesktop.UPower', {}, []] as const
  services.signal('/org/freedesktop/UPower', 'org.freedesktop.DBus.Properties', 'PropertiesChanged', change)
  await waitFor('the last event', () => seen.includes('mains'))
  expect(seen).toEqual(['battery', 'lock', 'suspend', 'unlock', 'resume', 'mains'])
  expect(await power.readIdleMs()).toBe(90_000)
})

test('a jump of the clock counts as a sleep unless that was reported, and a missing wake-up report is added', async () => {
  // Comes before `open`, which takes its start time and its interval from these. `setTimeout`
  // stays real.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  afterUse(() => vi.useRealTimers())
  const alone = open('unix:path=/nowhere')
  vi.advanceTimersByTime(3_600_000)
  expect(alone.seen).toEqual([])
  // Moves the date without running the interval, so the next tick finds a gap of 605,000 ms, above
  // the 60,000 that count as a sleep.
  vi.setSystemTime(Date.now() + 600_000)
  vi.advanceTimersByTime(5000)
  expect(alone.seen).toEqual(['suspend', 'resume'])
  expect([alone.power.isOnBattery(), await alone.power.readIdleMs()]).toEqual([false, undefined])

  const { address, offerService } = await startPrivateBus()
  const manager = await offerService('org.freedesktop.login1')
  const half = open(address)
  await half.power.readIdleMs()
  const report = async (isStarting: boolean) => {
    const count = half.seen.length
    manager.signal('/org/freedesktop/login1', 'org.freedesktop.login1.Manager', 'PrepareForSleep', [
      'b',
      isStarting,
    ])
    await waitFor('the report', () => half.seen.length > count)
  }
  await report(true)
  // Without a report of the end, the tick at 60,000 ms after `suspend` adds `resume`.
  vi.advanceTimersByTime(65_000)
  expect(half.seen).toEqual(['suspend', 'resume'])

  await report(true)
  vi.setSystemTime(Date.now() + 600_000)
  // This report is later than the last tick, so the gap of 605,000 ms adds no second pair.
  await report(false)
  vi.advanceTimersByTime(5000)
  expect(half.seen).toEqual(['suspend', 'resume', 'suspend', 'resume'])
})

test('reads the idle time of macOS', async () => {
  // Nanoseconds: divided by 1,000,000 they give 12,500 ms.
  const ask = async () => '    | |   "HIDIdleTime" = 12500000000\n'
  expect(await open('unix:path=/nowhere', { platform: 'darwin', ask }).power.readIdleMs()).toBe(12_500)
})
