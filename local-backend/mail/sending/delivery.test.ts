/*
 * Sends mail through the API of a test backend and checks what reaches the sample mailboxes:
 * copies, bounces and answers. A shared helper starts the delivery and notes the position of the
 * change feed, so that arrivals are read from later changes only. Copies and bounces are expected
 * as soon as a send returns, while answers come from a timer and have to be waited for. The last
 * test works on the mailboxes directly, without a backend.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { watchSockets } from '#tests/support/watch-sockets.ts'
import { SAMPLE_ALIAS } from '../../sample/identities.ts'
import { PRIYA } from '../../sample/recent/people.ts'
import { createSampleData } from '../../sample/sample-data.ts'
import { sessions } from '../../sessions.ts'
import { ancestorsOf } from '../email-record.ts'
import type { Mailbox } from '../mailbox.ts'
import { Mailboxes } from '../mailboxes.ts'
import { type DeliveryOptions, startDelivery } from './delivery.ts'
import { outlookSends } from './outlook-sends.ts'

/**
 * With 'off' the delivery options stay unset, and `deliver` returns at once. Otherwise answers are
 * due after 0 ms instead of 20 seconds, unless a test gives its own delay.
 */
const openDelivery = async (options?: DeliveryOptions | 'off') => {
  const { api, backend, mail } = await openMailApi({ messagesPerMailbox: 0, isLifelike: true })
  if (options !== 'off') startDelivery(backend.store, { answerDelayMs: 0, ...options })
  const start = mail.position
  const write = ({ accountId, owner }: Mailbox, given: Partial<ComposeEmailData>) =>
    composeData({ accountId, accountEmail: owner.address, ...given })
  const send = (from: Mailbox, given: Partial<ComposeEmailData>) => api.sendEmail(write(from, given))
  /** Lists the mail that has arrived since the start, the oldest first. */
  const arrivals = (box: Mailbox) =>
    (mail.since(start) ?? []).flatMap(change =>
      change.mailbox === box &&
      'message' in change &&
      change.message.folderIds.includes(box.folderId('inbox'))
        ? change.message
        : [],
    )
  const boxes = { gmail: mail.of('gmail'), outlook: mail.of('outlook'), imap: mail.of('imap') }
  return { api, backend, write, send, arrivals, ...boxes }
}

test('a send reaches nobody until delivery is started', async () => {
  const { send, arrivals, gmail, outlook } = await openDelivery('off')
  await send(gmail, { to: [outlook.owner.address, 'ada@outside.test'] })
  // The outside address brings no bounce either, because bounces are part of the delivery.
  expect([gmail, outlook].flatMap(arrivals)).toEqual([])
})

test('each mailbox gets one unread copy without the blind copies, also when the send is repeated', async () => {
  const { send, arrivals, gmail, outlook, imap } = await openDelivery()
  // The Gmail mailbox is addressed twice, by its own address in capitals and by the alias, and
  // must still get one copy. The IMAP mailbox is reached only as a blind copy.
  const message = {
    to: [gmail.owner.address.toUpperCase(), 'nobody@else.example'],
    cc: [SAMPLE_ALIAS.address],
    bcc: [imap.owner.address],
    clientSendId: 'first',
  }
  await send(outlook, message)
  // The same `clientSendId` marks this as a repetition. A second copy would fail below, since
  // `toMatchObject` also compares the length of an array.
  await send(outlook, message)

  const sent = outlook.messages[0]
  for (const box of [gmail, imap]) {
    expect(arrivals(box)).toMatchObject([
      { messageId: sent?.messageId, written: sent?.written, unread: true },
    ])
    expect(arrivals(box)[0]?.bcc).toBeUndefined()
  }
  // An unknown address that ends in ".example" counts as a person of the sample, not as an outside
  // address, so it is dropped without a bounce to the sender.
  expect(arrivals(outlook)).toEqual([])
})

test('Gmail stores mail to oneself as one message, and a recipient who is added later gets all references', async () => {
  const { send, arrivals, gmail, outlook } = await openDelivery()
  const { messageId: id } = await send(gmail, { to: [SAMPLE_ALIAS.address] })
  const [first] = arrivals(gmail)
  // The stored message has the same Message-ID as the arriving one, so it gets the inbox label in
  // addition and keeps its id.
  expect(first).toMatchObject({ id, folderIds: ['SENT', 'INBOX'] })

  await send(gmail, { to: [outlook.owner.address], replyToMessageId: id })
  // Outlook never had the first message, so the reference has to travel with the reply.
  expect(arrivals(outlook).map(ancestorsOf)).toEqual([[first?.messageId]])
})

