import { expect, test } from 'vitest'
import { createPageApi } from '#bridge/page-api.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { createMemoryHost } from '#tests/support/memory-host.ts'
import { pushEvent } from './push-event.ts'
import { answerPageCalls, type BridgeHandlers, type HandlersOf } from './registrar.ts'
import { windowHandlers } from './window-handlers.ts'

/** A window with its page, joined to these handlers. */
const openPage = (handlers: Partial<BridgeHandlers> = {}, maximize = async (): Promise<void> => {}) => {
  const calls = answerPageCalls(
    { app: { getVersion: () => '1.0.0' }, window: windowHandlers, ...handlers },
    console,
  )
  let isMaximized = false
  const { host, push } = createMemoryHost(async (channel, args) => calls.call(window, channel, args))
  const window = {
    push,
    isMaximized: () => isMaximized,
    maximize: async () => {
      await maximize()
      isMaximized = true
    },
    restore: async () => {
      isMaximized = false
    },
  } as Partial<PlatformWindow> as PlatformWindow
  return { window, api: createPageApi(host) }
}

test('a call acts on the window that makes it', async () => {
  const first = openPage()
  const second = openPage()
  expect(await first.api.window.toggleMaximize()).toEqual({ success: true, data: true })
  expect(await first.api.window.isMaximized()).toBe(true)
  expect(await second.api.window.isMaximized()).toBe(false)
  await first.api.window.toggleMaximize()
  expect(await first.api.window.isMaximized()).toBe(false)
})

test('a failure that a handler expects comes in the envelope, any other rejects only its own call', async () => {
  const { api } = openPage(
    {
      app: {
        getVersion: () => {
          throw new Error('no version')
        },
      },
    },
    () => Promise.reject(new Error('the window is gone')),
  )
  expect(await api.window.toggleMaximize()).toEqual({
    success: false,
    error: { message: 'the window is gone' },
  })
  const [version, isMaximized] = await Promise.allSettled([api.app.getVersion(), api.window.isMaximized()])
  expect(version).toMatchObject({ status: 'rejected', reason: { message: 'no version' } })
  expect(isMaximized).toEqual({ status: 'fulfilled', value: false })
})

test('every subscription gets every push until it is removed', () => {
  const { api, window } = openPage()
  const heard: string[] = []
  const listener = (maximized: boolean) => heard.push(`first ${maximized}`)
  const removeOne = api.window.onMaximizeChanged(listener)
  api.window.onMaximizeChanged(listener)
  api.window.onMaximizeChanged(maximized => heard.push(`second ${maximized}`))

  pushEvent([window], 'window', 'onMaximizeChanged', true)
  removeOne()
  removeOne()
  pushEvent([window], 'window', 'onMaximizeChanged', false)
  expect(heard).toEqual(['first true', 'first true', 'second true', 'first false', 'second false'])
})

test('nothing in the page can change the bridge', () => {
  const { api } = openPage()
  expect(Object.isFrozen(api) && Object.isFrozen(api.window)).toBe(true)
})

test('the type check misses no handler and allows none too many', () => {
  const getVersion = () => '1.0.0'
  // @ts-expect-error: nobody answers `getVersion`.
  const tooFew: HandlersOf<'app'> = {}
  // @ts-expect-error: no page can call `getColour`.
  const tooMany: HandlersOf<'app'> = { getVersion, getColour: getVersion }
  expect({ ...tooFew, ...tooMany }).toHaveProperty('getVersion')
})
