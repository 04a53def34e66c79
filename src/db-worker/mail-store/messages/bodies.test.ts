/*
 * Checks how message bodies arrive in the store after the list has been fetched, and what they
 * must leave alone. A candidate is picked, its body is fetched elsewhere, and the result is
 * written back, while the user may have gone on working in between. The tests follow that path
 * with a fixed clock and look at the stored message, the text index and the next candidate. The
 * last test follows the states of a draft that is being sent.
 */
import { beforeEach, expect, test } from 'vitest'
import type { EmailAttachment } from '#shared/types/email.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { change, type OpenedQueue, openOpQueue } from '#tests/support/queue/open-op-queue.ts'

const DAY_MS = 86_400_000

let opened: OpenedQueue

beforeEach(() => {
  opened = openOpQueue()
  // A fixed time makes the ages in `put` exact, which the test of the 45-day limit needs.
  opened.clock.now = Date.UTC(2026, 0, 31)
  // Only account a is registered. Messages of b are stored without a known address.
  opened.mail.setAccount({ id: 'a', email: 'ada@post.example' })
})

/**
 * Stores a message without a body unless `more` brings one. `more` comes last and can replace any
 * default, such as the account or the thread.
 */
const put = (id: string, daysAgo: number, more: object = {}) =>
  opened.mail.setEmail(
    {
      id,
      accountId: 'a',
      threadId: `t-${id}`,
      subject: 'lamp',
      date: new Date(opened.clock.now - daysAgo * DAY_MS).toISOString(),
      ...more,
    },
    null,
  )

const next = (...named: Parameters<typeof opened.mail.pickNextPrefetchCandidate>) =>
  opened.mail.pickNextPrefetchCandidate(...named)?.emailId

/**
 * The word is a full MATCH expression, so it can also name a column, as in 'snippet : keeper'.
 */
const found = (word: string) => opened.values('SELECT email_id FROM email_fts WHERE email_fts MATCH ?', word)

/** The ways in which the user can be working on a draft. */
const WORK: readonly (readonly [string, (id: string) => unknown])[] = [
  ['it is being edited', id => opened.mail.setEmailDraftState(id, 'editing')],
  ['its text is not saved', id => opened.mail.setPendingDraft(id, 'a', {})],
  [
    'a save waits',
    id => opened.queue.enqueue(change('draft-upsert', { composeData: composeData() }, { emailId: id })),
  ],
  [
    'a save of the other account waits',
    id =>
      opened.queue.enqueue(
        change('draft-upsert', { composeData: composeData() }, { emailId: id, accountId: 'b' }),
      ),
  ],
]

test.each(WORK)('a draft that the user opens after it was picked keeps its text: %s', (_, begin) => {
  put('draft', 1)
  put('m2', 2)
  // The draft is picked while nobody works on it. The work begins afterwards, so the check at
  // picking is not enough and the write has to check again.
  expect(next([])).toBe('draft')
  begin('draft')
  expect(opened.mail.upsertBodyForPrefetch('draft', null, 'theirs')).toBe('protected')
  // The fetched text was not stored, and the draft is no longer offered, so m2 follows.
  expect([next([]), opened.mail.getEmail('draft')?.hasFullBody]).toEqual(['m2', false])
})

test('picks the newest message without a body that is not excluded', () => {
  put('m1', 1)
  put('m2', 2)
  put('full', 0, { textBody: 'oil' })
  // Newer than m1, but without a thread id it cannot be picked.
  put('alone', 0, { threadId: null })
  put('unregistered', 0, { accountId: 'b' })
  // Exactly 45 days is still within the limit, and the message below is just beyond it.
  put('edge', 45)
  put('old', 45.001)
  expect(opened.mail.pickNextPrefetchCandidate([])).toEqual({
    emailId: 'm1',
    threadId: 't-m1',
    accountId: 'a',
    accountEmail: 'ada@post.example',
  })
  // The arguments exclude messages, accounts and threads, in this order. Without m1 comes m2, and
  // without the thread of m2 comes 'edge'. When those three are excluded nothing is left, which
  // shows that 'old' is never offered.
  expect([next(['m1']), next(['m1'], [], ['t-m2']), next([], ['a']), next(['m1', 'm2', 'edge'])]).toEqual([
    'm2',
    'edge',
    undefined,
    undefined,
  ])
  // A message that turns out to have no text still counts as written. Otherwise it would be picked
  // again and again.
  expect([
    opened.mail.upsertBodyForPrefetch('m1', null, null),
    opened.mail.upsertBodyForPrefetch('gone', '', ''),
  ]).toEqual(['written', 'no-row'])
  expect(next([])).toBe('m2')
})

