import { expect, test } from 'vitest'
import type { OutboxEntry } from '#shared/types/op-queue.ts'
import { buildOutboxSections, describeStatus } from './outbox-rows.ts'

test('a message that the service has failed to send may have left all the same', () => {
  const send: OutboxEntry = {
    id: 'op',
    accountId: 'ada',
    accountEmail: '',
    emailId: null,
    opType: 'send',
    coalesceKey: 'op',
    status: 'dead',
    subject: 'Plans',
    attemptCount: 0,
    createdAt: 1,
    nextRetryAt: null,
    lastError: 'sendEmail HTTP 503',
    lastErrorCode: 'http_5xx',
    errorClass: null,
  }
  const rows = buildOutboxSections([send]).flatMap(section => section.rows)
  expect(rows.map(row => describeStatus(row, 0))).toEqual([
    expect.stringMatching(/^“Plans” may have been sent/),
  ])
})
