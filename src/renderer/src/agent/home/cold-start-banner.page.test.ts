/*
 * Checks that keyboard users keep their place when they retry a failed cold start. The feed is the
 * real one and loads a failed snapshot through the bridge, while the test holds back the answer to
 * the retry to inspect the banner before and after it.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import type { ColdStartSnapshot } from '#shared/types/agent-todo.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import ColdStartBanner from './cold-start-banner.vue'
import { useNativeAgentHome } from './feed/todo-feed.ts'

const success = <Data>(data: Data) => ({ success: true, data }) as const

const FAILED: ColdStartSnapshot = {
  status: 'failed',
  personaState: 'ready',
  mailboxMessageCount: null,
  personaError: null,
  backfillAllReady: false,
  percent: 0,
  stageLabel: null,
  accounts: ['ada@mail.test'],
  step: 'replay',
  messagesWritten: 0,
  messagesTotal: 0,
}

test('the focus stays on "Try again" during the request, and in its place afterwards', async () => {
  // Resolved by hand further down, so the button can be checked while the request is pending.
  const retry = Promise.withResolvers<IpcResult<ColdStartSnapshot>>()
  openPageBridge({
    nativeAgent: {
      homeIdentity: () => success({ dorovId: 'ada', primaryEmail: '', hasAccess: true, hasPersona: false }),
      homeColdStart: () => success(FAILED),
      homeColdStartRetry: () => retry.promise,
    },
  })
  showComponent({
    setup() {
      const feed = useNativeAgentHome()
      // Not awaited, because `setup` has to return the render function at once. The test waits for
      // the button instead.
      void feed.init()
      return () => h(ColdStartBanner, { feed })
    },
  })
  const button = page.getByRole('button', { name: 'Try again' })
  await expect.element(button).toBeVisible()
  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  // `aria-disabled` leaves the button focusable, whereas a real `disabled` could cost it the
  // focus.
  await expect.element(button).toHaveAttribute('aria-disabled', 'true')
  await expect.element(button).toHaveFocus()
  retry.resolve(success({ ...FAILED, status: 'running' }))
  await expect.element(button).not.toBeInTheDocument()
  // Once the focused button is gone, the focus would otherwise fall back to the page body.
  await expect.element(page.getByRole('region')).toHaveFocus()
})
