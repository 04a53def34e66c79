/*
 * Checks how messages, recipients, attachments and invitations from the backend become records
 * when fields are absent, odd or differently named. The first test sends a whole page through the
 * mail API with a planned backend answer, and the others call the parsers directly. Since
 * toMatchObject ignores extra fields, a field that must be absent is checked separately with
 * not.toHaveProperty.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { parseCalendarInvitation, parseCalendarInviteImportTarget } from './invitation.ts'
import { markUnreadUntrusted, parseAttachment, parseEmail, parseEmailDetail } from './message.ts'
import { readDate, readDraft, readUnread } from './message-fields.ts'
import { contactToString, readRecipients, toStringList } from './recipients.ts'

/**
 * Each odd value is put into all of these fields at once, so a field that the parsers newly read
 * should be added here.
 */
const FIELDS = [
  ...['account_id', 'thread_id', 'subject', 'snippet', 'from', 'to', 'cc', 'bcc', 'recipients', 'metadata'],
  ...['timestamp', 'date', 'unread', 'is_starred', 'is_draft', 'has_attachments', 'attachments', 'labelIds'],
  ...[
    'labels',
    'folder_id',
    'message_id',
    'references',
    'provider_category',
    'calendar_invitation',
    'html_body',
  ],
]
const ODD_VALUES = [null, true, -1, 1e20, '', 'text', [], [[[]]], [null, 5, {}], {}, { email: {}, name: [] }]

// One unreadable message must neither fail the page nor slow it down, so the page mixes odd
// messages with good ones.
test('malicious messages do not affect the rest of their page', async () => {
  const { api, mail, backend } = await openMailApi()
  const { accountId } = mail.of('gmail')
  // The comma inside each quoted name must not split a recipient, and the length makes a splitter
  // with quadratic cost exceed the time limit below.
  const many = Array.from({ length: 10_000 }, (_, index) => `"Last, First" <p${index}@mail.example>`).join(
    ', ',
  )
  // The timestamp 1e20 lies beyond the largest Date, so the date text is used instead. The 5,000
  // nested arrays would exhaust the stack of a reader that recurses without a limit.
  const hostile = [
    ...ODD_VALUES.map((value, index) => ({
      id: `odd ${index}`,
      ...Object.fromEntries(FIELDS.map(name => [name, value])),
    })),
    { id: 'many', to: many },
    { id: 'late', timestamp: 1e20, date: 'Yesterday' },
    { id: 'files', attachments: 'a.pdf' },
    { id: 'deep', from: JSON.parse('['.repeat(5000) + ']'.repeat(5000)) },
  ]
  // The four entries after the hostile ones have no usable id and are dropped. Converting {
  // toString: 1 } to text would throw, and "last" shows that reading goes on after it.
  const emails = [...hostile, 5, 'text', {}, { id: { toString: 1 } }, { id: 'last', subject: 'Here' }]
  const answer = json({ status: 0, emails, threads: { a: 5, b: { message_count: '7' } }, total: 'many' })
  backend.faults.plan('POST /api/vu-zodar/mailbox/emails/sync', { answer })
  // Counts the CPU time of this thread in microseconds, so waiting for the backend does not
  // matter. The limit is 2,000 milliseconds.
  const start = process.threadCpuUsage()
  const page = await api.listEmails({ accountId })
  expect(process.threadCpuUsage(start).user / 1000).toBeLessThan(2000)

  expect(page.emails.map(({ id }) => id)).toEqual([...hostile.map(({ id }) => id), 'last'])
  const found = new Map(page.emails.map(email => [email.id, email]))
  expect(found.get('many')?.to).toHaveLength(10_000)
  expect(found.get('late')?.date).toBe('Yesterday')
  expect(found.get('files')).not.toHaveProperty('attachments')
  // Texts are not accepted as counts: both "many" and "7" become 0. The thread takes its id from
  // its key.
  expect(page).toMatchObject({ total: 0, threads: { b: { threadId: 'b', messageCount: 0 } } })
  // Parsed messages can be parsed again, because the names in camel case are read too.
  for (const email of page.emails) expect(parseEmailDetail(email)).toMatchObject({ id: email.id })
})

// The cache keeps its value for an absent field and clears it for null, so mixing them up would
// lose or preserve the wrong data.
test('absent, null and empty are distinguished', () => {
  const sent = {
    id: 'a',
    draft_id: null,
    message_id: '',
    provider_category: '',
    has_attachments: false,
    attachments: [],
  }
  const email = parseEmail(sent, 'gmail-a')
  expect(email).toMatchObject({ draftId: null, messageId: '', hasAttachments: false, attachments: [] })
  // The category was sent, but an empty one counts as absent, unlike the empty message id above.
  for (const field of ['inReplyTo', 'to', 'providerCategory', 'labelIds', 'platform'])
    expect(email).not.toHaveProperty(field)
  expect(parseEmail({ id: 'a' })).not.toHaveProperty('hasAttachments')
})

