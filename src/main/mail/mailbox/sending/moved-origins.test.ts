/*
 * Checks that a forward or an answer still takes along the file of an IMAP message that has
 * changed its place since the composer took a reference to it. openForward puts one message with a
 * file into the inbox, synchronises it and builds that reference. The tests then archive the
 * message here or let a second client move it, and use a reference to the former place in a save,
 * a send, a download, a schedule or an answer of the agent. The outcome is read from the delivered
 * mails, the downloaded bytes or the scheduled list.
 */
import { expect, test } from 'vitest'
import { agentMailOperations } from '#main/agent/agent-mail.ts'
import type { HomeContext } from '#main/agent/home/home-context.ts'
import { createHomeRequests } from '#main/agent/home/home-requests.ts'
import { agentMailHandlers } from '#main/app/bridge/agent/mail-handlers.ts'
import { messageRef } from '#main/mail-api/direct/message-ref.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { multipart, rawMail } from '#tests/support/mail-servers/raw-mail.ts'
import { readMail } from '#tests/support/mail-servers/read-mail.ts'
import { openSending, WINDOW } from '#tests/support/mailbox/open-sending.ts'

/**
 * The Message-ID appears again in the copy put into Sent and in the headers expected of the
 * agent's answer, so these places must change together. Without a References header, this message
 * is the start of its conversation.
 */
const WITH_FILE = Buffer.concat([
  rawMail('Subject: Plan', 'Message-ID: <plan@mail.test>', 'MIME-Version: 1.0'),
  multipart(
    'mixed',
    rawMail('Content-Type: text/plain', '', 'Here it is'),
    rawMail(
      'Content-Type: text/plain',
      // The name holds marks for the direction of writing, which the application leaves out.
      "Content-Disposition: attachment; filename*=UTF-8''%E2%81%A8plan.txt%E2%81%A9",
      '',
      'the plan',
    ),
  ),
])

/** Stores an IMAP message with a file, and returns that file as a forward takes it along. */
const openForward = async () => {
  const world = await openSending('imap')
  const { accountId, handlers, folderId } = world
  const other = await world.connectOtherClient?.()
  await other?.append('INBOX', WITH_FILE)
  await world.sync('inbox')
  const inbox = { accountId, folderId: folderId('inbox') }
  const [origin] = (await dataOf(handlers.listFromCache(WINDOW, inbox))).emails
  if (!origin) throw new Error('The inbox is empty')
  const read = async (emailId: string) => dataOf(handlers.readEmail(WINDOW, { accountId, emailId }))
  const [part] = (await read(origin.id)).attachments ?? []
  // Names the origin twice: by the id it has while in the inbox, which a move puts out of date,
  // and by its Message-ID header, which a move leaves as it is. The size is that of the text 'the
  // plan', 8 bytes.
  const file: ComposeAttachmentRef = {
    ...{ clientId: 'file', filename: 'plan.txt', mimeType: 'text/plain', size: 8, status: 'uploaded' },
    ...{ originMessageId: origin.id, originAttachmentId: part?.id ?? null },
    originRfcMessageId: origin.messageId,
  }
  return {
    ...world,
    read,
    attachments: [file],
    other,
    // Waits for the mailbox to settle, so that the next step of a test does not meet a move that
    // is still under way.
    async archiveOrigin() {
      await dataOf(handlers.archive(WINDOW, { ...inbox, emailId: origin.id }))
      await world.untilSettled()
    },
  }
}

test('a forward takes the files of its message along that has been archived meanwhile, also as a draft of yesterday', async () => {
  const world = await openForward()
  const { handlers, message, attachments } = world
  // Saved while the origin is still in the inbox, so the reference stored with the draft is out of
  // date after the archiving below.
  const draft = message('From the draft', { attachments })
  const { emailId } = await dataOf(handlers.upsertDraft(WINDOW, draft))
  await world.untilSettled()
  await world.archiveOrigin()
  await dataOf(handlers.send(WINDOW, message('From the composer', { attachments })))
  await world.untilSettled()

  // Closing and opening again makes the attachments below come from what was stored, and not from
  // the objects that this test holds.
  await world.service.closeForQuit()
  await world.open()
  const stored = (await world.read(emailId)).attachments as readonly ComposeAttachmentRef[] | undefined
  await dataOf(handlers.send(WINDOW, { ...draft, emailId, attachments: stored }))
  await world.untilSettled()
  expect(world.delivered()).toEqual(['From the composer', 'From the draft'])
})

