// Tests what recipients get, as read by other mail programs: from this device over SMTP, and through the
// backend.

import { expect, test } from 'vitest'
import { storedFiles } from '#local-backend/mail/files.ts'
import { startDelivery } from '#local-backend/mail/sending/delivery.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { openDirectMail } from '#tests/support/mail-servers/open-direct-mail.ts'
import { readMail } from '#tests/support/mail-servers/read-mail.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { createCloudFilesService } from '../cloud-files/cloud-files-service.ts'

/**
 * `latin1` writes each character as one byte, so `\x89` becomes the single byte 0x89, which is not
 * valid UTF-8 here. With the CRLF and the bare LF beside it, a transfer that treats the file as
 * text would change the bytes.
 */
const PICTURE = Buffer.from('\x89PNG\r\n\x1a\n picture', 'latin1')

/**
 * In the first two tests, `people[0]` names the copy recipient, `people[1]` the main recipient,
 * and `files[0]` becomes the inline picture. Quotes, commas and semicolons in names would end an
 * address or a parameter if left bare. Subjects must differ between rows, because the backend test
 * finds a message by its subject. The subject with `x_y=` has 750 × 4 = 3000 characters without a
 * space, so a header line cannot be folded there, and `_` and `=` have their own meaning in
 * encoded words.
 */
const WRITINGS = {
  Latin: {
    subject: `Zürich, "Süd" & <all> = 50 % — ${'a long subject, '.repeat(20)}end`,
    people: ['Ellison, Mara "M." (Zürich)', "O'Brien; Søren @ work"],
    files: ['Angebot "Süd"; 50 %.pdf', `${'Überlange Übersicht '.repeat(12)}.pdf`, "it's 100% = a*b.txt"],
  },
  Japanese: {
    subject: `【重要】${'来週の会議の資料について'.repeat(8)}`,
    people: ['山田 太郎', '佐藤、花子（営業部）'],
    files: ['見積書（最終版）.pdf', `${'とても長い名前の資料'.repeat(9)}.xlsx`, '表.txt'],
  },
  Arabic: {
    subject: 'تقرير الاجتماع: الخطة (٢٠٢٦) وما يليها من الأعمال والملاحظات الأخيرة',
    people: ['ليلى الحسن', 'د. أحمد، المدير'],
    files: ['خطة العمل ٢٠٢٦.pdf', 'ملف\u200f (1).docx', 'صورة.txt'],
  },
  'words without end': {
    subject: `Süd: https://post.example/?a=${'x_y='.repeat(750)}`,
    people: ['Mara', 'Ben'],
    files: ['a'.repeat(180), 'b.pdf', 'c.txt'],
  },
  emoji: {
    subject: `👩‍👩‍👧‍👦 Party 🎉🇨🇭 ${'👍🏽'.repeat(40)}`,
    people: ['Zoë 🌻', '🐙'],
    files: ['👩🏽‍🚀 plan 🚀.pdf', `${'🎉'.repeat(45)}.png`, '🇨🇭.txt'],
  },
}

/** The same format as the recipient chips of the composer. */
const recipientOf = (name: string, address: string) => `"${name.replace(/["\\]/g, '\\$&')}" <${address}>`

