/*
 * Fixes the hashed text of an event character by character, and checks how snapshots are grouped
 * and limited.
 */
import { expect, test } from 'vitest'
import { exampleCredentials } from '#tests/support/mail-servers/mail-credentials.ts'
import { decodeMessage } from '../mime/decode-message.ts'
import { snapshotThreads, watchEventCanonicalIdentity } from './watch-event.ts'

test('the identity of an event is a fixed text of ASCII characters', () => {
  // Covers lower case beyond ASCII, the DEL character, an emoji that becomes two escapes, and UIDs
  // that are truncated and then sorted as numbers.
  const event = { uids: [10, 9.5], uidvalidity: 7.2, folder: 'INBOX', device_event_id: 'e\x7f😀' }
  expect(watchEventCanonicalIdentity('imap-JÖ@Mail.test', event)).toBe(
    '{"account_id":"imap-j\\u00f6@mail.test","device_event_id":"e\\u007f\\ud83d\\ude00","folder":"INBOX","uidvalidity":7,"uids":[9,10]}',
  )
})

test('snapshots are grouped by thread, cut, and end where the request would become too large', async () => {
  const row = { uid: 1, source: Buffer.from('Subject: Long\r\n\r\nText') }
  const email = {
    ...(await decodeMessage(row, 'INBOX', 1, exampleCredentials())),
    textBody: '語'.repeat(20_000),
  }
  // Thread ids alternate. Twelve texts take 864,000 bytes, and a thirteenth would pass the limit
  // of 900,000.
  const threads = snapshotThreads(
    Array.from({ length: 20 }, (_, at) => ({ ...email, threadId: `t${at % 2}` })),
  )
  // Each contains 12,000 characters of three bytes twice, so twelve fit.
  const messages = Array(6).fill({ body_text: '語'.repeat(12_000), labels: ['UNREAD'] })
  expect(threads).toMatchObject({ t0: { messages }, t1: { messages } })
})
