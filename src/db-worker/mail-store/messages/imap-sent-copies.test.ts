/*
 * Checks how a message sent from this device becomes one with the copy that the provider lists,
 * and how replies find their conversation. `sent`, `providerCopy` and `answer` build records that
 * match by default, and each case changes the few fields that should make or break the match.
 * `write` stores one record through `setEmails`, and `threadsOf` reads back where messages ended
 * up. The order of writes matters in most tests, because a parent may arrive before or after its
 * replies. The last table tests the base subject on its own.
 */
import { beforeEach, expect, test } from 'vitest'
import { imapRfcThreadId } from '#shared/mail/imap-thread-ids.ts'
import { imapMessageIdForIntent } from '#shared/mail/message-ids.ts'
import { type OpenedStore, openStore, queuedChange } from '#tests/support/open-mail-store.ts'
import { baseSubject } from '../core/base-subject.ts'

const ACCOUNT = 'imap-ada@post.example'
const MINUTE_MS = 60_000
const SENT_AT = Date.parse('2026-01-10T12:00:00.000Z')
/**
 * Serves as both the row id and the Message-ID of the sent message. The provider's copy has
 * another row id but the same Message-ID.
 */
const SEND_ID = imapMessageIdForIntent(ACCOUNT, 'intent')

let opened: OpenedStore

beforeEach(() => {
  opened = openStore()
})

/**
 * Negative minutes lie before the send.
 */
const at = (minutes: number) => new Date(SENT_AT + minutes * MINUTE_MS).toISOString()

/** The message as the device stores it after a send. */
const sent = (more: object = {}) => ({
  id: SEND_ID,
  messageId: SEND_ID,
  accountId: ACCOUNT,
  platform: 'imap',
  threadId: imapRfcThreadId(ACCOUNT, [], null, SEND_ID),
  subject: 'Oil for the lamp',
  snippet: 'We need oil',
  from: 'Ada <ada@post.example>',
  to: ['Bob <bob@post.example>'],
  date: at(0),
  localSmtpSent: true,
  ...more,
})

/** The message as the provider lists it later. */
const providerCopy = (more: object = {}) => ({
  ...sent(),
  id: 'imap:sent:1',
  snippet: '',
  localSmtpSent: undefined,
  ...more,
})

/**
 * By default it refers to a Message-ID that no stored message has, so only subject and address can
 * lead to the parent. The thread id is computed from the references before `more` is spread: other
 * references change it, another `messageId` does not.
 */
const answer = (more: object = {}) => {
  const messageId = '<answer@post.example>'
  const { references = ['<rewritten@relay.example>'] } = more as { references?: readonly string[] }
  return {
    id: 'imap:inbox:7',
    messageId,
    references,
    accountId: ACCOUNT,
    threadId: imapRfcThreadId(ACCOUNT, references, null, messageId),
    subject: 'AW: Re: Oil for  the lamp',
    from: 'Bob <bob@post.example>',
    to: ['ada@post.example'],
    date: at(5),
    imapRelayRewritesId: true,
    ...more,
  }
}

/**
 * Returns the ids new to this device. An empty list therefore means that the record was merged or
 * was already there.
 */
const write = (email: object, folder = 'Sent') =>
  opened.mail.setEmails([{ email: { ...email }, folders: [folder] }])

const threadsOf = (...ids: readonly string[]) => ids.map(id => opened.mail.getEmail(id)?.threadId)

test.each(['alone', 'listed before'])("merges a sent message with the provider's copy (%s)", order => {
  const blindCopies = ['Eve <eve@post.example>']
  write(sent({ textBody: 'We need oil', threadId: 'imap-thread:v2:x:composer', bcc: blindCopies }))
  // Here the copy first arrives without a Message-ID and stays a row of its own. The later read
  // brings the id, and then two existing rows have to become one.
  if (order === 'listed before') {
    write(providerCopy({ messageId: null, threadId: 'imap-thread:v2:x:composer', bcc: [] }))
    expect(opened.mail.queryEmails()).toHaveLength(2)
  }
  const contacts = opened.mail.topContacts()
  // The copy has no Bcc, however often it is read.
  for (let read = 0; read < 2; read++)
    expect(write(providerCopy({ messageId: SEND_ID.slice(1, -1), bcc: [] }))).toEqual([])
  expect(opened.mail.queryEmails()).toHaveLength(1)
  // The row takes the provider's id but keeps what only the device knew: the conversation, the
  // text and the Bcc. The copy's empty snippet does not replace the stored one.
  expect(opened.mail.getEmail('imap:sent:1')).toMatchObject({
    threadId: 'imap-thread:v2:x:composer',
    snippet: 'We need oil',
    textBody: 'We need oil',
    bcc: blindCopies,
  })
  // One hit under the new id shows that the search entry moved along and left none under the old
  // id.
  expect(opened.values('SELECT email_id FROM email_fts WHERE email_fts MATCH ?', 'need')).toEqual([
    'imap:sent:1',
  ])
  // The merge is no new message, so its people are not counted again.
  expect(opened.mail.topContacts()).toEqual(contacts)
})

