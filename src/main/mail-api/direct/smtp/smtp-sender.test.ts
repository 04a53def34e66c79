// Tests `sendEmail` for an account that this device serves, with Dovecot, an SMTP server and the local
// backend.

import { randomBytes } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { simpleParser } from 'mailparser'
import { expect, test, vi } from 'vitest'
import { forceOffline } from '#main/foundation/offline-switch.ts'
import { trackingService } from '#main/foundation/tracking/service.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { mailAccount } from '#tests/support/mail-servers/mail-account.ts'
import { endpointOf } from '#tests/support/mail-servers/mail-credentials.ts'
import { openDirectMail } from '#tests/support/mail-servers/open-direct-mail.ts'
import { openImap, openSession } from '#tests/support/mail-servers/open-imap.ts'
import { smtpServer } from '#tests/support/mail-servers/smtp-server.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { messageRef } from '../message-ref.ts'
import { PROVIDER_QUIRKS } from '../provider-quirks.ts'
import { createNativeSmtp } from './smtp-sender.ts'

const MIB = 1024 * 1024
const FILE = { filename: 'plan.bin', mimeType: 'application/octet-stream', size: 0 }

/**
 * Spreads the opened test world and adds helpers bound to its account. `send` goes through the
 * whole mail API, unlike the sender tests further down, which call `send` of the SMTP part
 * directly.
 */
const openSender = async () => {
  const world = await openDirectMail()
  const { api, accountId, smtp } = world
  return {
    ...world,
    // `given` comes last, so a test can replace the default intent, even with undefined. Two calls
    // that leave it alone count as a repeat of one message.
    send: (given: Partial<ComposeEmailData> = {}) =>
      api.sendEmail(composeData({ accountId, clientSendId: 'intent', ...given })),
    listFolder: async (folderId: string) => (await api.listEmails({ accountId, folderId })).emails,
    // Without `keepCidLinks` the parser would replace `cid:` links with data URLs, and the reply
    // test could not compare them.
    parseLastMail: () => simpleParser(smtp.mails.at(-1)?.content ?? '', { keepCidLinks: true }),
    // The declared size stays 0 whatever is uploaded, so a test of the size limit passes only if
    // the real bytes are counted.
    upload: async (fileBytes: Buffer) => ({
      ...FILE,
      storageUrl: (await api.uploadAttachment({ ...FILE, fileBytes })).storageUrl,
    }),
  }
}

test('To, Cc and Bcc get the message, nobody sees a Bcc line, and Sent contains one copy even after a repeat', async () => {
  const { api, send, smtp, account, listFolder, backend } = await openSender()
  const track = vi.spyOn(trackingService, 'track')
  afterUse(() => track.mockRestore())
  const hidden = mailAccount()
  smtp.deliverTo(account)
  api.setSenderNameResolver(() => ' Ada Lövelace ')
  // The sender's address is in upper case because `send` compares it with the mailbox address
  // without regard to case.
  const mail = {
    to: [account.address],
    cc: ['Cleo <cleo@mail.test>'],
    bcc: [hidden.address],
    fromAddress: account.address.toUpperCase(),
  }
  const first = await send(mail)
  // The strict comparison also proves that `messageIdProvisional` is absent, not merely undefined:
  // spreading `false` adds no key.
  expect(first).toStrictEqual({ messageId: expect.any(String), platform: 'imap', sentCopyStatus: 'appended' })
  // The repeat has the same intent and therefore the same Message-ID. It goes through SMTP again,
  // but the upload to Sent finds the first copy and reports "existing".
  expect(await send(mail)).toEqual({ ...first, sentCopyStatus: 'existing' })

  // Bcc recipients are named in the SMTP envelope, and the next check makes sure that the content
  // does not reveal them.
  expect(smtp.mails[0]?.recipients).toEqual([account.address, 'cleo@mail.test', hidden.address])
  expect(smtp.mails[0]?.content).not.toContain(hidden.address)
  const copy = { messageId: first.messageId, bcc: [], from: expect.stringContaining('Ada Lövelace') }
  expect(await listFolder('Sent')).toMatchObject([{ ...copy, unread: false }])
  // Two deliveries in INBOX against one copy in Sent: the repeat reached the recipients again, and
  // Sent alone is kept free of duplicates.
  expect(await listFolder('INBOX')).toMatchObject([copy, copy])
  expect(backend.requests.to('POST /api/vu-zodar/emails/send')).toEqual([])
  // The count covers one address each from To, Cc and Bcc.
  const event = { route: 'native', status: 'ok', profile: 'custom', recipient_count: 3 }
  expect(track).toHaveBeenCalledWith('mail_smtp_send_result', expect.objectContaining(event))

  await send({ clientSendId: 'blind', to: [], bcc: [hidden.address] })
  expect(smtp.mails.at(-1)).toMatchObject({ recipients: [hidden.address] })
  expect(smtp.mails.at(-1)?.content).toMatch(/^To: "undisclosed-recipients":;\r$/m)
})

