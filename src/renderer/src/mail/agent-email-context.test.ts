/*
 * Checks both descriptions that the assistant gets of an e-mail: the reference with its ids, and
 * the texts of its conversation with their order and fallbacks.
 */
import { expect, test } from 'vitest'
import { buildAttachEmailPayload, buildEmailThreadContext } from './agent-email-context.ts'

// An account id that names no provider falls back to Gmail.
test.each([
  ['outlook-1', 'outlook'],
  ['imap-ann@x.example', 'imap'],
  ['', 'gmail'],
])('an e-mail of the account "%s" is one of %s', (accountId, platform) => {
  const email = { id: 'm1', accountId, threadId: null, conversationId: 'c1', subject: 'Railing', from: null }
  expect(buildAttachEmailPayload(email)).toEqual({
    messageId: 'm1',
    threadId: 'c1',
    platform,
    accountEmail: '',
    subject: 'Railing',
    from: '',
  })
})

const message = (date: string, textBody: string | null) => ({ from: ' Ann ', to: [], date, textBody })

test('the assistant reads the messages that have a text, oldest first', () => {
  const [first, second, empty] = [
    message('2024-05-06T09:00Z', 'one'),
    message('2024-05-07T09:00Z', ' two '),
    message('2024-05-05T09:00Z', ' '),
  ]
  // The blank message is dropped although it is the oldest, and the empty `to` is left out of the
  // entries.
  expect(buildEmailThreadContext(second, [second, empty, first])).toEqual([
    { from: 'Ann', date: '2024-05-06T09:00Z', body: 'one' },
    { from: 'Ann', date: '2024-05-07T09:00Z', body: 'two' },
  ])
  // With nothing readable in the thread, the e-mail passed first comes back alone with an empty
  // body.
  expect(buildEmailThreadContext({ ...empty, to: ['Bo'] }, [empty, empty])).toEqual([
    { from: 'Ann', to: ['Bo'], date: '2024-05-05T09:00Z', body: '' },
  ])
  expect(buildEmailThreadContext(first)).toMatchObject([{ body: 'one' }])
  // The plain text merely points to a web page, so the text of the HTML is expected instead.
  const invoice = { ...message('', 'See https://post.test'), htmlBody: 'Your invoice is due' }
  expect(buildEmailThreadContext(invoice)).toMatchObject([{ body: 'Your invoice is due' }])
})
