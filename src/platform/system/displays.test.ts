/*
 * Runs `openDisplays` against a fake browser and made-up program answers, so that no real screen
 * or desktop setting decides a result. Dark colours are read twice over: from a service on a
 * private bus, and from program output when the bus cannot be reached.
 */
import { Variant } from '@jellybrick/dbus-next'
import { expect, test } from 'vitest'
import { startPrivateBus } from '#tests/support/desktop/private-bus.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import { type DisplaySources, openDisplays } from './displays.ts'
import { openMessageBus } from './message-bus.ts'

/**
 * Nothing answers at this address, so the portal call rejects and on Linux the output of `ask`
 * decides.
 */
const noBus = openMessageBus({ busAddress: 'unix:path=/nowhere' })

const open = (sources: Partial<DisplaySources> = {}) => {
  const screen = (availLeft: number, availTop: number) => ({
    availLeft,
    availTop,
    availWidth: 1920,
    availHeight: 1040,
  })
  // The main screen covers x 0 to 1920 and y 40 to 1080, the second x -1920 to 0 and y 0 to 1040.
  const send = async () => ({ screenInfos: [screen(0, 40), screen(-1920, 0)] })
  const browser = Promise.resolve({ send } as unknown as ProtocolSession)
  return openDisplays({ browser, sessionBus: noBus, ask: async () => '', ...sources })
}

// At x 1840 the main screen still shows 1920 - 1840 = 80 pixels, at 1841 only 79. At x -3040 the
// window ends at -1840, 80 pixels inside the left screen.
test('a window counts as on a screen if 80 pixels of it are visible in each direction', async () => {
  const size = { width: 1200, height: 800 }
  const places: [x: number, y: number, isOnScreen: boolean][] = [
    [0, 40, true],
    [1840, 1000, true],
    [1841, 1000, false],
    [1840, 1001, false],
    [-3040, 0, true],
    [-3041, 0, false],
    [5000, 5000, false],
  ]
  for (const [x, y, expected] of places)
    expect(await open().isOnScreen({ x, y, ...size }), `${x}, ${y}`).toBe(expected)
})

test('reads from the desktop whether the user prefers dark colours', async () => {
  const bus = await startPrivateBus()
  // Read anew at each call, so the change below reaches the second answer. The value is wrapped in
  // two variants, which the bus must both remove before the comparison with 1.
  let scheme = 1
  await bus.offerService('org.freedesktop.portal.Desktop', {
    Read: () => ['v', new Variant('v', new Variant('u', scheme))],
  })
  const sessionBus = openMessageBus({ busAddress: bus.address })
  const displays = open({ sessionBus, platform: 'linux' })
  expect(await displays.prefersDark()).toBe(true)
  scheme = 2
  expect(await displays.prefersDark()).toBe(false)
  sessionBus.close()
})

test.each<[NodeJS.Platform, dark: string, light: string]>([
  ['linux', "'prefer-dark'\n", "'default'\n"],
  ['darwin', 'Dark\n', ''],
  ['win32', '    AppsUseLightTheme    REG_DWORD    0x0\r\n', '    AppsUseLightTheme    REG_DWORD    0x1\r\n'],
])('reads the preference on %s without a message bus', async (platform, dark, light) => {
  const prefersDark = (answer: string) => open({ platform, ask: async () => answer }).prefersDark()
  // An empty text is what `askProgram` returns when a program is missing or fails, and it counts
  // as light.
  expect([await prefersDark(dark), await prefersDark(light), await prefersDark('')]).toEqual([
    true,
    false,
    false,
  ])
})