test('refused recipients are named; if others have got the message it is not repeated, and its copy is filed', async () => {
  const { send, smtp, listFolder } = await openSender()
  smtp.fail('recipient', { reply: '550 No such user' }, 1)
  await expect(send({ to: ['a@mail.test', 'b@mail.test', 'c@mail.test'] })).rejects.toMatchObject({
    code: 'send_outcome_unknown',
    message: 'SMTP accepted only some recipients. Check Sent before trying again.',
    retryable: false,
    unresolvedRecipients: [{ value: 'a@mail.test' }],
  })
  expect(smtp.mails).toMatchObject([{ recipients: ['b@mail.test', 'c@mail.test'] }])
  // `send` files the copy before it throws for the refused recipients. In the opposite order, a
  // message that b and c have received would be missing from Sent.
  expect(await listFolder('Sent')).toHaveLength(1)

  // Now the sole recipient is refused, so nobody has the message. The failure is a definite
  // rejection, not an unknown outcome, and the address is reported without its display name.
  smtp.fail('recipient', { reply: '550 No such user' }, 1)
  await expect(send({ to: ['Di <d@mail.test>'] })).rejects.toMatchObject({
    code: 'provider_rejected',
    unresolvedRecipients: [{ value: 'd@mail.test' }],
  })
})

test('a reply with pictures, an uploaded file and a file of another message arrives complete, in its thread', async () => {
  const { send, smtp, account, listFolder, parseLastMail, upload } = await openSender()
  const [picture, uploaded, inherited] = [randomBytes(3000), randomBytes(70_000), randomBytes(5000)]
  smtp.deliverTo(account)
  // Just the middle reference may survive. The first is no Message-ID at all, and the last has 990
  // + 12 = 1002 characters, more than the 998 that a line of a mail may have.
  const references = ['null', '<root@mail.test>', `<${'x'.repeat(990)}@mail.test>`]
  // This file travels with the first message, so that the reply can later take it from there by
  // the ids of message and attachment instead of by an upload.
  const attachments = [await upload(inherited)]
  await send({ to: [account.address], inReplyTo: '<undefined>', references, attachments })
  expect(await parseLastMail()).toMatchObject({ references: '<root@mail.test>' })
  expect(smtp.mails[0]?.content).not.toContain('In-Reply-To')
  const [parent] = await listFolder('INBOX')

  // Both pictures share this upload and differ in their page URL and content ID.
  const inline = { ...(await upload(picture)), mimeType: 'image/png', isInline: true }
  await send({
    clientSendId: 'reply',
    replyToMessageId: parent?.id,
    body: '<img src="/f?a=(&amp;b=1"><img src="/f?a=(&amp;b=12"><img src="/f?a=(&b=1">',
    attachments: [
      { ...inline, pageUrl: '/f?a=(&b=1' },
      { ...inline, pageUrl: '/f?a=(&b=12', contentId: '$&(1)@mail.test' },
      { ...(await upload(uploaded)), filename: 'Übersicht.bin' },
      { ...FILE, originMessageId: parent?.id, originAttachmentId: parent?.attachments?.[0]?.id },
    ],
  })
  const reply = await parseLastMail()
  // The URL ending in `b=1` is the beginning of the one ending in `b=12`, so a plain text
  // replacement would damage the second picture. The bracket and `$&` would have a special meaning
  // in a pattern or its replacement. The third picture has a bare `&` and still matches the first
  // attachment.
  expect(String(reply.html).trim()).toBe(
    '<img src="cid:0@vedovud.invalid"><img src="cid:$&(1)@mail.test"><img src="cid:0@vedovud.invalid">',
  )
  expect(
    reply.attachments.map(part => [part.cid, part.contentDisposition, part.filename, part.content]),
  ).toEqual([
    ['0@vedovud.invalid', 'inline', 'plan.bin', picture],
    ['$&(1)@mail.test', 'inline', 'plan.bin', picture],
    [undefined, 'attachment', 'Übersicht.bin', uploaded],
    [undefined, 'attachment', 'plan.bin', inherited],
  ])
  // `addReplyHeaders` appends the original's Message-ID to the original's own references, which
  // here are the one that survived above.
  expect(reply).toMatchObject({
    inReplyTo: parent?.messageId,
    references: [references[1], parent?.messageId],
  })
  expect((await listFolder('Sent')).map(({ threadId }) => threadId)).toEqual([
    parent?.threadId,
    parent?.threadId,
  ])

  // The reply to an invitation.
  await send({ clientSendId: 'accepted', inReplyTo: references[1] })
  // With `inReplyTo` given, `addReplyHeaders` leaves the mail as it is and reads no original. The
  // references then consist of that one id.
  expect(await parseLastMail()).toMatchObject({ inReplyTo: references[1], references: references[1] })

  // Its original was moved or deleted meanwhile.
  await send({ clientSendId: 'late', replyToMessageId: parent?.id.replace(/\d+$/, '9999') })
  // The changed number at the end of the reference leads to no message. `readOriginal` turns that
  // into null, and the mail goes out without a place in a conversation.
  expect(smtp.mails.at(-1)?.content).not.toContain('In-Reply-To')
})

