/*
 * Checks the text that a failed send shows in the queue panel. Each case gives an error code, an
 * error message and a pattern, and some give an account. The test puts them into one dead entry,
 * lets buildOutboxSections turn it into a row and matches what describeStatus says about that row.
 */
import { expect, test } from 'vitest'
import { LARGER_THAN_SERVER_TAKES } from '#shared/mail/limits.ts'
import { formatRecipientRefusal } from '#shared/mail/refused-recipients.ts'
import type { OutboxEntry } from '#shared/types/op-queue.ts'
import { buildOutboxSections, describeStatus } from './outbox-rows.ts'

test.each<[string, string, string, RegExp, string?]>([
  [
    'may have left when the service has failed',
    'http_5xx',
    'sendEmail HTTP 503',
    /^“Plans” may have been sent/,
  ],
  [
    'names whom the mail server has refused',
    'send_outcome_unknown',
    formatRecipientRefusal(['al@x.example']),
    /^“Plans” did not reach al@x\.example\.$/,
  ],
  [
    'may have arrived from an IMAP mailbox',
    'send_outcome_unknown',
    'lost',
    /^“Plans” may have arrived/,
    'imap-ada',
  ],
  ['asks for a file that has gone', 'attachment_unavailable', 'gone', /Attach it again/],
  ['tells that its password was refused', 'needs_reauth', 'refused', /password/],
  [
    'is larger than its mail server takes',
    'provider_rejected',
    LARGER_THAN_SERVER_TAKES,
    /larger than the mail server/,
    'imap-ada',
  ],
])('a message that was not sent %s', (_, lastErrorCode, lastError, text, accountId = 'ada') => {
  const send: OutboxEntry = {
    id: 'op',
    accountId,
    accountEmail: '',
    emailId: null,
    opType: 'send',
    coalesceKey: 'op',
    status: 'dead',
    subject: 'Plans',
    attemptCount: 0,
    createdAt: 1,
    nextRetryAt: null,
    lastError,
    lastErrorCode,
    errorClass: null,
  }
  // Flattening spares the test from knowing which section holds the row. The time 0 has no effect:
  // a dead row is described by its first member's error before a retry time is read.
  const rows = buildOutboxSections([send]).flatMap(section => section.rows)
  expect(rows.map(row => describeStatus(row, 0))).toEqual([expect.stringMatching(text)])
})
