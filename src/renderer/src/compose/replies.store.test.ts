/*
 * Delivers raw mails through the IMAP test support and reads them back, so the reply builders work
 * on parsed rows and not on hand-written objects. Each case pairs the headers of one message with
 * the recipients and threading ids expected from it. The computed ids then go into an answer,
 * which must land in the same conversation as the question.
 */
import { expect, test } from 'vitest'
import { openImap } from '#tests/support/mail-servers/open-imap.ts'
import { rawMail } from '#tests/support/mail-servers/raw-mail.ts'
import { buildRfcReplyHeaders } from './reply-headers.ts'
import { buildReplyRecipients } from './reply-recipients.ts'

const CASES = [
  {
    name: 'the own address in To and Cc',
    headers: [
      'From: Ben <ben@x.test>',
      'To: ME@x.test, cy@x.test',
      'Cc: me@x.test, cy@x.test',
      'Message-ID: <a@x.test>',
    ],
    reply: ['Ben <ben@x.test>'],
    replyAll: { to: ['Ben <ben@x.test>', 'cy@x.test'], cc: ['cy@x.test'] },
    threading: { inReplyTo: '<a@x.test>', references: ['<a@x.test>'] },
  },
  {
    name: 'two people in Reply-To, of whom one is in To',
    headers: [
      'From: list@x.test',
      'Reply-To: cy@x.test, Di <di@x.test>',
      'To: ed@x.test, cy@x.test',
      'Message-ID: <b@x.test>',
      'References: <root@x.test> <b@x.test>',
    ],
    reply: ['cy@x.test', 'Di <di@x.test>'],
    replyAll: { to: ['Di <di@x.test>', 'ed@x.test', 'cy@x.test'], cc: [] },
    threading: { inReplyTo: '<b@x.test>', references: ['<root@x.test>', '<b@x.test>'] },
  },
  {
    name: 'an unquoted comma in the name',
    headers: ['From: Lovelace, Ada <ada@x.test>', 'To: me@x.test', 'Message-ID: <c@x.test>'],
    reply: ['"Lovelace, Ada" <ada@x.test>'],
    replyAll: { to: ['"Lovelace, Ada" <ada@x.test>'], cc: [] },
    threading: { inReplyTo: '<c@x.test>', references: ['<c@x.test>'] },
  },
  {
    name: 'an unquoted at sign in a name',
    headers: ['From: cy@x.test', 'To: Sales @ Shop <shop@x.test>, me@x.test', 'Message-ID: <d@x.test>'],
    reply: ['cy@x.test'],
    replyAll: { to: ['cy@x.test', '"Sales @ Shop" <shop@x.test>'], cc: [] },
    threading: { inReplyTo: '<d@x.test>', references: ['<d@x.test>'] },
  },
  {
    name: 'the user as sender, and a placeholder for an id',
    headers: ['From: me@x.test', 'To: ben@x.test', 'Message-ID: <null>', 'References: <root@x.test>'],
    reply: ['me@x.test'],
    replyAll: { to: ['ben@x.test'], cc: [] },
    threading: { inReplyTo: null, references: ['<root@x.test>'] },
  },
]

test.each(CASES)(
  'the answer to a message with $name reaches its people and joins its conversation',
  async expected => {
    const { imap, deliver } = await openImap()
    const originId = await deliver(rawMail(...expected.headers, 'Subject: Question', '', 'Well?'))
    const [origin] = await imap.thread(originId, 'INBOX')
    if (!origin?.threadId) throw new Error('The message has no conversation')

    // The capital differs from the headers, so the own address must be recognised whatever its
    // case.
    const request = { origin, selfAddrs: ['Me@x.test'] }
    expect(buildReplyRecipients({ ...request, mode: 'reply' })).toEqual({
      to: expected.reply,
      cc: [],
      bcc: [],
    })
    expect(buildReplyRecipients({ ...request, mode: 'replyAll' })).toEqual({ ...expected.replyAll, bcc: [] })
    const { inReplyTo, references } = buildRfcReplyHeaders(origin)
    expect({ inReplyTo, references }).toEqual(expected.threading)

    const threading = [
      `References: ${references.join(' ')}`,
      ...(inReplyTo ? [`In-Reply-To: ${inReplyTo}`] : []),
    ]
    await deliver(rawMail('Message-ID: <answer@x.test>', ...threading, 'Subject: Answer', '', 'Yes'), {
      folder: 'Sent',
    })
    const subjects = (await imap.thread(origin.threadId)).map(({ subject }) => subject)
    // Sorted, so the order within the conversation does not matter.
    expect(subjects.toSorted()).toEqual(['Answer', 'Question'])
  },
)