test('a message that cannot be sent as it was written is refused before the server gets it', async () => {
  const { accountId, send, smtp, upload } = await openSender()
  const [mebibyte, oneByte] = [await upload(Buffer.alloc(MIB)), await upload(Buffer.alloc(1))]
  const tenMebibytes = await upload(Buffer.alloc(10 * MIB))
  const invalidRecipient = 'A recipient is not a valid address'
  // Unlike a lost original, which costs a reply just its thread, a lost attachment must stop the
  // message, or it would arrive incomplete.
  const movedOrigin = { originMessageId: messageRef(accountId, 'INBOX', 1, 1), originAttachmentId: '2' }
  // The budget case holds 10 + 10 MiB and one byte, just above 20 MiB. Its last file has no bytes,
  // so the expected message also shows that the budget is checked before that file is missed.
  const cases: [Partial<ComposeEmailData>, message: string][] = [
    [{ attachments: Array(21).fill(FILE) }, 'Too many attachments'],
    [{ attachments: [tenMebibytes, tenMebibytes, oneByte, FILE] }, 'Attachments exceed the send budget'],
    [{ attachments: [FILE] }, 'Attachment bytes are unavailable; reattach the file'],
    [{ attachments: [{ ...FILE, ...movedOrigin }] }, 'Attachment bytes are unavailable; reattach the file'],
    [{ fromAddress: 'boss@mail.test' }, 'IMAP send must use the connected mailbox identity'],
    [{ clientSendId: undefined }, 'A stable send intent is required'],
    [{ to: ['ben@mail.test\r\nBcc: eve@mail.test'] }, invalidRecipient],
    [{ bcc: ['ben@mail.test>\nRCPT TO:<eve@mail.test'] }, invalidRecipient],
    [{ cc: ['Cleo'] }, invalidRecipient],
  ]
  for (const [mail, message] of cases) await expect(send(mail)).rejects.toThrow(message)
  // Not even a greeting was sent: the connection is opened by the first delivery, which comes
  // after these checks.
  expect(smtp.commands).toEqual([])
  // Exactly 20 files and exactly 20 MiB, so both limits are inclusive.
  await send({ attachments: Array(20).fill(mebibyte) })
  // The logos in a quoted conversation.
  await send({ attachments: Array(21).fill({ ...oneByte, isInline: true }) })
  // The second mail has 21 inline pictures and passes, so the limit of 20 does not apply to them.
  expect(smtp.mails).toHaveLength(2)
})

test('line breaks in a subject, a name, a file name or a body add no header and no command', async () => {
  const { api, send, smtp, upload, parseLastMail } = await openSender()
  // One value tries each way out of its place: a new header, the blank line that ends the headers,
  // the lone dot that ends the message, and a command after it.
  const attack = 'x\r\nX-Evil: 1\r\n\r\n.\r\nRCPT TO:<eve@mail.test>'
  api.setSenderNameResolver(() => attack)
  const file = { ...(await upload(Buffer.from('a'))), filename: attack, mimeType: attack, contentId: attack }
  // A lone dot would end the message early and turn the next line into a command. It has to be
  // escaped on the way, and the body must come back unchanged.
  const body = 'One\n.\nQUIT'
  await send({ subject: attack, inReplyTo: attack, attachments: [file], contentType: 'plain', body })
  expect(smtp.mails).toMatchObject([{ recipients: ['grace@post.example'] }])
  // The text may remain inside a longer line; it must not start one.
  expect(smtp.mails[0]?.content).not.toMatch(/^(X-Evil|RCPT)/m)
  expect(smtp.commands.map(line => line.slice(0, 4))).toEqual(['EHLO', 'AUTH', 'MAIL', 'RCPT', 'DATA'])
  expect((await parseLastMail()).text?.trim()).toBe(body)
})