test('recognises a copy with another Message-ID by subject, recipients and time', () => {
  write(sent({ localSmtpSentIdProvisional: true }))
  const rewritten = { messageId: '<rewritten@relay.example>' }
  // Each differs in one point from a copy that would match: subject, an added recipient, eleven
  // minutes instead of at most ten or so, or the account.
  const others = [
    { subject: 'Oil for the lamps' },
    { to: ['bob@post.example', 'eve@post.example'] },
    { date: at(11) },
    { accountId: 'imap-eve@post.example' },
  ]
  for (const [index, more] of others.entries()) {
    write(providerCopy({ ...rewritten, id: `imap:other:${index}`, ...more }))
  }
  // Everything matches except the folder, and a message in the inbox is not taken for the sent
  // copy.
  write(providerCopy({ ...rewritten, id: 'imap:elsewhere' }), 'INBOX')
  expect(opened.mail.getEmail(SEND_ID)).not.toBeNull()
  // Nine minutes early is still near enough, and the additional Bcc does not count as a difference
  // in recipients.
  expect(write(providerCopy({ ...rewritten, date: at(-9), bcc: ['eve@post.example'] }))).toEqual([])
  expect(opened.mail.getEmail(SEND_ID)).toBeNull()
})

test('the same Message-ID in another account stays a separate message', () => {
  write(sent())
  // Only the account and the row id differ, so a lookup by Message-ID alone would merge the two.
  write(providerCopy({ accountId: 'imap-bob@post.example' }))
  expect(opened.mail.queryEmails()).toHaveLength(2)
})

test('a reply joins the conversation of its nearest known ancestor', () => {
  write({ ...sent(), messageId: '1@post.example', id: 'imap:1', threadId: 'imap-thread:v2:x:one' })
  write({ ...sent(), messageId: '<2@post.example>', id: 'imap:2', threadId: 'imap-thread:v2:x:two' })
  // Listed from the oldest to the nearest. The nearest, 3, is not stored, so 2 decides, although 1
  // is known too.
  const references = ['<0@post.example>', '<1@post.example>', '<2@post.example>', '<3@post.example>']
  write(answer({ references, imapRelayRewritesId: undefined }))
  expect(threadsOf('imap:inbox:7')).toEqual(['imap-thread:v2:x:two'])
  // The record again carries the thread id computed from its own references. Writing it must not
  // take the stored message out of the conversation it joined.
  write(answer({ references, subject: 'Now read' }))
  expect(threadsOf('imap:inbox:7')).toEqual(['imap-thread:v2:x:two'])
})

test('replies that name only the message before them join in any order, unless the user has acted on them', () => {
  const chain = ['<1@post.example>', '<2@post.example>', '<3@post.example>', '<4@post.example>']
  const mailOf = (index: number) => {
    // For index 0 the parent is undefined, which makes that message the root.
    const [messageId, inReplyTo] = [chain[index], chain[index - 1]]
    const threadId = imapRfcThreadId(ACCOUNT, [], inReplyTo, messageId)
    return { id: `imap:${index}`, accountId: ACCOUNT, messageId, inReplyTo, threadId, date: at(index) }
  }
  const ids = chain.map((_, index) => `imap:${index}`)
  const root = mailOf(0).threadId
  // Written from the last to the first, so each parent arrives when its reply is already stored
  // and has to pull it in.
  opened.mail.setEmails([3, 2, 1, 0].map(mailOf))
  expect(threadsOf(...ids)).toEqual(Array(4).fill(root))

  // Bears the Message-ID of the root but claims another parent. It must not drag the stored
  // conversation into its own thread.
  const forged = { ...mailOf(0), id: 'imap:forged', threadId: imapRfcThreadId(ACCOUNT, [], '<x@y>', null) }
  write(forged)
  expect(threadsOf('imap:0')).toEqual([root])

  for (const id of ids) opened.mail.deleteEmail(id)
  write(mailOf(3))
  const [alone = ''] = threadsOf('imap:3')
  // The queued archive names the thread by its id. If message 3 moved to another thread when its
  // parent arrives, the change would no longer cover it.
  opened.insert('op_queue', queuedChange('thread-archive', {}, { account_id: ACCOUNT, thread_id: alone }))
  write(mailOf(2))
  expect(threadsOf('imap:3')).toEqual([alone])
})

