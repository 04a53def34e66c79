/*
 * Runs scheduled sends and immediate sends of the agent against SMTP and IMAP test servers, and
 * checks what leaves, what lands in Sent or INBOX, and which state is stored. All tests but the
 * last build on `openScheduled`, which plans one message and returns handles to the backend, the
 * servers and a movable clock. A test typically sets a fault, moves the clock, awaits `sendDue`
 * and then reads the servers. Restarts go through `start`, which opens the same data folder again,
 * so whatever a test expects afterwards must have been stored on disk or on the servers. The last
 * test goes through the application's mail API instead.
 */
import { cpSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import MailComposer from 'nodemailer/lib/mail-composer'
import { expect, test, vi } from 'vitest'
import { messageRef } from '#main/mail-api/direct/message-ref.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { mailAccount } from '#tests/support/mail-servers/mail-account.ts'
import { endpointOf, trustTestAuthority } from '#tests/support/mail-servers/mail-credentials.ts'
import { openDirectMail } from '#tests/support/mail-servers/open-direct-mail.ts'
import { connectOtherClient } from '#tests/support/mail-servers/other-client.ts'
import { readMail } from '#tests/support/mail-servers/read-mail.ts'
import { type SmtpFault, smtpServer } from '#tests/support/mail-servers/smtp-server.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { testKeychain } from '#tests/support/test-keychain.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { Users } from '../../users.ts'
import { accountTroubles, removeAccount } from '../accounts.ts'
import { readFileBytes, storedFiles } from '../files.ts'
import { imapAccounts } from '../imap/imap-accounts.ts'
import { imapPasswords } from '../imap/imap-passwords.ts'
import { planSmtpSend } from './smtp-plan.ts'
import { sendBySmtp } from './smtp-send-now.ts'
import { smtpSends } from './smtp-sends.ts'

const HOUR_MS = 3_600_000

/**
 * `close` does nothing here, so a backend that is closed cannot take the shared test keychain away
 * from the one that is started after it.
 */
const openPasswordKey = () => ({ ...testKeychain, isAwaited: () => false, close: () => {} })

/**
 * Opens a mailbox of "Your own mail" with a message that is due in an hour. `start` starts the backend again
 * on the same data.
 */
const openScheduled = async () => {
  trustTestAuthority()
  const account = mailAccount()
  const smtp = await smtpServer(account)
  const client = await connectOtherClient(account)
  const dataFolder = temporaryFolder()
  let shiftMs = 0
  // The real function has to be taken before the spy is installed, otherwise the mock would call
  // itself without end. Only `Date.now` is shifted. Timers keep running in real time, which is why
  // the tests call `sendDue` themselves after moving the clock.
  const realNow = Date.now
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => realNow() + shiftMs)
  afterUse(() => clock.mockRestore())

  // Tests that restart close the earlier backend themselves, and the cleanup registered here
  // closes it once more at the end, so `close` has to bear a second call. Asking for `smtpSends`
  // right away matters too: its constructor is what settles interrupted messages.
  const start = () => {
    const users = new Users({ dataFolder, openPasswordKey, sample: { messagesPerMailbox: 0 } })
    afterUse(() => users.close())
    if (!users.own) throw new Error('No own user on this system')
    return { users, own: users.own, sends: users.own.of(smtpSends) }
  }
  const first = start()
  // Called again, it replaces the login of the same mailbox, for example with a wrong password or
  // an IMAP endpoint that nobody can reach. SMTP stays reachable in each case. The default store
  // is that of the first backend, so calls without arguments belong before that one is closed.
  const logIn = (store = first.own, password = account.password, imap = endpointOf(account, 'implicit')) =>
    store.of(imapAccounts).put({
      address: account.address,
      username: account.address,
      password,
      imap,
      smtp: endpointOf(smtp, 'implicit'),
    })
  const mailbox = logIn()
  const asked = {
    to: ['Ben <ben@mail.test>'],
    cc: [],
    bcc: ['eve@mail.test'],
    subject: 'Tea',
    body: '<p>At four?</p>',
    content_type: 'text/html',
  } as const
  const plan = await planSmtpSend(first.own, mailbox, {
    ...asked,
    to: [...asked.to],
    cc: [],
    bcc: [...asked.bcc],
  })
  // `dueAt` stands after the spread, so the hour from now wins over the time in the plan. The
  // message becomes due exactly when a test has passed `HOUR_MS`, because `#serve` accepts `dueAt
  // <= Date.now()`.
  const { id } = first.sends.add({ ...plan, dueAt: Date.now() + HOUR_MS })

  const read = async (folder: string): Promise<readonly string[]> => {
    await client.mailboxOpen(folder)
    // A fetch that fails counts as a folder without messages, so tests can compare an empty
    // mailbox with `[]`.
    const messages = await client.fetchAll('1:*', { source: true }).catch(() => [])
    return messages.map(({ source }) => String(source))
  }
  return {
    ...first,
    start,
    dataFolder,
    smtp,
    id,
    account,
    accountId: mailbox.accountId,
    logIn,
    read,
    // Steps add up: two calls with an hour each put the clock two hours ahead. The shift also
    // applies to backends started later, whose `#startedAt` is read from the same clock.
    pass: (ms: number) => {
      shiftMs += ms
    },
  }
}