test('an HTML body without content does not hide the text', () => {
  const bodyOf = (html_body: string, text_body: string) =>
    parseEmailDetail({ id: 'a', html_body, text_body })?.htmlBody
  // The title, the style sheet, the non-breaking space and the line break do not count as content.
  const blankPage =
    '<html><head><title>Scan</title><style>p { margin: 0 }</style></head><body><p>&nbsp;<br></p></body></html>'
  // Blank HTML gives way only to a text with content. When the text is blank too, the HTML stays.
  for (const blank of ['\r\n', blankPage])
    expect([bodyOf(blank, 'Hello'), bodyOf(blank, ' ')]).toEqual([null, blank])
  // An image alone is content, and so is the "&" between two comments, which would vanish if both
  // were removed as one.
  for (const shown of ['<p>Hi', '<p><img src="cid:a">', '<!-- a --> & <!-- b -->'])
    expect(bodyOf(shown, 'Hello')).toBe(shown)
})

test('the cache keeps the read state of a message that is listed with its thread', () => {
  // The second message has no read state and therefore counts as read. Only unread ones get the
  // mark.
  const members = [{ id: 'a', unread: true }, { id: 'b' }].map(member => parseEmail(member))
  const marked = members.flatMap(member => (member ? markUnreadUntrusted(member) : []))
  expect(marked.map(({ unread, unreadUntrusted }) => [unread, unreadUntrusted])).toEqual([
    [true, true],
    [false, undefined],
  ])
})

test('fields are found under the names and formats of every provider', () => {
  // In the third record, unread is present but null, so is_read is not consulted and the message
  // counts as read.
  expect(
    [{ isRead: false }, { unread: false, is_unread: true }, { unread: null, is_read: false }, {}].map(
      readUnread,
    ),
  ).toEqual([true, false, false, false])
  const iso = '2026-05-20T08:00:00Z'
  // Zero is a real time and must not be skipped as missing. A date without a zone is taken as UTC,
  // and unreadable text passes through unchanged.
  expect(
    [
      { timestamp: 0 },
      { timestamp: '1000' },
      { receivedDateTime: iso },
      { date: '2026-05-20T08:00:00' },
      { received_at: 'x' },
      {},
    ].map(readDate),
  ).toEqual([
    '1970-01-01T00:00:00.000Z',
    '1970-01-01T00:00:01.000Z',
    iso,
    '2026-05-20T08:00:00.000Z',
    'x',
    '',
  ])
  // Labels match in any letter case, but label ids only as "DRAFT". The number 1 is not accepted
  // as true.
  expect(
    [{ labels: ['Drafts'] }, { labelIds: ['draft'] }, { label_ids: ['DRAFT'] }, { is_draft: 1 }].map(
      readDraft,
    ),
  ).toEqual([true, false, true, false])
  // The empty "to" list does not end the search, so the typed list is read next.
  const typed = {
    to: [],
    recipients: [
      { type: 'TO', email: 'a@x.example', name: 'Lee, Ann' },
      { type: 'cc', email: 'b' },
    ],
  }
  expect(readRecipients(typed, 'to')).toEqual(['"Lee, Ann" <a@x.example>'])
  expect(readRecipients({ metadata: { cc: 'Lee, Ann <a@x.example>; b@x.example' } }, 'cc')).toEqual([
    '"Lee, Ann" <a@x.example>',
    'b@x.example',
  ])
  // Each of these is one recipient despite its commas and extra "@" signs, whereas the entry added
  // below names two people.
  const single = [
    'Ann',
    'Ann @ Shop, Inc <a@x.example>',
    'Jane @Acme, Ltd <f@x.example>',
    "'d@x.example' via Sales, EMEA <e@x.example>",
  ]
  expect(readRecipients({ to: [...single, 'b@x.example, Cy <c@x.example>'] }, 'to')).toEqual([
    ...single,
    'b@x.example',
    'Cy <c@x.example>',
  ])
  const contacts = [
    { address: 'a@x.example' },
    { name: 'A@x.example', email: 'a@x.example' },
    { name: 'Ann' },
    null,
    7,
  ]
  // A name that repeats the address, regardless of letter case, is left out.
  expect(contacts.map(contactToString)).toEqual(['a@x.example', 'a@x.example', 'Ann', '', '7'])
  const atOutlook = { emailAddress: { name: 'Ann', address: 'a@x.example' } }
  expect(parseEmail({ id: 'a', from: atOutlook, to: [atOutlook], reply_to: [atOutlook] })).toMatchObject({
    from: 'Ann <a@x.example>',
    to: ['Ann <a@x.example>'],
    replyTo: 'Ann <a@x.example>',
  })
  // A name in parentheses moves to the front for a single address, but a text with several
  // addresses stays as sent.
  const replyTo = 'a@x.example (Ann), b@x.example (Ben)'
  const byServer = { id: 'a', from: 'root@x.example (Cron Daemon)', reply_to: replyTo }
  expect(parseEmail(byServer)).toMatchObject({ from: 'Cron Daemon <root@x.example>', replyTo })
  // A text of commas gives an empty list, while an empty text or list gives undefined, as if
  // nothing was sent.
  expect(['a, , b ,c ', ' , ', '', []].map(toStringList)).toEqual([['a', 'b', 'c'], [], undefined, undefined])
  expect(parseAttachment({ orvisto_file_id: 'f' })).toMatchObject({
    mimeType: 'application/octet-stream',
    orvistoFileId: 'f',
    contentId: null,
  })
})

