// Opens the review before sending in Node, with a window's bridge, the real service and the local backend.

import { vi } from 'vitest'
import { effectScope } from 'vue'
import { createPageApi } from '#bridge/page-api.ts'
import { sessions } from '#local-backend/sessions.ts'
import { SendCheckService } from '#main/ai/send-check/service.ts'
import { sendCheckHandlers } from '#main/app/bridge/ai/send-check-handlers.ts'
import { channelOf } from '#shared/bridge/table.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { afterUse } from '../after-use.ts'
import { createTestWindow } from '../app/test-window.ts'
import { startBackend } from '../local-backend.ts'
import { createMemoryHost } from '../memory-host.ts'

/**
 * Calls from the page go through the stubbed bridge to the memory host, which finds the handler by
 * channel and runs it with the test window as first argument. The handlers and the service share
 * one session, opened here in the backend.
 */
export const openSendCheck = async () => {
  const backend = await startBackend({ isLifelike: true })
  const sessionId = backend.store.of(sessions).open()
  const auth = { getSessionId: () => sessionId }
  const { window } = createTestWindow()
  const handlers = sendCheckHandlers({
    sendCheck: new SendCheckService({
      auth,
      environment: { getURL: path => backend.origins.default + path },
    }),
    auth,
    userInfo: {
      getSendCheckGate: () => 'enabled',
      getUserCenterInfo: async () => ({ isDogfood: true }) as UserCenterInfo,
    },
    config: { getDogfoodPrefs: () => ({}) },
    mailService: { isOnline: () => true },
  })
  const usageEvents: unknown[] = []
  const running = { simulations: 0, mostAtOnce: 0 }
  const { host, push } = createMemoryHost(async (channel, args) => {
    // Usage events are recorded and answered with undefined before the lookup, because the
    // handlers cover the sendCheck namespace only and other channels throw.
    if (channel === channelOf('tracking', 'event')) return void usageEvents.push(args[0])
    const handler = Object.entries(handlers).find(([name]) => channelOf('sendCheck', name) === channel)?.[1]
    if (!handler) throw new Error(`No handler for ${channel}`)
    const isSimulation = channel === channelOf('sendCheck', 'simulation')
    if (isSimulation) running.simulations += 1
    // Keeps the peak, which never falls: two overlapping simulations raise the count to 1, then 2,
    // and the peak stays 2 after both end.
    running.mostAtOnce = Math.max(running.mostAtOnce, running.simulations)
    try {
      // The await keeps a simulation counted until its handler settles. Without it, finally would
      // lower the count while the handler still runs.
      return await Reflect.apply(handler, undefined, [window, ...args])
    } finally {
      if (isSimulation) running.simulations -= 1
    }
  })
  vi.stubGlobal(BRIDGE_GLOBAL, createPageApi(host))
  const scope = effectScope()
  afterUse(() => {
    // Stops effects first, so that their cleanup still finds the stubbed bridge.
    scope.stop()
    vi.unstubAllGlobals()
  })
  return {
    backend,
    usageEvents,
    /** The highest number of simulations that ran at the same time. */
    mostAtOnce: () => running.mostAtOnce,
    /** Runs a composable until the test ends. */
    use<Result>(setUp: () => Result): Result {
      const result = scope.run(setUp)
      // A stopped scope runs nothing and gives undefined, so setUp itself must return some other
      // value.
      if (result === undefined) throw new Error('The scope has ended')
      return result
    },
    // Only tells the window: getSessionId goes on returning the same session.
    signOut: () => push(channelOf('auth', 'onLoggedOut'), { reason: 'user_initiated' }),
  }
}
