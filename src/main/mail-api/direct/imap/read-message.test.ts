import { randomBytes } from 'node:crypto'
import iconv from 'iconv-lite'
import { expect, test } from 'vitest'
import { openImap, openScriptedImap, plainMessage } from '#tests/support/mail-servers/open-imap.ts'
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

test('a message is found by its id alone and stays unread; a deleted one is not found', async () => {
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

test('the text of a message is read without its large files, also behind a small one', async () => {
  const { imap, deliver } = await openImap()
  const photo = Buffer.alloc(12 * 2 ** 20, 'pixels')
  const id = await deliver(
    withFiles(
      ['image/png', Buffer.alloc(9)],
      ['text/html', Buffer.from('Bye')],
      ['image/png', photo],
      ['message/rfc822', photo],
    ),
  )
  const [listed] = (await imap.list({})).emails
  for (const email of [await imap.read(id), listed]) {
    expect(email?.textBody).toMatch(/^See the files\s+Bye/)
    expect(email?.attachments.map(({ size }) => Math.round(size / 2 ** 20))).toEqual([0, 12, 12])
  }
})

test('files that are left out keep their names, also where the server tells them wrongly', async () => {
  const { imap, deliver } = await openImap({ charset_hints: ['gbk'] })
  const names = ['Invoice 2024.pdf', '会议记录.pdf']
  const headers = names.map(name => `application/pdf\r\nContent-Disposition: attachment; filename=${name}`)
  const photo = Buffer.alloc(3 * 2 ** 20)
  const files = headers.map(header => [header, Buffer.alloc(9)] as const)
  const several = await imap.read(
    await deliver(iconv.encode(withFiles(['image/png', photo], ...files), 'gbk')),
  )
  expect(several.attachments.map(({ filename }) => filename)).toEqual(['attachment-2.png', ...names])
  const lone = await imap.read(await deliver(`Content-Type: ${headers[0]}\r\n\r\n${'x\r\n'.repeat(2 ** 20)}`))
  expect(lone.attachments).toMatchObject([{ filename: names[0] }])
})

test('a server that tells wrong sizes cuts off no text, and makes no file smaller', async () => {
  const { imap, server, ref, sent } = await openScriptedImap()
  const source = withFiles(['image/png', Buffer.alloc(99)]).replace('See', 'See '.repeat(9999))
  const header = source.slice(0, source.indexOf('--b'))
  const parts = '("text" "plain" NIL NIL NIL "7bit" 9 1)("image" "png" NIL NIL NIL "base64" 9)'
  const literal = (text: string) => `{${text.length}}\r\n${text}`
  scriptInbox(server, [1])
  server.answer(/^UID FETCH/, ({ text }) => {
    const [, length = source.length] = /<0\.(\d+)>/.exec(text) ?? []
    const items = text.includes('BODYSTRUCTURE')
      ? `RFC822.SIZE 3000000 BODYSTRUCTURE (${parts} "mixed") BODY[HEADER] ${literal(header)}`
      : `BODY[] ${literal(source.slice(0, Number(length)))}`
    return [`* 1 FETCH (UID 1 FLAGS () ${items})`, 'OK Done']
  })
  const [listed] = (await imap.list({})).emails
  expect(listed).toMatchObject({ subject: 'Files' })
  expect(listed).not.toHaveProperty('textBody')
  const { textBody, attachments } = await imap.read(ref(1))
  expect(textBody).toMatch(/^(See ){9999} the files/)
  expect(attachments).toMatchObject([{ size: 99 }])
  // The whole message, with its files, only where the beginning does not do.
  expect(sent(/\[\]/).map(command => command.includes('<0.'))).toEqual([true, true, false])
})

test('attachments keep their bytes, and only real part numbers are asked for', async () => {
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

test('an attachment of 20 MiB downloads, one byte more stops, and the connection serves on', async () => {
  const { imap, deliver } = await openImap()
  const tooLarge = randomBytes(20 * 1024 * 1024 + 1)
  const largest = tooLarge.subarray(1)
  const id = await deliver(withFiles(['application/zip', tooLarge], ['application/zip', largest]))
  await expect(imap.attachment(id, '2')).rejects.toMatchObject({ code: 'attachment_too_large' })
  expect((await imap.attachment(id, '3')).content.equals(largest)).toBe(true)
})

test('files that load slowly leave a connection to the user, also while mail is read ahead', async () => {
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