test('scheduled mail leaves once, at its time, and is stored in Sent', async () => {
  const { sends, id, smtp, read, pass, start, users } = await openScheduled()
  await sends.sendDue()
  expect(smtp.mails).toEqual([])
  pass(HOUR_MS)
  // The second call finds the account in `#runs` and only waits for the work of the first. The
  // later call and the one after the restart find the status SUCCESS, so the server still has one
  // message.
  await Promise.all([sends.sendDue(), sends.sendDue()])
  await sends.sendDue()
  users.close()
  await start().sends.sendDue()

  expect(smtp.mails).toMatchObject([{ recipients: ['ben@mail.test', 'eve@mail.test'] }])
  const copies = await read('Sent')
  expect(copies).toEqual([expect.stringContaining('Subject: Tea')])
  expect(copies.join()).not.toContain('eve@')
  expect([sends.find(id)?.status, await read('INBOX')]).toEqual(['SUCCESS', []])
})

test('after the data was restored from a backup, only mail that has not left yet is sent', async () => {
  const { users, sends, id, start, dataFolder, smtp, pass, read } = await openScheduled()
  const { id: _, ...plan } = sends.find(id) ?? expect.fail()
  const backup = temporaryFolder()
  // The backup holds the message as PENDING, since it is taken before the sending. After it is put
  // back, the stored state alone would let the message leave a second time.
  cpSync(dataFolder, backup, { recursive: true })
  pass(HOUR_MS)
  await sends.sendDue()
  users.close()

  rmSync(dataFolder, { recursive: true })
  cpSync(backup, dataFolder, { recursive: true })
  const restored = start()
  // The message was due before this start, so `#send` first searches Sent for its Message-ID. It
  // finds the copy from the earlier run and sets SUCCESS without delivering anything.
  await restored.sends.sendDue()
  // This message takes over the old `dueAt`, so Sent is searched for it as well. Its Message-ID is
  // not there, so it is delivered. The search must tell the two apart by this ID, as all else in
  // the plans is equal.
  const { id: later } = restored.sends.add({ ...plan, messageId: '<later@mail.test>' })
  await restored.sends.sendDue()
  expect(smtp.mails.map(({ content }) => /^Message-ID: .*/m.exec(content)?.[0])).toEqual([
    `Message-ID: ${plan.messageId}`,
    'Message-ID: <later@mail.test>',
  ])
  expect([id, later].map(sent => restored.sends.find(sent)?.status)).toEqual(['SUCCESS', 'SUCCESS'])
  expect((await read('Sent')).length).toBe(2)
})

test('a Sent folder that cannot be read delays an overdue message for an hour, and no other', async () => {
  const { users, sends, id, start, smtp, pass, logIn, account } = await openScheduled()
  const { id: _, ...plan } = sends.find(id) ?? expect.fail()
  // Only the IMAP endpoint is broken. The message can still leave through SMTP, but nobody can
  // look in Sent whether it has left before.
  logIn(users.own, account.password, { ...endpointOf(account, 'implicit'), port: 1 })
  users.close()
  // Passing the time between the end and the start makes the message overdue: it was due at one
  // hour, and the new backend starts at two. Only messages with `dueAt` before the start need the
  // look in Sent.
  pass(2 * HOUR_MS)
  const { sends: restarted } = start()
  await restarted.sendDue()
  // Due now, thus not before the start, so this message skips the look in Sent and leaves at once.
  // The other one is paused under its own id, which does not hold up the account.
  restarted.add({ ...plan, asked: { ...plan.asked, subject: 'Cake' }, dueAt: Date.now() })
  const subjects = () => smtp.mails.map(({ content }) => /^Subject: .*/m.exec(content)?.[0])
  await restarted.sendDue()
  expect(subjects()).toEqual(['Subject: Cake'])
  // The look in Sent may fail for one hour after the start. Once that is over, `#send` goes on
  // without an answer, so the overdue message leaves.
  pass(HOUR_MS)
  await restarted.sendDue()
  expect(subjects()).toEqual(['Subject: Cake', 'Subject: Tea'])
})

