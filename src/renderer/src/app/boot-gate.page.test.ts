/*
 * Tests what the app shows while the session is not known yet. The session is a promise that the
 * test holds back, so the start hangs for as long as needed. After ten seconds the notice with its
 * button must appear, and a late answer must still lead to the sign-in page.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { createMemoryHistory } from 'vue-router'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import AppRoot from './app-root.vue'
import { createAppRouter } from './router.ts'

// Also restores the real timers when a test fails before doing so itself.
afterEach(() => vi.useRealTimers())

test('a start that takes too long offers to try again, and still continues by itself when it can', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { promise: session, resolve } = Promise.withResolvers<null>()
  const event = recordCalls<[name: string, properties: object]>()
  const reload = recordCalls<[]>()
  openPageBridge({
    auth: { getSession: () => session, consumeLogoutReason: () => null },
    tracking: { event: event.answer },
    window: { reload: reload.answer },
  })
  showComponent(AppRoot, {}, createAppRouter(createMemoryHistory()))
  // One millisecond before the limit nothing may show yet.
  vi.advanceTimersByTime(9_999)
  expect(page.getByRole('alert').elements()).toEqual([])
  vi.advanceTimersByTime(1)
  vi.useRealTimers()
  await page.getByRole('button', { name: 'Try again' }).click()
  // The reload is only recorded, so the same page lives on and can continue below.
  expect(reload.calls).toHaveLength(1)
  expect(event.calls).toEqual([
    ['app_shell_stall_shown', { timeout_ms: 10_000 }],
    ['app_shell_stall_retry', {}],
  ])
  // The session arrives after the notice, and null means that nobody is signed in.
  resolve(null)
  await expect.element(page.getByRole('heading', { name: 'Sign in to Vedovud' })).toBeVisible()
  expect(page.getByRole('alert').elements()).toEqual([])
})