test('a forward takes the files of its message along that another program has moved, also as a draft opened again', async () => {
  const { handlers, message, other, attachments, ...world } = await openForward()
  // A copy that a mailing list has sent back has the same Message-ID and other parts.
  await other?.append('Sent', rawMail('Message-ID: <plan@mail.test>', '', 'Here it is'))
  const draft = message('Plan', { attachments })
  const { emailId } = await dataOf(handlers.upsertDraft(WINDOW, draft))
  await world.untilSettled()
  // A move works on the mailbox that is open, and the range 1:* covers its whole content, here the
  // origin alone.
  await other?.mailboxOpen('INBOX')
  await other?.messageMove('1:*', 'Archive')
  await world.sync('inbox')
  const stored = (await world.read(emailId)).attachments as readonly ComposeAttachmentRef[] | undefined
  await dataOf(handlers.send(WINDOW, { ...draft, emailId, attachments: stored }))
  await world.untilSettled()
  const sent = readMail(Buffer.from(world.smtp?.mails[0]?.content ?? '', 'latin1'))
  // Arrays must agree in length here too, so a mail without the file fails. The copy in Sent has
  // no file, and taking it for the origin would show.
  expect(sent).toMatchObject({ files: [{ filename: 'plan.txt' }] })
})

test('a forward finds its files also in a folder that another program has just made, or renamed', async () => {
  const { handlers, message, other, attachments, accountId, ...world } = await openForward()
  await other?.mailboxCreate('Plans')
  await other?.mailboxOpen('INBOX')
  const moved = (await other?.messageMove('1:*', 'Plans')) || undefined
  // The test starts no synchronisation after the folder was made, so the send cannot count on the
  // mailbox knowing it.
  await dataOf(handlers.send(WINDOW, message('From a new folder', { attachments })))
  await world.untilSettled()

  await other?.mailboxRename('Plans', 'Old plans')
  // Builds a reference under the former folder name, with the UIDVALIDITY of the move and UID 1,
  // that of the first message in a new folder. After the rename no folder has this name.
  const originMessageId = messageRef(accountId, 'Plans', Number(moved?.uidValidity), 1)
  const files = attachments.map(file => ({ ...file, originMessageId }))
  await dataOf(handlers.send(WINDOW, message('From a renamed one', { attachments: files })))
  await world.untilSettled()
  expect(world.delivered()).toEqual(['From a new folder', 'From a renamed one'])
})

test('the file of an archived message still opens in the composer, and goes with a scheduled forward, as its text does', async () => {
  const { accountId, handlers, message, api, ...world } = await openForward()
  await world.archiveOrigin()
  const [{ filename = '', originMessageId, originAttachmentId } = {}] = world.attachments
  const target = { messageId: `${originMessageId}`, attachmentId: `${originAttachmentId}`, filename }
  const bytes = await api.downloadAttachment({ platform: 'imap', accountId, ...target })
  expect(Buffer.from(bytes).toString()).toContain('the plan')

  const scheduledTime = new Date(Date.now() + 3_600_000).toISOString()
  // The file and the quoted text depend on the same outdated id, once through the attachments and
  // once through forwardFromMessageId.
  const forward = message('Later', {
    attachments: world.attachments,
    scheduledTime,
    forwardFromMessageId: originMessageId,
    includeOriginal: true,
  })
  await dataOf(handlers.scheduleSend(WINDOW, forward))
  const [scheduled] = await dataOf(handlers.listScheduled(WINDOW, { accountId }))
  expect(scheduled).toMatchObject({
    attachments: [{ filename: 'plan.txt' }],
    body: expect.stringContaining('Here it is'),
  })
})

test('what the agent answers to an archived message has its files, its quote and its place in the conversation', async () => {
  const { service, mailbox, accountId, message, attachments, ...world } = await openForward()
  const nativeAgentHomeService = agentMailOperations({ requests: createHomeRequests(world) } as HomeContext)
  const { vedovudSend } = agentMailHandlers({ nativeAgentHomeService, mailService: service })
  await world.archiveOrigin()
  const replyToMessageId = attachments[0]?.originMessageId
  const answer = message('Answer', { attachments, replyToMessageId, includeOriginal: true })
  const email = mailbox.accounts.get(accountId)?.email ?? ''
  await dataOf(vedovudSend(WINDOW, { ...answer, email }))
  const sent = readMail(Buffer.from(world.smtp?.mails[0]?.content ?? '', 'latin1'))
  // The origin has no References of its own, so both headers hold just its Message-ID. The s flag
  // lets the pattern run over line breaks, and its order puts the answer before the quote.
  expect(sent).toMatchObject({
    headers: { 'in-reply-to': '<plan@mail.test>', references: '<plan@mail.test>' },
    body: expect.stringMatching(/Answer.*<blockquote.*Here it is/s),
    files: [{ filename: 'plan.txt' }],
  })
})