// Each row gives the stage and the fault, the expected subject of the notice, and how many
// messages the server has taken. "Not sent" belongs to a certain failure. In the last row the
// server has the message but its receipt is lost, so the notice may only say "Perhaps not sent".
test.for<[string, Parameters<Awaited<ReturnType<typeof smtpServer>>['fail']>[0], SmtpFault, string, number]>([
  ['lets its user only read', 'login', { reply: '535 5.7.0 Sending is blocked' }, 'Not sent: Tea', 0],
  ['refuses the recipients', 'recipient', { reply: '550 No such user' }, 'Not sent: Tea', 0],
  ['refuses the message', 'message', { reply: '554 Looks like spam' }, 'Not sent: Tea', 0],
  [
    'takes no message of that size',
    'hello',
    { reply: '250-mail.test\r\n250-SIZE 30\r\n250 AUTH PLAIN' },
    'Not sent: Tea',
    0,
  ],
  ['takes it, and is not heard of again', 'receipt', 'drop', 'Perhaps not sent: Tea', 1],
])(
  'when the server %s, nothing is repeated and one notice holds the message',
  async ([, stage, fault, subject, taken]) => {
    const { own, sends, id, smtp, read, pass, account, accountId } = await openScheduled()
    // Two failures cover both recipients, ben and eve. With a single one the message would still
    // go to eve, which is the case of a later test.
    smtp.fail(stage, fault, 2)
    pass(HOUR_MS)
    await sends.sendDue()
    // The second round, an hour later, would reveal a repeated delivery or a second notice. A
    // failed message is no longer PENDING, and `#finish` has cleared its problem.
    pass(HOUR_MS)
    await sends.sendDue()
    const [notice = '', ...more] = await read('INBOX')
    expect(more).toEqual([])
    expect(notice).toContain(`Subject: ${subject}`)
    // The notice carries the message as an attachment of type message/rfc822. Splitting there
    // checks that the text can be read both in the notice itself and in the attached original.
    const [words = '', attached] = notice.split('message/rfc822')
    for (const part of [words, attached]) expect(part).toContain('At four?')
    // Applications show no notification for mail from the user's own address.
    expect(/^From: .*/m.exec(words)?.[0]).not.toContain(account.address)
    expect([sends.find(id)?.status, smtp.mails.length]).toEqual(['FAILED', taken])
    // A refused SMTP login alone must not ask for a new password: the IMAP server still accepts
    // the same login.
    expect(own.of(accountTroubles).get(accountId)).toBeUndefined()
  },
)

test('mail of the agent is also refused when the server allows the user only to read', async () => {
  const { own, smtp, accountId } = await openScheduled()
  const account = own.of(imapAccounts).find(accountId) ?? expect.fail()
  smtp.fail('login', { reply: '535 5.7.0 Sending is blocked' }, 1)
  const written = { subject: 'Tea', body: 'At four?', content_type: 'text/plain' } as const
  const sending = sendBySmtp(own, account, { ...written, to: ['ben@mail.test'], cc: [], bcc: [] })
  await expect(sending).rejects.toThrow('Sending is blocked')
  expect(own.of(accountTroubles).get(accountId)).toBeUndefined()
})

