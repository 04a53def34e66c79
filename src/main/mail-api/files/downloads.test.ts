/*
 * Runs attachment downloads through the mail API against local servers, covering valid files,
 * answers that must surface as errors, sharing between parallel callers, and an IMAP message read
 * from its own server. The API tests take an account from the sample mail, build a target from it
 * and compare bytes or error codes. The request log of the backend then shows how many requests
 * were needed. Faults and account troubles are set on the backend before the call they should
 * affect, so the order of steps within a test matters.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { accountTroubles } from '#local-backend/mail/accounts.ts'
import { openDirectMail } from '#tests/support/mail-servers/open-direct-mail.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { createEmailApiService } from '../email-api-service.ts'

test.each(['gmail', 'outlook', 'imap'] as const)(
  'sample attachments of every type are valid: %s',
  async platform => {
    const { api, mail } = await openMailApi()
    const { accountId, messages } = mail.of(platform)
    const files = messages.flatMap(({ id, attachments }) =>
      attachments.map(file => ({ ...file, messageId: id })),
    )
    // A later file replaces an earlier one with the same MIME type, so one file per type is
    // downloaded.
    const oneOfEachType = new Map(files.map(file => [file.mimeType, file]))
    expect(oneOfEachType.size).toBeGreaterThan(4)
    for (const { id, size, filename, messageId } of oneOfEachType.values()) {
      const bytes = await api.downloadAttachment({
        platform,
        accountId,
        messageId,
        filename,
        attachmentId: id,
      })
      // Word and Excel files are zip archives, so they begin with PK too. An extension that is not
      // listed gives an empty start, and then the length alone is compared.
      const start =
        { pdf: '%PDF', docx: 'PK', xlsx: 'PK', zip: 'PK', jpg: '\xff\xd8', ics: 'BEGIN:' }[
          filename.replace(/.*\./, '')
        ] ?? ''
      expect([bytes.length, String.fromCharCode(...bytes.subarray(0, start.length))]).toEqual([size, start])
    }
  },
)

test('an answer that is no file is never returned as one', async () => {
  const { api, backend, mail, environment, keychain } = await openMailApi()
  const { accountId } = mail.of('outlook')
  const target = { platform: 'outlook', accountId, messageId: 'm', attachmentId: 'a', filename: 'a.pdf' }
  // Each case changes one field of a valid Outlook target. A bare UUID counts as the id of an
  // unsynced draft, and the IMAP case fails because the account id is still that of the Outlook
  // account.
  for (const [given, code] of [
    [{ messageId: randomUUID() }, 'draft-not-synced'],
    [{ platform: 'imap' }, 'imap_account_required'],
    [{ messageId: '..' }, 'invalid_request'],
  ] as const)
    await expect(api.downloadAttachment({ ...target, ...given })).rejects.toMatchObject({ code })
  await expect(api.downloadAttachmentFromStorageUrl('  ')).rejects.toMatchObject({
    code: 'storage-url-missing',
  })
  // The four refusals above must come before any network traffic, so this check has to stay ahead
  // of the calls below, which do send requests.
  expect(backend.requests.all).toEqual([])

  // Encoding turns this id into the single segment ..%2F..%2Fx, which is not a bare dot segment.
  // The request is therefore sent, and the server's 404 comes back as an HTTP error.
  await expect(api.downloadAttachment({ ...target, messageId: '../../x' })).rejects.toMatchObject({
    code: 'attachment-http-error',
    status: 404,
  })
  const signedOut = createEmailApiService({ environment, keychain, auth: { getSessionId: () => 'ended' } })
  await expect(signedOut.downloadAttachment(target)).rejects.toMatchObject({ code: 'not_logged_in' })

  backend.store.of(accountTroubles).set(accountId, { isGrantRevoked: true })
  await expect(api.downloadAttachment(target)).rejects.toMatchObject({ code: 'needs_reauth' })
  // With all three group ids the account gate is skipped, so the outcome is a plain HTTP error
  // instead of needs_reauth.
  await expect(
    api.downloadAttachment({ ...target, groupId: 'g', conversationId: 'c', postId: 'p' }),
  ).rejects.toMatchObject({ code: 'attachment-http-error' })
})

test('parallel requests for a file load it once, and again after an error', async () => {
  const { api, backend, mail } = await openMailApi()
  const { accountId, messages } = mail.of('gmail')
  const message = messages.find(({ attachments }) => attachments.length > 0)
  const { id: attachmentId = '', filename = '', size } = message?.attachments[0] ?? {}
  const target = { platform: 'gmail', accountId, messageId: message?.id ?? '', attachmentId, filename }
  // The second target is a copy, which shows that requests are matched by content and not by
  // object identity.
  const askTwice = () => Promise.allSettled([target, { ...target }].map(api.downloadAttachment))
  backend.faults.plan('GET /api/vu-zodar/gmail/attachment/{...path}', {
    answer: refusal(404, 'gone', 'Gone'),
  })
  // One planned refusal rejects both callers, so they must have shared a request.
  expect((await askTwice()).map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  expect(await askTwice()).toMatchObject([{ value: { length: size } }, { value: { length: size } }])
  // Four calls made two requests: the refused one, and the one that served the second pair.
  expect(backend.requests.all).toHaveLength(2)
})

test('the attachment of an IMAP message comes from its own server', async () => {
  const { api, accountId, connectOtherClient } = await openDirectMail()
  const content = randomBytes(600)
  // The text is part 1 and the PDF is part 2, which is where the attachment id 2 below comes from.
  // The empty strings end the headers of the message and of each part.
  const lines = [
    'Subject: Plans',
    'Content-Type: multipart/mixed; boundary=b',
    '',
    '--b',
    '',
    'See the file',
    '--b',
    'Content-Type: application/pdf',
    'Content-Disposition: attachment; filename=a.pdf',
    'Content-Transfer-Encoding: base64',
    '',
    content.toString('base64'),
    '--b--',
  ]
  await (await connectOtherClient()).append('INBOX', lines.join('\r\n'))
  const { emails } = await api.listEmails({ accountId, folderId: 'INBOX' })
  const target = {
    platform: 'imap',
    accountId,
    messageId: `${emails[0]?.id}`,
    attachmentId: '2',
    filename: 'a.pdf',
  }
  expect(await api.downloadAttachment(target)).toEqual(content)
})