test('an invitation is read regardless of letter case, and unknown words get harmless values', () => {
  // The attendee without an address and the one sent as plain text are dropped. The status
  // "delegated" becomes "NEEDS-ACTION".
  const sent = {
    uid: 'u',
    method: 'cancel',
    recurrence: 'WEEKLY',
    user_response_status: 'perhaps',
    calendar_copy_added: 1,
    event_id: '',
    attendees: [{ email: '' }, { email: 'a@x.example', status: 'delegated' }, 'b'],
  }
  const invitation = parseCalendarInvitation(sent)
  expect(invitation).toMatchObject({
    method: 'CANCEL',
    recurrence: 'weekly',
    userResponseStatus: null,
    eventId: null,
    timezone: 'UTC',
    attendees: [{ email: 'a@x.example', status: 'NEEDS-ACTION' }],
  })
  expect(invitation).not.toHaveProperty('calendarCopyAdded')
  // An unknown method falls back to "REQUEST", but an invitation without a uid is rejected.
  expect(parseCalendarInvitation({ uid: 'u', method: 'SHRED' })?.method).toBe('REQUEST')
  expect(parseCalendarInvitation({ method: 'REQUEST' })).toBeNull()

  const target = { platform: 'google', account_email: ' a@x.example ' }
  expect(parseCalendarInviteImportTarget(target)).toEqual({
    platform: 'google',
    accountEmail: 'a@x.example',
    label: 'Google Calendar (a@x.example)',
  })
  expect(parseCalendarInviteImportTarget({ ...target, platform: 'caldav' })).toBeNull()
})

// Berlin is two hours ahead of UTC in May, so 09:00 becomes 07:00Z. An offset in the time itself
// wins over the zone, and an all-day event keeps its date instead of moving to the previous
// evening.
test.each([
  ['Europe/Berlin', false, '2027-05-03T09:00:00', '2027-05-03T07:00:00.000Z'],
  ['W. Europe Standard Time', false, '2027-05-03T09:00:00.0000000', '2027-05-03T07:00:00.000Z'],
  [undefined, false, '2027-05-03 09:00:00', '2027-05-03T09:00:00.000Z'],
  ['Europe/Berlin', false, '2027-05-03T09:00:00+09:00', '2027-05-03T09:00:00+09:00'],
  ['Europe/Berlin', true, '2027-05-03T00:00:00', '2027-05-03T00:00:00.000Z'],
])('in zone %s (all day: %s) a meeting at %s begins at %s', (timezone, isAllDay, sent, startTime) => {
  const invitation = { uid: 'u', timezone, is_all_day: isAllDay, start_time: sent }
  expect(parseCalendarInvitation(invitation)).toMatchObject({ startTime, endTime: '' })
})

// The start of the account id decides how the preview is read.
test('the preview of Gmail is read as HTML, and that of others as text', () => {
  const snippet = 'Don&#39;t write &lt;br&gt; &amp; go'
  const previewAt = (accountId: string) => parseEmail({ id: 'a', snippet }, accountId)?.snippet
  expect(previewAt('gmail-a@x.example')).toBe("Don't write <br> & go")
  expect(previewAt('outlook-a@x.example')).toBe(snippet)
})

// The typed list still supplies "to", so the emptied list must not override it. An emptied "cc"
// appears only for a draft read with parseEmailDetail, and "bcc" was never sent.
test('only a complete draft reports that all recipients were removed', () => {
  const message = { id: 'a', to: [], cc: [], recipients: [{ type: 'to', email: 'ann@x.example' }] }
  const draft = { ...message, is_draft: true }
  const recipients = [parseEmailDetail(draft), parseEmailDetail(message), parseEmail(draft)].map(email => [
    email?.to,
    email?.cc,
    email?.bcc,
  ])
  expect(recipients).toEqual([
    [['ann@x.example'], [], undefined],
    [['ann@x.example'], undefined, undefined],
    [['ann@x.example'], undefined, undefined],
  ])
})
