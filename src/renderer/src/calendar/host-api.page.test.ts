/*
 * Runs the calendar's sign-in calls against a fake bridge that records each request. It shows that
 * a failure while clearing old sign-in errors does not stop a reconnect, and that a sign-in
 * settles only after a further wait.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { calendarHostApi } from './host-api.ts'

test('a mailbox can sign in again even if its earlier failures cannot be cleared', async () => {
  const sent = recordCalls()
  openPageBridge({
    mail: {
      // Records the request before throwing, so the failed attempt still counts among the three
      // calls.
      clearAuthFailures(accountId) {
        sent.answer('forget', accountId)
        throw new Error('The mailbox is closed')
      },
      addAccount: (...request) => sent.answer('add', ...request),
    },
  })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const settled = vi.fn()
  const { mail } = calendarHostApi
  const requests = [mail.reconnectAccount('gmail-ann@x.example', 'google'), mail.addAccount('outlook')]
  for (const request of requests) void request.then(settled)
  // The new mailbox is added before the reconnected one, because the reconnect first awaits the
  // failing clean-up.
  await expect.poll(() => sent.calls).toHaveLength(3)
  // Until the browser appears, a second click would open a second page, and the consent on the first would not count.
  await vi.advanceTimersByTimeAsync(1000)
  expect(settled).not.toHaveBeenCalled()
  // Both answers are still held back at 1000 ms and are out by 2000 ms.
  await vi.advanceTimersByTimeAsync(1000)
  expect(settled.mock.calls).toEqual([[{ success: true, data: true }], [{ success: true, data: true }]])
  expect(sent.calls).toEqual([
    ['forget', 'gmail-ann@x.example'],
    ['add', 'outlook'],
    ['add', 'google', { reconnectAccountId: 'gmail-ann@x.example' }],
  ])
})