test('where the relay rewrites Message-IDs, subject and address identify the parent', () => {
  write(sent())
  // Same subject and recipients, one minute later and in another conversation. The answer is still
  // expected to join the first message.
  write(sent({ id: 'other', messageId: '<vedovud.other>', threadId: 'imap-thread:v2:x:other', date: at(1) }))
  const own = answer().threadId
  // Each misses one condition: the relay flag, a sender who was a recipient, the same base
  // subject, or a date near enough, here 31 days. Separate references keep the last three out of
  // each other's threads.
  const strangers = [
    { id: 'imap:1', imapRelayRewritesId: undefined },
    { id: 'imap:2', from: 'eve@post.example', references: ['<2@relay.example>'] },
    { id: 'imap:3', subject: 'Re: Oil', references: ['<3@relay.example>'] },
    { id: 'imap:4', date: at(31 * 24 * 60), references: ['<4@relay.example>'] },
  ]
  for (const more of strangers) write(answer(more), 'INBOX')
  expect(threadsOf('imap:1')).toEqual([own])
  // It has the same Message-ID and references as the answer written next, and would otherwise have
  // a say in where that one goes.
  opened.mail.deleteEmail('imap:1')
  write(answer(), 'INBOX')
  const [conversation, joined, ...others] = threadsOf(SEND_ID, 'imap:inbox:7', 'imap:2', 'imap:3', 'imap:4')
  expect(joined).toBe(conversation)
  expect(others).not.toContain(conversation)
})

test('a reply that was stored before its parent joins it later', () => {
  write(answer(), 'INBOX')
  write(answer({ id: 'imap:8', messageId: '<second@post.example>', date: at(9) }), 'INBOX')
  // This reply names a parent that is stored as imap:10, so it already belongs somewhere and must
  // not be pulled by subject.
  const known = { references: ['<known@post.example>'], id: 'imap:9' }
  write(answer(known), 'INBOX')
  write(
    { ...answer({ id: 'imap:10', references: [] }), messageId: '<known@post.example>', date: at(-60) },
    'INBOX',
  )
  write(answer({ references: ['<other@relay.example>'], id: 'imap:11' }), 'INBOX')
  const [putOff = ''] = threadsOf('imap:11')
  // The user has put this thread off. Moving its message elsewhere would separate it from the
  // snooze, which is stored under the thread id.
  opened.insert('thread_snooze', { account_id: ACCOUNT, thread_id: putOff, state: 'snoozed', updated_at: 1 })
  const before = threadsOf('imap:9', 'imap:11')
  write(providerCopy({ imapRelayRewritesId: true }))
  const [conversation, ...answers] = threadsOf('imap:sent:1', 'imap:inbox:7', 'imap:8')
  expect(answers).toEqual([conversation, conversation])
  expect(threadsOf('imap:9', 'imap:11')).toEqual(before)
})

// Both messages go to the inbox, so the folder does not tell who sent the first one; only its From
// address does. Either order of arrival must give the same result.
test.each([
  { from: 'ada@post.example', first: 'message', isJoined: true },
  { from: 'ada@post.example', first: 'answer', isJoined: true },
  { from: 'eve@post.example', first: 'message', isJoined: false },
  { from: 'eve@post.example', first: 'answer', isJoined: false },
])(
  'a reply joins only a message that the user has sent: from $from, the $first first',
  ({ from, first, isJoined }) => {
    const emails = [providerCopy({ from, imapRelayRewritesId: true }), answer()]
    for (const email of first === 'message' ? emails : emails.toReversed()) write(email, 'INBOX')
    const [conversation, ofAnswer] = threadsOf('imap:sent:1', 'imap:inbox:7')
    expect(ofAnswer === conversation).toBe(isJoined)
  },
)

// Covers stacked prefixes in several languages, counters such as [2], a full-width colon, and runs
// of white space, which become one space. "Really:" only begins like a prefix and stays. A null
// subject and a bare prefix both give an empty string.
test.each([
  ['Re: AW: Fwd: Oil', 'oil'],
  ['RE[2]: sv (3) : Oil  for\tall', 'oil for all'],
  ['回复：转发: 油', '油'],
  ['Réf : TR: oil', 'oil'],
  ['R: Odp: ENC: oil', 'oil'],
  ['Really: oil', 'really: oil'],
  ['Re:', ''],
  [null, ''],
])('%s and its replies have the base subject "%s"', (subject, expected) => {
  expect(baseSubject(subject)).toBe(expected)
})