test('mail of the agent gets its copy in Sent even when the server cannot store it at once', async () => {
  const { own, users, start, smtp, read, logIn, account, accountId } = await openScheduled()
  const unreachable = logIn(own, account.password, { ...endpointOf(account, 'implicit'), port: 1 })
  const written = { subject: 'Cake', body: 'At four?', content_type: 'text/plain' } as const
  const send = (store: typeof own) =>
    sendBySmtp(store, unreachable, { ...written, to: ['ben@mail.test'], cc: [], bcc: [] })
  // The message leaves, but its copy fails on the unreachable IMAP port, so `fileCopyLater` stores
  // it as a send with status SUCCESS that lacks its copy. After the restart `#finish` files that
  // copy without sending again.
  await send(own)
  logIn()
  users.close()
  const restarted = start()
  await restarted.sends.sendDue()
  expect(smtp.mails.length).toBe(1)
  expect(await read('Sent')).toEqual([expect.stringContaining('Subject: Cake')])

  // `sendBySmtp` reads the password before its first `await`, so the removal on the next line
  // comes too late to stop the delivery. `fileCopyLater` then finds no account and must store
  // nothing, which leaves the list empty.
  const sending = send(restarted.own)
  removeAccount(restarted.own, accountId)
  await sending
  expect([smtp.mails.length, restarted.sends.listOf(accountId)]).toEqual([2, []])
})

test('when the server refuses only one recipient, the notice names it', async () => {
  const { sends, smtp, read, pass } = await openScheduled()
  // One failure hits ben, the first recipient, and eve is accepted. The message has thus left for
  // some, and the notice must name only the refused address.
  smtp.fail('recipient', { reply: '550 No such user' }, 1)
  pass(HOUR_MS)
  await sends.sendDue()
  expect(await read('INBOX')).toEqual([expect.stringContaining('refused only these recipients: ben@')])
})

test('a message that the server puts off delays no other, and becomes a notice after some hours', async () => {
  const { sends, id, smtp, read, pass } = await openScheduled()
  const { id: _, ...plan } = sends.find(id) ?? expect.fail()
  sends.add({ ...plan, asked: { ...plan.asked, subject: 'Cake' } })
  // Both recipients of the first message are put off, which uses up the two failures. The pause is
  // set for that message and not for the account, so the second message leaves in the same round.
  smtp.fail('recipient', { reply: '450 Domain not found' }, 2)
  pass(HOUR_MS)
  await sends.sendDue()
  expect(smtp.mails).toEqual([expect.objectContaining({ content: expect.stringContaining('Subject: Cake') })])

  smtp.fail('recipient', { reply: '450 Domain not found' })
  // Pauses grow from 1 minute through 2, 4, 8, 16 and 32 to the limit of 60. The round before the
  // loop is the first attempt, so the seventh, at hour 6, sets the 60 minutes. The eighth, at hour
  // 7, is put off again after the longest pause and becomes a refusal with a notice. Hour 8 shows
  // that nothing follows.
  for (let hour = 1; hour <= 8; hour++) {
    pass(HOUR_MS)
    await sends.sendDue()
  }
  expect(await read('INBOX')).toEqual([
    expect.stringMatching(/Subject: Not sent: Tea[\s\S]*Domain not found/),
  ])
  expect([sends.find(id)?.status, smtp.mails.length]).toEqual(['FAILED', 1])
})

test('an unreachable server is tried again each minute, and a refused login waits for a new one', async () => {
  const { own, sends, smtp, pass, logIn, accountId } = await openScheduled()
  smtp.fail('greeting', 'drop', 1)
  pass(HOUR_MS)
  await sends.sendDue()
  const asked = smtp.commands.length
  // No time has passed, so the account is still within its pause of 60 seconds and the server must
  // not receive a single further command.
  await sends.sendDue()
  expect([smtp.mails.length, smtp.commands.length]).toEqual([0, asked])

  logIn(own, 'changed at the provider')
  // Just over the 60 seconds of the pause. Now SMTP and IMAP both refuse the changed password, and
  // only this combination marks the account as needing a new login.
  pass(61_000)
  await sends.sendDue()
  expect(own.of(accountTroubles).get(accountId)).toEqual({ needsReauth: true })
  const refused = smtp.commands.length
  // An hour is far longer than the pause, so it is the missing login alone that keeps the backend
  // from connecting again.
  pass(HOUR_MS)
  await sends.sendDue()
  expect(smtp.commands.length).toBe(refused)

  logIn()
  own.of(accountTroubles).delete(accountId)
  await sends.sendDue()
  expect(smtp.mails.length).toBe(1)
})