test.for([
  ['copy with another id', 1],
  ['copy with the same id', 1],
  ['bounce', 0],
  ['silence', 0],
] as const)('an Outlook draft that ends in %s arrives %i times', async ([outcome, count]) => {
  const { api, backend, write, send, arrivals, gmail, outlook } = await openDelivery()
  // The outcome has to be set before the send that it decides. The count is that of the
  // recipient's copies.
  backend.store.of(outlookSends).outcome = outcome
  const to = [gmail.owner.address]
  const { draftId } = await api.upsertDraft(write(outlook, { to }))
  await send(outlook, { to, draftId })
  expect(arrivals(gmail)).toHaveLength(count)
})

test('an outside address bounces in the conversation of its mail, and no socket is opened for it', async () => {
  const { backend, send, arrivals, gmail, outlook } = await openDelivery()
  const sockets = watchSockets()
  // Neither "example.com" nor "mail.example.org" ends in ".example", so both are outside and share
  // one bounce. The third recipient must get the mail all the same.
  const to = ['ada@example.com', 'ben@mail.example.org', outlook.owner.address]
  const { messageId: id } = await send(gmail, { to })

  expect(arrivals(gmail)).toMatchObject([
    {
      subject: 'Undeliverable: Plans',
      threadId: gmail.find(id)?.threadId,
      snippet:
        'Sample mail never leaves this computer. It was not delivered to ada@example.com, ben@mail.example.org.',
    },
  ])
  expect(arrivals(outlook)).toHaveLength(1)
  // The only connection is that of the request to send.
  expect([sockets.countOpened(), sockets.listOpenPorts()]).toEqual([1, [backend.port]])
})

test('mail that the IMAP server refuses bounces', async () => {
  const address = 'mara@ellison-home.example'
  const append = () => Promise.reject(new Error('Over quota'))
  // An address given as `imapInbox` is left out when the sample mailboxes are searched, so only
  // `append` could take this mail. Its rejection becomes the reason in the bounce.
  const { send, arrivals, gmail, imap } = await openDelivery({ imapInbox: { address, append } })
  await send(gmail, { to: [address] })
  expect(arrivals(gmail)).toMatchObject([{ snippet: expect.stringContaining('Over quota') }])
  expect(arrivals(imap)).toEqual([])
})

test('a correspondent answers each conversation once with a quote, but not the answer to an invitation', async () => {
  const { backend, send, arrivals, gmail } = await openDelivery()
  const invitation = gmail.messages.find(message => message.invitation)
  // Mail marked as automatic gets no answer. If this acceptance got one, it would appear among the
  // arrivals checked below.
  const accepted = await fetch(`${backend.origins.default}/api/vu-zodar/respond-calendar-invite`, {
    method: 'POST',
    headers: {
      cookie: `session_id=${backend.store.of(sessions).open()}`,
      'content-type': 'application/json',
    },
    body: JSON.stringify({ email_id: invitation?.id, platform: 'gmail', response: 'ACCEPTED' }),
  })
  expect(accepted.ok).toBe(true)

  // The first recipient has never written to the user, so the answer has to come from the second.
  const to = ['nobody@else.example', PRIYA.address]
  const { messageId: id } = await send(gmail, { to, body: '<p>See you on <b>Monday</b></p>' })
  // Even a delay of 0 ms goes through `setTimeout`, so the answer can arrive after the send has
  // returned.
  const answer = await waitFor('the answer', () => arrivals(gmail)[0])
  expect(answer).toMatchObject({ from: PRIYA, threadId: gmail.find(id)?.threadId })
  expect(answer.written?.html).toMatch(
    /Mara Ellison wrote:<br><blockquote type="cite"><p>See you on <b>Monday/,
  )
  expect(answer.written?.text).toMatch(/^Hi Mara,.+\nPriya\n\nOn .+ wrote:\n> See you on Monday$/s)

  // This belongs to the conversation that is already answered, which is recognized by its first
  // reference. The next mail has no references and begins a conversation of its own.
  await send(gmail, { to, subject: 'Re: Plans', replyToMessageId: answer.id })
  await send(gmail, { to, subject: 'Lunch' })
  await waitFor('the next answer', () => arrivals(gmail).length > 1)
  // An answer to the second mail would have been planned before that to "Lunch", and would show up
  // here as another "Re: Plans".
  expect(arrivals(gmail).map(({ subject }) => subject)).toEqual(['Re: Plans', 'Re: Lunch'])
})

test('new mail has unique ids, even in two Outlook mailboxes that were opened at the same moment', () => {
  // The clock stands still, so both mailboxes open in the same millisecond, and ids made from the
  // time alone would collide.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const sample = createSampleData({ messagesPerMailbox: 0, hasSharedMailbox: true })
  const [own, shared] = new Mailboxes(sample.mailboxes()).all.filter(({ provider }) => provider === 'outlook')
  expect(own?.deliver().id).not.toBe(shared?.deliver().id)
})