/**
 * Drives the SMTP part of a session directly, with a fixed Message-ID, so that a test can replace
 * single steps. `profile` selects the entry of `PROVIDER_QUIRKS`.
 */
const openRelay = async (profile: string) => {
  const { credentials, account, deliver, other } = await openImap({ profile })
  const smtp = await smtpServer(account)
  const imap = openSession({ ...credentials, smtp: endpointOf(smtp, 'starttls') })
  const send = (mail = composeData(), download = async () => Buffer.alloc(1)) =>
    imap.smtp.send(mail, '<own@mail.test>', download)
  return { imap, smtp, deliver, other, send }
}

test('the copy filed by a relay gives the Message-ID, and without it our own is provisional', async () => {
  PROVIDER_QUIRKS.set('relay', { smtpSavesSent: true, rewritesMessageId: true })
  afterUse(() => PROVIDER_QUIRKS.delete('relay'))
  const { smtp, deliver, other, send } = await openRelay('relay')
  // With `smtpSavesSent` nothing is uploaded; the sender looks for the relay's copy twice, 1.5
  // seconds apart. Here there is none, so our own id is returned with a warning that it may not
  // last.
  expect(await send()).toMatchObject({
    messageId: '<own@mail.test>',
    sentCopyStatus: 'unknown',
    messageIdProvisional: true,
  })
  // Plays the part of the relay, which files the message under a new id. The search can still find
  // it, since it is given the subject, the recipients and the time instead of the id.
  await deliver(smtp.mails[0]?.content.replace('<own@', '<relay@') ?? '', { folder: 'Sent' })
  const found = { messageId: '<relay@mail.test>', platform: 'imap', sentCopyStatus: 'provider_saved' }
  expect(await send()).toStrictEqual(found)
  // The one message is the copy delivered above. A second would mean that the sender had uploaded
  // its own as well.
  expect(await other.status('Sent', { messages: true })).toMatchObject({ messages: 1 })
})

test('a sent copy that was lost with its connection is filed by a second attempt', async () => {
  const { imap, other } = await openRelay('custom')
  let attempts = 0
  // The first failure is handled inside `appendSentCopy`, which waits 1.5 seconds and tries once
  // more, so `send` can still report "appended".
  const appendSent = (raw: Buffer, messageId: string) =>
    ++attempts === 1 ? Promise.reject(new Error('Connection lost')) : imap.appendSent(raw, messageId)
  const sender = createNativeSmtp({ ...imap, appendSent })
  afterUse(() => sender.close())
  const result = await sender.send(composeData(), '<own@mail.test>', async () => Buffer.alloc(1))
  expect(result).toMatchObject({ sentCopyStatus: 'appended' })
  expect(await other.status('Sent', { messages: true })).toMatchObject({ messages: 1 })
})

test('a sent copy is filed soon after an outage, and not uploaded again and again to a full account', async () => {
  const { imap, other } = await openRelay('custom')
  // `minRetryDelay` recognises a refusal by this status and waits five minutes instead of five
  // seconds.
  const mailboxFull = Object.assign(new Error('Command failed'), { responseStatus: 'NO' })
  const refuse = vi.fn(() => Promise.reject(mailboxFull))
  const refusedSender = createNativeSmtp({ ...imap, appendSent: refuse })
  afterUse(() => refusedSender.close())
  const refused = await refusedSender.send(composeData(), '<full@mail.test>', async () => Buffer.alloc(1))
  expect(refused).toMatchObject({ sentCopyStatus: 'unknown' })

  let attempts = 0
  // Two failures use up both attempts within `send`, which then reports "unknown". The third comes
  // from the background retry five seconds later.
  const appendSent = (raw: Buffer, messageId: string) =>
    ++attempts <= 2 ? Promise.reject(new Error('Connection lost')) : imap.appendSent(raw, messageId)
  const sender = createNativeSmtp({ ...imap, appendSent })
  afterUse(() => sender.close())
  const result = await sender.send(composeData(), '<own@mail.test>', async () => Buffer.alloc(1))
  expect(result).toMatchObject({ sentCopyStatus: 'unknown' })
  await waitFor('the copy', async () => {
    const status = await other.status('Sent', { messages: true })
    return status && status.messages === 1
  })
  // The two calls are the attempts within `send`. The refused copy began to wait before the other
  // one, so with the same five seconds it would have been tried a third time by now.
  expect(refuse).toHaveBeenCalledTimes(2)
})

