/*
 * Tests uploads from the client's side: through the real API service, and with bare requests where
 * a wrong address, header or session is needed. One test runs the backend as a process of its own,
 * so that it can be killed between the upload and the download.
 */
import { expect, test } from 'vitest'
import { createEmailApiService } from '#main/mail-api/email-api-service.ts'
import { runBackendProcess } from '#tests/support/app/backend-process.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { testKeychain } from '#tests/support/test-keychain.ts'
import { sessions } from '../sessions.ts'
import { Users } from '../users.ts'

const file = { filename: 'note.txt', mimeType: 'text/plain', fileBytes: Buffer.from('Dear Grace') }

test('uploads of "Your own mail" survive a kill of the backend', async () => {
  const dataFolder = temporaryFolder()
  const users = new Users({ dataFolder })
  // The session is opened here and the users are closed again before the backend process starts on
  // the same folder, which must then recognise the session.
  const sessionId = users.own?.of(sessions).open() ?? null
  users.close()
  const start = async () => {
    const { origin, kill } = await runBackendProcess(dataFolder)
    const environment = { getURL: (path: string) => origin + path }
    return {
      kill,
      api: createEmailApiService({
        auth: { getSessionId: () => sessionId },
        environment,
        keychain: testKeychain,
      }),
    }
  }
  const first = await start()
  const { storageUrl } = await first.api.uploadAttachment(file)
  await first.kill()
  // The second process shares nothing with the first but the data folder, so the bytes must have
  // come from there.
  expect(await (await start()).api.downloadAttachmentFromStorageUrl(storageUrl)).toEqual(file.fileBytes)
})

test('the blob store accepts only signed uploads, and needs no headers of the application', async () => {
  const { auth, environment } = await openMailApi()
  const cookie = `session_id=${auth.getSessionId()}`
  const target = await fetch(environment.getURL('/api/get_upload_url'), { headers: { cookie } })
  const url = ((await target.json()) as { data: { upload_image_url: string } }).data.upload_image_url
  const put = async (address: string, headers = {}) =>
    (
      await fetch(address, {
        method: 'PUT',
        body: 'x',
        headers: { 'x-ms-blob-type': 'BlockBlob', ...headers },
      })
    ).status
  // In order: no signature, an altered signature, a signature for another file id, a cookie, an
  // application header, and the untouched address. The last one succeeds, which shows that the
  // earlier refusals were due to the changes and did not use up the grant.
  expect([
    await put(url.replace(/\?.*/, '')),
    await put(`${url}x`),
    await put(url.replace('?', 'other?')),
    await put(url, { cookie }),
    await put(url, { 'VX-App-Id': 'app' }),
    await put(url),
  ]).toEqual([403, 403, 403, 400, 400, 201])
})

test("another user's file, ids that lead out of the folder and bodies of another shape are refused", async () => {
  const { api, backend, auth, environment } = await openMailApi()
  const { fileWrapperUrl } = await api.uploadInlineImage(file)
  const stranger = backend.users.add(
    { name: 'Ann Lee', email: 'ann@firm.example' },
    { messagesPerMailbox: 1 },
  )
  // A valid session of a second user, so the refusals below concern ownership and not a missing
  // sign-in.
  const strangerId = stranger.of(sessions).open()
  const ask = async (sessionId: string | null, path: string, body?: object) => {
    const headers = { cookie: `session_id=${sessionId}` }
    return (
      await fetch(environment.getURL(path), {
        headers,
        ...(body && { method: 'POST', body: JSON.stringify(body) }),
      })
    ).status
  }
  const { pathname } = new URL(fileWrapperUrl)
  const fromStorage = `/api/vu-zodar/attachment/preview-from-storage?storage_url=${fileWrapperUrl}`
  // The owner gets the file. The stranger gets 404 by both ways of reading it, the same answer as
  // for a file that does not exist. The encoded slash in the last path must not lead to the
  // database beside the folder.
  expect([
    await ask(auth.getSessionId(), pathname),
    await ask(strangerId, pathname),
    await ask(strangerId, fromStorage),
    await ask(auth.getSessionId(), '/api/files/s/..%2Fstore.sqlite'),
  ]).toEqual([200, 404, 404, 404])
  // One body that fits none of these routes. The path is passed to `expect` as its message, so a
  // failure names the route.
  for (const path of [
    'send',
    'draft/upsert',
    'draft/delete',
    'schedule-send',
    'scheduled/cancel',
    'outlook-group-reply',
  ])
    expect(
      await ask(auth.getSessionId(), `/api/vu-zodar/emails/${path}`, { to: 'a', draft_id: 1 }),
      path,
    ).toBe(400)

  const strangerApi = createEmailApiService({
    auth: { getSessionId: () => strangerId },
    environment,
    keychain: testKeychain,
  })
  const accountId = `${stranger.sample?.mailboxes()[0]?.accountId}`
  // The stranger sends from a mailbox of their own, so only the attachment, which belongs to the
  // first user, can cause the refusal.
  const attachments = [{ ...file, size: 10, storageUrl: fileWrapperUrl }]
  await expect(strangerApi.sendEmail(composeData({ accountId, attachments }))).rejects.toMatchObject({
    code: 'attachment_not_found',
  })
})
