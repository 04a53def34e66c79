import { expect, test } from 'vitest'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { calendarHostApi } from './host-api.ts'

test('a mailbox can sign in anew also when its earlier failures cannot be forgotten', async () => {
  const sent = recordCalls()
  openPageBridge({
    mail: {
      clearAuthFailures(accountId) {
        sent.answer('forget', accountId)
        throw new Error('The mailbox is closed')
      },
      addAccount: (...request) => sent.answer('add', ...request),
    },
  })
  expect(await calendarHostApi.mail.reconnectAccount('gmail-ann@x.example', 'google')).toEqual({
    success: true,
    data: true,
  })
  await calendarHostApi.mail.addAccount('outlook')
  expect(sent.calls).toEqual([
    ['forget', 'gmail-ann@x.example'],
    ['add', 'google', { reconnectAccountId: 'gmail-ann@x.example' }],
    ['add', 'outlook'],
  ])
})