test('sent copies that are being filed when the application ends are there exactly once after its next start', async () => {
  const { imap, other } = await openRelay('custom')
  const folder = temporaryFolder()
  const uploads: string[] = []
  // Neither upload is ever answered, but one has reached Sent and the other has not. The next
  // start cannot tell them apart from the files.
  const appendSent = async (raw: Buffer, messageId: string) => {
    if (messageId === '<filed@mail.test>') await imap.appendSent(raw, messageId)
    uploads.push(messageId)
    return new Promise<never>(() => undefined)
  }
  const sender = createNativeSmtp({ ...imap, appendSent }, folder)
  const sendings = ['<filed@mail.test>', '<missing@mail.test>'].map(messageId =>
    sender.send(composeData(), messageId, async () => Buffer.alloc(1)),
  )
  await waitFor('both uploads', () => uploads.length === 2)
  // A process that is killed now stores nothing more.
  expect(readdirSync(folder)).toHaveLength(2)
  // `close` would leave both sends waiting for their uploads. `abandon` lets them resolve at once,
  // and the files stay for the next session.
  sender.abandon()
  expect(await Promise.all(sendings)).toMatchObject([
    { sentCopyStatus: 'unknown' },
    { sentCopyStatus: 'unknown' },
  ])

  const next = createNativeSmtp(imap, folder)
  afterUse(() => next.close())
  // A file is removed after its upload has ended, so an empty folder means that the count below is
  // final.
  await waitFor('the end of the stored copies', () => readdirSync(folder).length === 0)
  // The filed copy is uploaded again but recognised by its Message-ID. Otherwise there would be
  // three.
  expect(await other.status('Sent', { messages: true })).toMatchObject({ messages: 2 })
})

test('an application that ends just before the upload of a sent copy does not wait for it', async () => {
  const { imap } = await openRelay('custom')
  const appendSent = () => {
    // This runs while the argument of `unlessAbandoned` is still being evaluated, before its
    // listener exists. The abort event is missed, and just the check of `aborted` after adding the
    // listener keeps `send` from hanging.
    sender.abandon()
    return new Promise<never>(() => undefined)
  }
  const sender = createNativeSmtp({ ...imap, appendSent })
  const result = await sender.send(composeData(), '<own@mail.test>', async () => Buffer.alloc(1))
  expect(result).toMatchObject({ sentCopyStatus: 'unknown' })
})

test('a login that the SMTP server refuses is tried at the IMAP server too, whose refusal asks for the password', async () => {
  const { imap, smtp } = await openRelay('custom')
  const dropFreeConnections = vi.fn<() => void>()
  const sender = createNativeSmtp({ ...imap, dropFreeConnections })
  afterUse(() => sender.close())
  smtp.fail('login', { reply: '535 Wrong password' })
  const sending = sender.send(composeData(), '<own@mail.test>', async () => Buffer.alloc(1))
  await expect(sending).rejects.toMatchObject({ code: 'needs_reauth' })
  // Open IMAP connections would go on working with the old password. Once they are dropped, the
  // next one has to log in, and its refusal leads to the question for the new password.
  expect(dropFreeConnections).toHaveBeenCalledOnce()
})

test('closing a session or going offline stops a message that was not sent yet, and never reports a sent one as failed', async () => {
  const { imap, smtp, send } = await openRelay('custom')
  afterUse(() => forceOffline(false))
  // The download runs between the two calls of `assertUsable`, so the second call has to notice
  // the change. The attachment in the mail is what makes the download happen.
  const goOffline = async () => {
    forceOffline(true)
    return Buffer.alloc(1)
  }
  await expect(send(composeData({ attachments: [FILE] }), goOffline)).rejects.toMatchObject({
    code: 'ENETDOWN',
  })
  forceOffline(false)

  const { promise: isClosed, resolve } = Promise.withResolvers<void>()
  // Holds back the server's final answer, so that the session can be closed while the message has
  // arrived but is not yet confirmed.
  smtp.fail('receipt', { heldUntil: isClosed })
  const sending = send()
  await expect.poll(() => smtp.mails).toHaveLength(1)
  imap.close()
  resolve()
  // The delivery is allowed to finish, and the missing certainty concerns just the copy in Sent.
  // An error here would invite the user to send the message twice.
  expect(await sending).toStrictEqual({
    messageId: '<own@mail.test>',
    platform: 'imap',
    sentCopyStatus: 'unknown',
  })
  await expect(send()).rejects.toMatchObject({ code: 'closed' })
})