test.each(Object.entries(WRITINGS))(
  'another mail program reads everything of a message in %s, and finds no blind copy',
  async (_, { subject, people, files }) => {
    const { api, accountId, account, smtp } = await openDirectMail()
    const [name = '', otherName = ''] = people
    api.setSenderNameResolver(() => name)
    const upload = async (filename: string, bytes: Buffer) => {
      const file = { filename, mimeType: 'application/octet-stream', size: bytes.length }
      return { ...file, storageUrl: (await api.uploadAttachment({ ...file, fileBytes: bytes })).storageUrl }
    }
    // Uploaded as a plain byte stream, then relabelled for the message only. The mail must carry
    // `image/png`, so the type in the composed message counts, not the one given at upload.
    const picture = { ...(await upload(files[0] ?? '', PICTURE)), mimeType: 'image/png', isInline: true }
    // Thirty ids of 74 or 75 characters make a header of more than 2200 characters, which has to
    // be folded between ids to stay within the line limit of SMTP.
    const references = Array.from({ length: 30 }, (_id, index) => `<${index}.${'x'.repeat(60)}@mail.test>`)
    // A line with a lone dot ends the data in SMTP unless it is escaped, some mail programs alter
    // a leading `From `, and blanks before a line break are easily lost. The last line is far
    // longer than SMTP allows.
    const text = `${subject}\n.\nFrom ${name}\n  ${otherName}  \t\n${subject.repeat(20)}`
    await api.sendEmail(
      composeData({
        accountId,
        clientSendId: 'intent',
        subject,
        to: [recipientOf(otherName, 'to@mail.test'), 'plain@mail.test'],
        cc: [recipientOf(name, 'cc@mail.test')],
        bcc: [recipientOf('Hidden', 'hidden@mail.test')],
        body: `<pre>${text}</pre><img src="/picture">`,
        inReplyTo: references.at(-1),
        references,
        attachments: [
          { ...picture, pageUrl: '/picture', contentId: 'vdv-1@mail.test' },
          ...(await Promise.all(files.map(filename => upload(filename, Buffer.from(filename))))),
        ],
      }),
    )

    // The defaults turn a mail that was never sent into a failed comparison instead of a
    // TypeError. `recipients` is the envelope, `content` the message itself.
    const [{ recipients = [], content = '' } = {}] = smtp.mails
    // The blind copy has to be in the envelope, or it would not be delivered; the next check makes
    // sure that the message does not show it.
    expect(recipients).toEqual(['to@mail.test', 'plain@mail.test', 'cc@mail.test', 'hidden@mail.test'])
    expect(content).not.toMatch(/^bcc:|hidden/im)
    // SMTP allows 998 bytes per line without the CRLF. `content` has one character per byte, so
    // its length can be compared directly.
    expect(Math.max(...content.split('\r\n').map(line => line.length))).toBeLessThan(999)
    const read = readMail(Buffer.from(content, 'latin1'))
    expect(read.faults).toEqual([])
    expect(read).toMatchObject({
      from: [[name, account.address]],
      to: [
        [otherName, 'to@mail.test'],
        ['', 'plain@mail.test'],
      ],
      cc: [[name, 'cc@mail.test']],
      headers: { subject, 'in-reply-to': references.at(-1), references: references.join(' ') },
    })
    // `/picture` in the body matches `pageUrl` of the attachment and is replaced by its content
    // id. Trimming hides no loss, because the text under test ends before the image tag.
    expect(read.body.trimEnd()).toBe(`<pre>${text}</pre><img src="cid:vdv-1@mail.test">`)
    // `files[0]` is expected twice, first as the picture and then as an ordinary attachment. The
    // ordinary files contain their own names, so swapped contents would be noticed.
    expect(read.files).toEqual([
      {
        filename: files[0],
        type: 'image/png',
        disposition: 'inline',
        contentId: '<vdv-1@mail.test>',
        base64: PICTURE.toString('base64'),
      },
      ...files.map(filename => ({
        filename,
        type: 'application/octet-stream',
        disposition: 'attachment',
        contentId: null,
        base64: Buffer.from(filename).toString('base64'),
      })),
    ])
  },
)

test.each(['gmail', 'outlook'] as const)(
  '%s: the backend gets names, files and pictures as they were written, and passes on no blind copy',
  async provider => {
    const { api, backend, mail } = await openMailApi({ messagesPerMailbox: 0 })
    startDelivery(backend.store)
    // The recipient is at the other provider, so each run covers sending from one and receiving at
    // the other.
    const [from, to] = [mail.of(provider), mail.of(provider === 'gmail' ? 'outlook' : 'gmail')]
    for (const [writing, { subject, people, files }] of Object.entries(WRITINGS)) {
      const [name = '', otherName = ''] = people
      // The reply names this message by `id`, but the recipient must see its `messageId` in the
      // references.
      const original = from.deliver({ subject: 'Question' })
      // The uploads run at the same time. `Promise.all` below keeps their order, so index 0 stays
      // the picture that the body refers to.
      const attachments = files.map(async (filename, index) => {
        const file = { filename, mimeType: 'image/png', size: PICTURE.length }
        const { storageUrl } = await api.uploadAttachment({ ...file, fileBytes: PICTURE })
        return { ...file, storageUrl, ...(index === 0 && { isInline: true, contentId: 'vdv-1@mail.test' }) }
      })
      const body = `<p>${subject}</p><img src="cid:vdv-1@mail.test">`
      await api.sendEmail(
        composeData({
          accountId: from.accountId,
          accountEmail: from.owner.address,
          clientSendId: writing,
          replyToMessageId: original.id,
          to: [recipientOf(otherName, to.owner.address)],
          cc: [recipientOf(name, 'cc@post.example')],
          bcc: ['hidden@post.example'],
          subject,
          body,
          attachments: await Promise.all(attachments),
        }),
      )
      // A subject that was changed on the way leaves `received` undefined, and the next check then
      // fails with the name of the writing.
      const received = to.messages.find(message => message.subject === subject)
      expect(received, writing).toMatchObject({
        to: [{ name: otherName, address: to.owner.address }],
        cc: [{ name, address: 'cc@post.example' }],
        written: { html: body },
        references: [original.messageId],
        attachments: files.map((filename, index) => ({
          filename,
          contentId: index === 0 ? 'vdv-1@mail.test' : undefined,
        })),
      })
      // Searches the whole stored message, so the address is found in whichever field it might
      // appear.
      expect(JSON.stringify(received)).not.toContain('hidden@')
    }
  },
)