test('a message that was being sent when the backend died is never repeated, and the user is told once', async () => {
  const { users, sends, id, smtp, read, pass, start } = await openScheduled()
  smtp.fail('receipt', 'silence', 1)
  pass(HOUR_MS)
  // Not awaited, because the server takes the message and then stays silent, so this run does not
  // come to an end. The record is stored as RUNNING before the delivery starts, which is what the
  // next backend finds.
  void sends.sendDue()
  await waitFor('the message to leave', () => smtp.mails.length === 1)
  expect(sends.find(id)?.status).toBe('RUNNING')
  users.close()

  const second = start()
  await second.sends.sendDue()
  // The second backend has turned RUNNING into FAILED and delivered the notice. The third start
  // proves that this was stored, since otherwise a second notice would arrive.
  second.users.close()
  await start().sends.sendDue()
  expect(smtp.mails.length).toBe(1)
  expect(await read('INBOX')).toEqual([
    expect.stringMatching(/Subject: Perhaps not sent: Tea[\s\S]*At four\?/),
  ])
})

test('the backend also starts on a full disk, and tells the user of an interrupted message', async () => {
  const { users, sends, id, smtp, read, pass, start, dataFolder } = await openScheduled()
  smtp.fail('receipt', 'silence', 1)
  pass(HOUR_MS)
  void sends.sendDue()
  await waitFor('the message to leave', () => smtp.mails.length === 1)
  users.close()

  using database = new DatabaseSync(join(dataFolder, 'store.sqlite'))
  // The trigger makes each update of a record fail, as a full disk would. `#settleAtStart` has to
  // catch this and keep the failed state in memory.
  database.exec(`CREATE TRIGGER refuse BEFORE UPDATE ON records BEGIN SELECT raise(FAIL, 'full'); END`)
  const { sends: restarted } = start()
  // There is no `await` between the start and this line. The check that the constructor plans
  // waits for a promise, so it cannot run before writing works again.
  database.exec('DROP TRIGGER refuse')
  await restarted.sendDue()
  expect([restarted.find(id)?.status, smtp.mails.length]).toEqual(['FAILED', 1])
  expect(await read('INBOX')).toEqual([expect.stringContaining('Subject: Perhaps not sent: Tea')])
})

test('a cancelled message and those of a removed mailbox are not sent', async () => {
  const { own, sends, id, smtp, pass, accountId } = await openScheduled()
  const { id: _, ...plan } = sends.find(id) ?? expect.fail()
  const copy = { id: 'copy', filename: 'plan.txt', mimeType: 'text/plain', size: 4 }
  own.of(storedFiles).set(copy.id, copy)
  // This second message stays PENDING while the first is cancelled. Removing the mailbox drops
  // both, and for the pending one it also deletes the copied file, because no draft takes it over.
  sends.add({ ...plan, copiedFileIds: [copy.id] })
  sends.cancel(id)
  removeAccount(own, accountId)
  pass(HOUR_MS)
  await sends.sendDue()
  expect([smtp.commands, sends.listOf(accountId), own.of(storedFiles).all()]).toEqual([[], [], []])
})

test('the files of other mail are copied with one login, and do not count as missing when the login fails', async () => {
  const { own, account, logIn } = await openScheduled()
  const client = await connectOtherClient(account)
  const names = ['one.txt', 'two.txt', 'three.txt']
  const original = await new MailComposer({
    from: 'ben@mail.test',
    subject: 'Plan',
    text: 'See below.',
    attachments: names.map(filename => ({ filename, content: filename })),
  })
    .compile()
    .build()
  const { uid, uidValidity } = (await client.append('INBOX', original)) || {}
  const mailbox = logIn()
  const source_message_id = messageRef(mailbox.accountId, 'INBOX', Number(uidValidity), Number(uid))
  const plan = () =>
    planSmtpSend(own, mailbox, {
      to: ['ben@mail.test'],
      cc: [],
      bcc: [],
      subject: 'Re: Plan',
      body: 'Thanks',
      content_type: 'text/plain',
      // The first part of the message is its text.
      attachments: names.map((filename, index) => ({
        filename,
        source_message_id,
        source_attachment_id: String(index + 2),
      })),
    })

  const readLog = captureLog()
  const { message } = await plan()
  const contents = await Promise.all(message.attachments.map(file => readFileBytes(own, file)))
  expect(contents.map(String)).toEqual(names)
  // Splitting at the text of one connection gives two pieces if it occurs exactly once, so three
  // files must share a single login.
  expect((await readLog()).split(`Connected account_id:${shortHash(mailbox.accountId)} `)).toHaveLength(2)

  // Without the password the files cannot be fetched, though they still exist. The error has to
  // say so, and not claim that an attachment is gone.
  own.of(imapPasswords).delete(mailbox.accountId)
  await expect(plan()).rejects.toMatchObject({ message: 'The mail server could not be asked for a file' })
})

