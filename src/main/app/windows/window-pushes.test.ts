/*
 * Runs the window pushes against page APIs on in-memory hosts, with windows reduced to their
 * `push` method. Events go out through `sendToAllWindows`, and the tests look at what the pages
 * hear or how often a follower is called.
 */
import { expect, test } from 'vitest'
import { createPageApi } from '#bridge/page-api.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { createMemoryHost } from '#tests/support/memory-host.ts'
import { createWindowPushes } from './window-pushes.ts'

test('a window that starts to listen late is told at once what the agent is working on', () => {
  const windows: PlatformWindow[] = []
  const { sendToAllWindows, repeatLatestEvent } = createWindowPushes(() => windows, {
    accountsChanged() {},
    unreadChanged() {},
  })
  const listen = () => {
    const heard: unknown[] = []
    // The callback names `window`, which is declared below, so it must not run before that line.
    // It is needed once the page subscribes in `onGenerating`.
    const { host, push } = createMemoryHost(
      async () => undefined,
      {},
      (_message, [channel]) => repeatLatestEvent(window, channel),
    )
    const window = { push } as Partial<PlatformWindow> as PlatformWindow
    windows.push(window)
    createPageApi(host).nativeAgent.onGenerating(({ projectIds }) => heard.push(projectIds))
    return heard
  }
  const early = listen()
  sendToAllWindows('nativeAgent', 'onGenerating', { projectIds: ['a'] })
  // This window missed the first send, so its ['a'] comes from the stored payload. The later []
  // reaches both windows by the normal push.
  const late = listen()
  sendToAllWindows('nativeAgent', 'onGenerating', { projectIds: [] })
  expect([early, late]).toEqual([
    [['a'], []],
    [['a'], []],
  ])
})

test('the badge is counted again when the to-dos change, but not for earlier conversations', () => {
  let counts = 0
  const { sendToAllWindows } = createWindowPushes(() => [], {
    accountsChanged() {},
    unreadChanged: () => void counts++,
  })
  // Only the to-do channel is in `UNREAD_CHANGES`, so the second send leaves the count at 1. The
  // follower is called even though there are no windows.
  sendToAllWindows('nativeAgent', 'onTodosUpdated', null)
  sendToAllWindows('nativeAgent', 'onRecentsUpdated', undefined)
  expect(counts).toBe(1)
})