// Columns: file name, given type, type in the mail, content, and optional marks of the attachment.
// MIME does not allow base64 for `multipart` and `message` types, so these two go out as plain
// byte streams. The letter has a line of 3000 characters, which would be too long without an
// encoding.
test.each([
  ['Notes.txt', 'text/plain', 'text/plain', 'Zürich'],
  ['Web page.mhtml', 'multipart/related', 'application/octet-stream', 'MIME-Version: 1.0'],
  ['Letter.eml', 'message/rfc822', 'application/octet-stream', `Subject: Hello\r\n\r\n${'x'.repeat(3000)}`],
  // From a draft that was begun on a phone. The text does not refer to it.
  ['Photo.png', 'image/png', 'image/png', 'photo', { isInline: true }],
  ['Scan.pdf', 'application/pdf', 'application/pdf', 'scan', { contentId: 'scan@mail.test' }],
])('%s arrives as a file beside the text, even if there is no text', async (...row) => {
  const [filename, mimeType, type, text, marks] = row
  const { api, accountId, smtp } = await openDirectMail()
  const file = { filename, mimeType, size: text.length }
  const { storageUrl } = await api.uploadAttachment({ ...file, fileBytes: Buffer.from(text) })
  await api.sendEmail(
    composeData({ accountId, clientSendId: 'i', body: '', attachments: [{ ...file, ...marks, storageUrl }] }),
  )
  const { content = '' } = smtp.mails[0] ?? {}
  const { body, files, faults } = readMail(Buffer.from(content, 'latin1'))
  expect({ body: body.trim(), faults }).toEqual({ body: '', faults: [] })
  const base64 = Buffer.from(text).toString('base64')
  // The last two rows are marked as inline or have a content id, but an empty body refers to
  // neither, so both marks must be gone.
  expect(files).toEqual([{ filename, type, disposition: 'attachment', contentId: null, base64 }])
  // Beside pictures of the text it would not be shown.
  expect(content).not.toContain('multipart/related')
  // Checks both directions: the text file has a charset, and the other types must not get one.
  expect(content.includes(`${mimeType}; charset=utf-8`)).toBe(mimeType === 'text/plain')
})

test('a file of the cloud drive is sent over SMTP although its original link has expired', async () => {
  const { api, backend, accountId, smtp, ...access } = await openDirectMail()
  const drives = createCloudFilesService(access)
  const [{ fileId, path } = {}] = (await drives.listOrvisto('/')).filter(({ isDir }) => !isDir)
  const file = { filename: 'Letter.docx', mimeType: 'application/octet-stream' }
  const picked = await drives.resolveOrvistoFile({ ...file, fileId, path })
  // Has to be read before the links are ended below, as it is the reference for the content that
  // arrives.
  const bytes = Buffer.from(await api.downloadAttachmentFromStorageUrl(picked.storageUrl))
  const files = backend.store.of(storedFiles)
  // Ends the links of all stored files, the picked one included, so sending cannot depend on a
  // link that is still valid.
  for (const stored of files.all()) files.set(stored.id, { ...stored, linkEndsAt: Date.now() })

  await api.sendEmail(composeData({ accountId, clientSendId: 'intent', attachments: [picked] }))
  const { files: received } = readMail(Buffer.from(smtp.mails[0]?.content ?? '', 'latin1'))
  expect(received).toMatchObject([{ filename: file.filename, base64: bytes.toString('base64') }])
})
