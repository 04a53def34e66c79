import { randomBytes } from 'node:crypto'
import iconv from 'iconv-lite'
import { expect, test } from 'vitest'
import { openImap, openScriptedImap, plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { multipart, rawMail } from '#tests/support/mail-servers/raw-mail.ts'
import { scriptInbox } from '#tests/support/mailbox/scripted-inbox.ts'

const NOT_FOUND = { code: 'not_found' }

const withFiles = (...files: (readonly [type: string, content: Buffer])[]): string =>
  [
    'Subject: Files\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nSee the files',
    ...files.map(([type, content]) => {
      const lines = content.toString('base64').replace(/.{76}/g, '$&\r\n')
      return `--b\r\nContent-Type: ${type}\r\nContent-Transfer-Encoding: base64\r\n\r\n${lines}`
    }),
    '--b--\r\n',
  ].join('\r\n')

test('a message is found by its id alone and stays unread, and a deleted one is not found', async () => {
  const { imap, deliver } = await openImap()
  const source = plainMessage('Kept', 'Grüße')
  const id = await deliver(source, { folder: 'Archive' })
  expect((await imap.raw(id)).toString()).toBe(source)
  await imap.read(id, 'Archive')
  expect(await imap.read(id)).toMatchObject({ id, folderId: 'Archive', textBody: 'Grüße\n', unread: true })
  await imap.mutate([id], 'delete')
  await expect(imap.read(id)).rejects.toMatchObject(NOT_FOUND)
  await expect(imap.raw(id)).rejects.toMatchObject(NOT_FOUND)
  await expect(imap.attachment(id, '2')).rejects.toMatchObject(NOT_FOUND)
})

test('the text of a message is read without its large files, even if it continues after them', async () => {
  const { imap, deliver } = await openImap()
  const photo = Buffer.alloc(12 * 2 ** 20, 'pixels')
  const id = await deliver(
    withFiles(
      ['image/png', Buffer.alloc(9)],
      ['image/png', photo],
      ['text/html', Buffer.from('Bye')],
      ['message/rfc822', photo],
    ),
  )
  const [listed] = (await imap.list({})).emails
  for (const email of [await imap.read(id), listed]) {
    expect(email?.textBody).toMatch(/^See the files\s+Bye/)
    expect(email?.attachments.map(({ size }) => Math.round(size / 2 ** 20))).toEqual([0, 12, 12])
  }
})

test('a large message is read like a small one, including names that the server reports wrongly', async () => {
  const { imap, deliver } = await openImap({ charset_hints: ['gbk'] })
  const names = ['Invoice 2024.pdf', '会议记录.pdf']
  const fileNamed = (name: string, ...content: string[]) =>
    rawMail(
      'Content-Type: application/pdf',
      `Content-Disposition: attachment; filename=${name}`,
      '',
      ...content,
    )
  const text = (kind: string, body: string) => rawMail(`Content-Type: text/${kind}`, '', body)
  const letter = multipart('alternative', text('plain', 'Hello'), text('html', '<p>Hello</p>'))
  const read = async (source: Buffer) => {
    await deliver(iconv.encode(source.toString(), 'gbk'))
    const [email] = (await imap.list({ limit: 1 })).emails
    return [email?.textBody, email?.htmlBody, email?.attachments.map(({ filename }) => filename)]
  }
  const withPhoto = (lines: number) => {
    const photo = rawMail('Content-Type: image/png', '', 'x\r\n'.repeat(lines))
    const files = names.map(name => fileNamed(name))
    const digest = multipart(
      'digest',
      rawMail('Content-Type: message/rfc822', '', text('plain', 'Tea is ready')),
    )
    return multipart('mixed', letter, photo, text('plain', 'Sent from my phone'), digest, ...files)
  }
  const large = await read(withPhoto(2 ** 17))
  expect(large).toEqual(await read(withPhoto(1)))
  expect(large).toEqual([
    expect.stringMatching(/^Hello\s+Sent from my phone\s+Tea is ready/),
    expect.stringContaining('<p>Hello</p>'),
    ['attachment-2.png', ...names],
  ])
  const [forwardedText] = await read(rawMail('Content-Type: message/rfc822', '', withPhoto(2 ** 17)))
  expect(forwardedText).toMatch(/Hello\s+Sent from my phone/)
  expect(await read(fileNamed(names[0] ?? '', 'x\r\n'.repeat(2 ** 20)))).toEqual([null, null, [names[0]]])
})

test('a large multipart without a boundary shows its text', async () => {
  const { imap, deliver } = await openImap()
  const text = 'See the plan\r\n'.repeat(30_000)
  const id = await deliver(rawMail('Content-Type: multipart/mixed', '', text))
  for (const email of [await imap.read(id), ...(await imap.list({})).emails])
    expect(email.textBody?.length).toBeGreaterThan(300_000)
})

test('the text of a large message is read even if a server returns one section of a part at a time, or none', async () => {
  const { imap, server, ref } = await openScriptedImap()
  const source = withFiles(['image/png', Buffer.alloc(99)])
  const parts = '("text" "plain" NIL NIL NIL "7bit" 9 1)("image" "png" NIL NIL NIL "base64" 9)'
  const sections: Record<string, string | undefined> = {
    HEADER: source.slice(0, source.indexOf('--b')),
    '1': 'See the files',
    '1.MIME': '\r\n',
    '': source,
  }
  const literal = (content?: string) => (content ? `{${content.length}}\r\n${content}` : 'NIL')
  scriptInbox(server, [1])
  let given = 1
  server.answer(/^UID FETCH/, ({ text }) => {
    const asked = Array.from(text.matchAll(/BODY\.PEEK\[(.*?)\]/g), ([, section = '']) => section)
    const items = asked
      .filter((section, index) => index < given || !/\d/.test(section))
      .map(section => `BODY[${section}] ${literal(sections[section])}`)
    const structure = `RFC822.SIZE 3000000 BODYSTRUCTURE (${parts} "mixed")`
    return [`* 1 FETCH (UID 1 FLAGS () ${structure} ${items.join(' ')})`, 'OK Done']
  })
  const [listed] = (await imap.list({})).emails
  expect(listed?.textBody?.trim()).toBe('See the files')
  given = 0
  const email = await imap.read(ref(1))
  expect(email.textBody?.trim()).toBe('See the files')
  expect(email.attachments).toMatchObject([{ size: 99 }])
  given = 2
  sections['1'] = undefined
  expect((await imap.read(ref(1))).textBody?.trim()).toBe('See the files')
})

test('a photo sent without text has an empty text, even if the server returns NIL for it', async () => {
  const { imap, server } = await openScriptedImap()
  const parts = '("text" "plain" NIL NIL NIL "7bit" 0 0)("image" "png" NIL NIL NIL "base64" 400000)'
  const header = 'Subject: Photo\r\n\r\n'
  scriptInbox(server, [1])
  server.answer(/^UID FETCH/, ({ text }) => {
    const asked = Array.from(text.matchAll(/BODY\.PEEK\[(\d.*?)\]/g), ([, section]) => `BODY[${section}] NIL`)
    const known = `RFC822.SIZE 400000 BODYSTRUCTURE (${parts} "mixed") BODY[HEADER] {${header.length}}\r\n${header}`
    return [`* 1 FETCH (UID 1 FLAGS () ${[known, ...asked].join(' ')})`, 'OK Done']
  })
  expect((await imap.list({})).emails).toMatchObject([{ subject: 'Photo', snippet: ' ', textBody: '\n' }])
})

test('attachments keep their bytes, and only valid part numbers are requested', async () => {
  const { imap, deliver } = await openImap()
  const latin = Buffer.from('Grüße \r\n', 'latin1')
  const id = await deliver(
    withFiles(['text/plain; charset=iso-8859-1; name=note.txt', latin], ['application/pdf', Buffer.alloc(0)]),
  )
  expect(await imap.attachment(id, '2')).toEqual({
    content: latin,
    mimeType: 'text/plain',
    filename: 'note.txt',
  })
  expect(await imap.attachment(id, '3')).toMatchObject({ content: Buffer.alloc(0), filename: 'attachment-3' })
  await expect(imap.attachment(id, '4')).rejects.toMatchObject(NOT_FOUND)
  for (const part of ['0', '01', '1..2', '1.', '', '2\n', '1]<0.1> BODY[2'])
    await expect(imap.attachment(id, part)).rejects.toMatchObject({ code: 'invalid_request' })
})

test('an attachment of 20 MiB is downloaded, one more byte is refused, and the connection stays usable', async () => {
  const { imap, deliver } = await openImap()
  const tooLarge = randomBytes(20 * 1024 * 1024 + 1)
  const largest = tooLarge.subarray(1)
  const id = await deliver(withFiles(['application/zip', tooLarge], ['application/zip', largest]))
  await expect(imap.attachment(id, '2')).rejects.toMatchObject({ code: 'attachment_too_large' })
  expect((await imap.attachment(id, '3')).content.equals(largest)).toBe(true)
})

test('slow downloads leave one connection to the user, even while mail is read ahead', async () => {
  const { imap, server, ref, sent } = await openScriptedImap()
  scriptInbox(server, [1])
  const slowly = Promise.withResolvers<void>()
  server.answer(/^UID FETCH/, () => slowly.promise.then(() => ['OK Done']))
  const ahead = imap.read(ref(1), undefined, 'prefetch')
  const files = Promise.allSettled(Array.from({ length: 6 }, () => imap.attachment(ref(1), '2')))
  await expect.poll(() => sent(/^UID FETCH/)).toHaveLength(3)
  expect(await imap.folders()).toHaveLength(1)
  slowly.resolve()
  await expect(ahead).rejects.toMatchObject(NOT_FOUND)
  expect(await files).toEqual(
    Array(6).fill({ status: 'rejected', reason: expect.objectContaining(NOT_FOUND) }),
  )
})
