/*
 * Runs `appendSent` and `findProviderSentCopy` through an opened IMAP session. Where the folder's
 * real contents matter, mail is delivered to a server first and the tests look at what the folder
 * then holds. Where a particular answer matters, such as a search that returns everything or a
 * full mailbox, a scripted server replies to commands by pattern.
 */
import { expect, test } from 'vitest'
import { damageMail } from '#tests/support/mail-servers/damage-mail.ts'
import { openImap, openScriptedImap } from '#tests/support/mail-servers/open-imap.ts'
import { rawMail } from '#tests/support/mail-servers/raw-mail.ts'

const SENT_AT = new Date('2024-03-05T09:00:00Z')

test('a repeated send files one copy, marked as read, and updates the folder counts', async () => {
  const { imap, deliver } = await openImap()
  // The server's search ignores letter case.
  await deliver(rawMail('Message-ID: <ONE@mail.test>', '', 'Another'), { folder: 'Sent', flags: ['\\Seen'] })
  // Differs from the delivered id in letter case alone. The search reports that mail as a hit, yet
  // the result must be 'appended', so a hit has to be compared exactly before it counts as the
  // copy.
  const raw = rawMail('Message-ID: <one@mail.test>', '', 'Hello')
  // Both calls start before either upload ends, so the second gets the promise of the first and
  // with it the same 'appended'. The entry is gone once that promise settles, so the later call
  // searches the folder and finds the copy.
  const together = [1, 2].map(() => imap.appendSent(raw, '<one@mail.test>'))
  expect(await Promise.all(together)).toEqual(['appended', 'appended'])
  expect(await imap.appendSent(raw, '<one@mail.test>')).toBe('existing')
  const sent = (await imap.folders()).find(({ path }) => path === 'Sent')
  // Two messages are the delivered one and a single copy. None is unseen, since the upload sets
  // `\Seen` and the other mail arrived with it.
  expect(sent?.status).toMatchObject({ messages: 2, unseen: 0 })
})

test('the copy is found even if the search returns a whole folder', async () => {
  const { imap, server } = await openScriptedImap()
  const uids = Array.from({ length: 150 }, (_, index) => index + 1)
  server.answer(/^LIST "" "?\*/, ['* LIST (\\Sent) "/" Sent', 'OK Done'])
  server.answer(/^SELECT/, [
    '* 150 EXISTS',
    '* OK [UIDVALIDITY 1] Fine',
    '* OK [UIDNEXT 151] Fine',
    'OK Done',
  ])
  server.answer(/^UID SEARCH/, [`* SEARCH ${uids.join(' ')}`, 'OK Done'])
  server.answer(/^UID FETCH/, ({ text }) => {
    // Takes the last number before the parenthesis, so a request for 101:150 is answered with the
    // row of 150 alone. The Message-ID repeats that UID, so just one of the 150 hits is the wanted
    // copy.
    const [, last] = /(\d+) \(/.exec(text) ?? []
    const envelope = `(NIL "Hello" NIL NIL NIL NIL NIL NIL NIL "<${last}@mail.test>")`
    return [`* ${last} FETCH (UID ${last} ENVELOPE ${envelope})`, 'OK Done']
  })
  expect(await imap.appendSent(rawMail('', 'Hello'), '<150@mail.test>')).toBe('existing')
})

test('each copy is filed even if the server refuses the search because of a damaged message', async () => {
  const { imap, account, deliver, other } = await openImap()
  await deliver(rawMail('Subject: Old', '', 'Hello'), { folder: 'Sent' })
  damageMail(account.address, 'Old', '.Sent')
  // A refused search counts as "not filed", so each round must upload. The total of 4 is the
  // damaged message and these three.
  for (const id of ['one', 'two', 'three'])
    expect(
      await imap.appendSent(rawMail(`Message-ID: <${id}@mail.test>`, '', 'Hello'), `<${id}@mail.test>`),
    ).toBe('appended')
  expect(await other.status('Sent', { messages: true })).toMatchObject({ messages: 4 })
})

test('a copy that the server refuses is an error', async () => {
  const { imap, server } = await openScriptedImap()
  server.answer(/^LIST "" "?\*/, ['* LIST (\\Sent) "/" Sent', 'OK Done'])
  server.answer(/^APPEND/, ['NO [OVERQUOTA] Mailbox is full'])
  await expect(imap.appendSent(rawMail('', 'Hello'), '<one@mail.test>')).rejects.toMatchObject({
    serverResponseCode: 'OVERQUOTA',
  })
})

test("the relay's copy is the newest with the same subject, the same recipients and nearly the same time", async () => {
  const { imap, deliver } = await openImap()
  const probe = {
    subject: ' Grüße ',
    recipients: ['Ben@mail.test', 'cy@mail.test'],
    sentAtMs: SENT_AT.getTime(),
  }
  // The defaults match the probe: 20 seconds after sending, with To and Cc together naming both
  // recipients in other letter case. An empty value in `changes` drops that header.
  const file = (id: string, changes: Record<string, string> = {}) => {
    const fields = {
      'Message-ID': `<${id}@relay.test>`,
      Subject: '=?UTF-8?Q?Gr=C3=BC=C3=9Fe?=',
      To: 'Ben <ben@mail.test>',
      Cc: 'CY@mail.test',
      Date: '5 Mar 2024 09:00:20 +0000',
      ...changes,
    }
    const header = Object.entries(fields).flatMap(([name, value]) => (value ? `${name}: ${value}` : []))
    return deliver(rawMail(...header, '', 'Hello'), { folder: 'Sent', arrivedAt: SENT_AT })
  }
  expect(await imap.findProviderSentCopy(probe)).toBeNull()

  await file('older')
  await file('newer')
  // From here on each mail breaks one condition and has a higher UID than 'newer', so it would win
  // if its condition were not checked.
  await file('fewer', { Cc: '' })
  await file('more', { Cc: 'cy@mail.test, di@mail.test' })
  await file('other', { Subject: 'Other' })
  await file('early', { Date: '5 Mar 2024 08:00:00 +0000' })
  await file('late', { Date: '5 Mar 2024 10:00:00 +0000' })
  await file('nameless', { 'Message-ID': '' })
  expect(await imap.findProviderSentCopy(probe)).toBe('<newer@relay.test>')

  // Without a Date header the arrival time counts, which is exactly `SENT_AT`.
  await file('undated', { Date: '' })
  expect(await imap.findProviderSentCopy(probe)).toBe('<undated@relay.test>')
})