test('a scheduled message keeps the files and the quote of mail that is deleted meanwhile, and returns them when it is cancelled', async () => {
  const { api, accountId, account, smtp, backend } = await openDirectMail()
  const client = await connectOtherClient(account)
  const original = await new MailComposer({
    from: 'ben@mail.test',
    subject: 'Plan',
    text: 'See the plan.',
    attachments: [{ filename: 'plan.txt', content: 'Two bridges' }],
  })
    .compile()
    .build()
  await client.append('INBOX', original)
  const [plan] = (await api.listEmails({ accountId, folderId: 'INBOX' })).emails
  const file = { filename: 'note.txt', mimeType: 'text/plain', size: 4 }
  const { storageUrl } = await api.uploadAttachment({ ...file, fileBytes: Buffer.from('Note') })
  const schedule = (
    clientSendId: string,
    attachments: ComposeEmailData['attachments'],
    more?: Partial<ComposeEmailData>,
  ) =>
    api.scheduleEmail(
      composeData({
        ...more,
        accountId,
        clientSendId,
        scheduledTime: new Date(Date.now() + HOUR_MS).toISOString(),
        attachments,
      }),
    )
  const origin = { originMessageId: plan?.id, originAttachmentId: plan?.attachments?.[0]?.id }
  const files = [
    { ...file, storageUrl },
    { ...file, ...origin, filename: 'plan.txt' },
  ]
  const { scheduledActionId: id } = await schedule('first', files)
  // The same `clientSendId` returns the existing send, so a repeated request neither schedules a
  // second message nor copies the file again.
  expect(await schedule('first', files)).toMatchObject({ scheduledActionId: id })
  const listing = { accountId, accountEmail: account.address, provider: 'imap' }
  expect(await api.listScheduledEmails(listing)).toMatchObject([
    { scheduledActionId: id, needsReauth: false },
  ])
  const forward = { forwardFromMessageId: plan?.id, includeOriginal: true }
  await schedule('forwarded', files.slice(1), forward)
  const countFiles = () => backend.store.of(storedFiles).all().length
  const missing = { ...file, storageUrl: 'private://files/gone' }
  await expect(schedule('incomplete', [...files, missing])).rejects.toMatchObject({
    code: 'attachment_not_found',
  })
  // The three are the uploaded note and one copy of plan.txt for each of the two scheduled
  // messages. The incomplete request must leave no file behind.
  expect(countFiles()).toBe(3)
  await client.mailboxOpen('INBOX')
  await client.messageDelete('1:*')

  const cancelled = await api.cancelScheduledSend(id)
  if (cancelled.outcome !== 'cancelled') throw new Error(cancelled.outcome)
  // The original mail is deleted, so the old references to it fail. Only the attachments that the
  // cancellation has returned still lead to the copied file, and the third request works with
  // them.
  await expect(schedule('second', files)).rejects.toMatchObject({ code: 'attachment_not_found' })
  await expect(schedule('empty', [], forward)).rejects.toMatchObject({ code: 'original_not_found' })
  await schedule('third', cancelled.email?.attachments)
  // The clock now stands still an hour ahead, at or after the time of each message scheduled
  // above, so one call of `sendDue` sends both. `using` restores it when the test ends.
  using _later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + HOUR_MS)
  await backend.store.of(smtpSends).sendDue()
  // Reading the text as latin1 turns each character back into one byte. The forwarded message
  // comes first because it was scheduled earlier.
  const [forwarded, sent] = smtp.mails.map(({ content }) => readMail(Buffer.from(content, 'latin1')))
  expect(forwarded?.body).toContain('See the plan.')
  expect(sent?.files.map(({ base64 }) => String(Buffer.from(base64, 'base64')))).toEqual([
    'Note',
    'Two bridges',
  ])
  expect([smtp.mails.length, await api.listScheduledEmails(listing)]).toEqual([2, []])
  // The copy for the forwarded mail was deleted with it. The others have addresses that a draft may still
  // use.
  expect(countFiles()).toBe(2)
})