test('a new body can be searched, and changes nothing else of the message', () => {
  put('m1', 1, { labels: ['A'], messageId: '' })
  // The key may be html_body or htmlBody. The empty subject is ignored, so 'lamp' stays and can
  // still be found.
  opened.mail.updateEmailBody('m1', { html_body: '<p>keeper</p>', subject: '' })
  expect(opened.mail.getEmail('m1')).toMatchObject({
    subject: 'lamp',
    htmlBody: '<p>keeper</p>',
    hasFullBody: true,
  })
  expect([found('keeper'), found('lamp')]).toEqual([['m1'], ['m1']])
  // An empty body removes the text from the index too, and the message counts as having no body
  // again.
  opened.mail.updateEmailBody('m1', { htmlBody: '' })
  expect([opened.mail.getEmail('m1')?.hasFullBody, found('keeper')]).toEqual([false, []])
  // An unknown id must not throw.
  opened.mail.updateEmailBody('gone', { textBody: 'x' })

  const fill = (messageId: string) => opened.mail.backfillEmailMessageId('m1', messageId)
  // An empty id is refused, the first real one fills the gap, and the second cannot replace it.
  expect([fill(''), fill('<1@post.example>'), fill('<2@post.example>')]).toEqual([false, true, false])
  opened.mail.updateEmailAttachments('m1', [])
  expect(opened.mail.getEmail('m1')).toMatchObject({
    messageId: '<1@post.example>',
    attachments: [],
    labels: ['A'],
  })
})

test('an IMAP conversation without the text of a large message keeps the stored one', () => {
  opened.mail.setAccount({ id: 'imap-ada@post.example', email: 'ada@post.example' })
  put('m1', 1, { accountId: 'imap-ada@post.example', textBody: 'keeper' })
  // Null for both parts means that no text came, not that there is none. The write succeeds but
  // must not clear what is stored.
  expect(opened.mail.upsertBodyForPrefetch('m1', null, null)).toBe('written')
  expect([opened.mail.getEmail('m1')?.textBody, found('keeper')]).toEqual(['keeper', ['m1']])
})

test('preview and files come with the body when the list did not have them', () => {
  const file = { id: '2', filename: 'plan.pdf' } as EmailAttachment
  const extras = { snippet: 'keeper', attachments: [file] }
  put('m1', 1)
  // An empty list of files is a known answer and different from a missing one, so it is not
  // replaced.
  put('m2', 1, { snippet: 'known', attachments: [] })
  for (const id of ['m1', 'm2']) opened.mail.upsertBodyForPrefetch(id, null, 'oil', extras)
  expect(opened.mail.getEmail('m1')).toMatchObject(extras)
  expect(opened.mail.getEmail('m2')).toMatchObject({ snippet: 'known', attachments: [] })
  // The new snippet has to reach its own column of the index, not only the message.
  expect(found('snippet : keeper')).toEqual(['m1'])
})

test("an invitation is added only once, since the known one may contain the user's answer", () => {
  put('m1', 1, { labels: ['A'] })
  const write = (extras: object) => opened.mail.upsertBodyForPrefetch('m1', null, 'oil', extras)
  write({ calendarData: 'first' })
  expect(opened.mail.getEmail('m1')).toMatchObject({ calendarData: 'first', labels: ['A'] })
  // The two fields are filled independently: the invitation is added although calendar data is
  // already there. Once both are present, the next write changes neither.
  write({ calendarInvitation: { uid: '1' } })
  write({ calendarInvitation: { uid: '2' }, calendarData: 'second' })
  expect(opened.mail.getEmail('m1')).toMatchObject({
    calendarData: 'first',
    calendarInvitation: { uid: '1' },
  })
})

test('a draft goes from the composer to the server and back', () => {
  const { mail } = opened
  put('m1', 1, { isDraft: true })
  mail.markEmailSending('m1', 'now')
  expect(mail.listSendingEmails(null)).toMatchObject([
    { id: 'm1', draftState: 'sending', sendingSince: 'now' },
  ])
  // Null stands for all accounts, an id for just that one.
  expect([mail.listSendingEmails('a').length, mail.listSendingEmails('b').length]).toEqual([1, 0])
  // Each function clears only its own state and tells whether it did. The message is sending, so
  // the first does nothing, the second succeeds and the third finds nothing left.
  expect([
    mail.clearEmailSendFailed('m1'),
    mail.clearEmailSending('m1'),
    mail.clearEmailSending('m1'),
  ]).toEqual([false, true, false])
  mail.setEmailDraftState('m1', 'send_failed')
  expect([mail.clearEmailSendFailed('m1'), mail.getEmail('m1')?.draftState]).toEqual([true, null])
  // Having been sent leaves neither unsaved text nor a waiting save. Only the change queued below
  // counts as one.
  expect([mail.hasPendingDraft('m1'), mail.hasQueuedDraftUpsert('m1')]).toEqual([false, false])
  opened.queue.enqueue(change('draft-upsert', { composeData: composeData() }, { emailId: 'm1' }))
  expect(mail.hasQueuedDraftUpsert('m1')).toBe(true)
})
