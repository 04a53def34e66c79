/*
 * Checks the three ways of uploading by planning faults at the blob store and the backend, then
 * reading back the file or the error. Each test opens its own API with a captured log and a
 * replaced tracking service. At the end it compares the telemetry events, which show the way that
 * succeeded or the failure that was reported. Reading the events also searches log and events for
 * signatures, so a test that skips this step loses that check.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { trackingService } from '#main/foundation/tracking/service.ts'
import { FALLBACK_UPLOAD_MAX_BYTES } from '#shared/mail/limits.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'

const BLOB = 'PUT /blob/{id}'
const PROXY = 'POST /api/files/upload_fallback'

const file = { filename: 'note.txt', mimeType: 'text/plain', fileBytes: Buffer.from('Dear Grace') }

const openUploads = async () => {
  // Capturing starts before the API opens, so its first log lines are searched as well.
  const readLog = captureLog()
  const { api, backend } = await openMailApi()
  const track = vi.spyOn(trackingService, 'track').mockReturnValue(undefined)
  onTestFinished(() => track.mockRestore())
  return {
    api,
    backend,
    /** Also checks that neither the log nor an event contains a signature. */
    async readEvents() {
      const told = (await readLog()) + JSON.stringify(track.mock.calls)
      for (const { query } of backend.requests.to(BLOB)) expect(told).not.toContain(query.get('sig'))
      return track.mock.calls
        .filter(([name]) => name.startsWith('attachment_upload_'))
        .map(([name, event]) => [name.split('_')[2], event?.method, event?.status].filter(Boolean).join(' '))
    },
  }
}

test('pictures and files for the agent get a file-wrapper URL', async () => {
  const { api, readEvents } = await openUploads()
  for (const upload of [api.uploadInlineImage, api.uploadAgentFile]) {
    const { fileWrapperUrl } = await upload(file)
    expect(fileWrapperUrl).toContain('/api/files/s/')
    // Reading the file back shows that the returned URL leads to the uploaded bytes, not merely
    // that it looks right.
    expect(await api.downloadAttachmentFromStorageUrl(fileWrapperUrl)).toEqual(file.fileBytes)
  }
  expect(await readEvents()).toEqual(['started', 'succeeded direct', 'started', 'succeeded direct'])
})

test('an expired signature is replaced', async () => {
  const { api, backend, readEvents } = await openUploads()
  const held = Promise.withResolvers<void>()
  // The first PUT is held at the backend while the clock moves 121 seconds on. Once released, its
  // signature is past the two minutes, so the store refuses it and a new one is needed.
  backend.faults.plan(BLOB, { heldUntil: held.promise })
  const uploading = api.uploadAttachment(file)
  await backend.requests.waitFor(BLOB)
  // Only Date is replaced. Real timers have to keep running, or the requests under way could
  // stall.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 121_000 })
  onTestFinished(() => void vi.useRealTimers())
  held.resolve()
  expect(await api.downloadAttachmentFromStorageUrl((await uploading).storageUrl)).toEqual(file.fileBytes)
  expect(await readEvents()).toEqual(['started', 'succeeded direct_retry'])
})

test('if the blob store is blocked, the file goes through the backend', async () => {
  const { api, backend, readEvents } = await openUploads()
  // The fault has to last, because a single dropped PUT would be made good by the retry and the
  // fallback would not be reached.
  backend.faults.plan(BLOB, { drop: 'before-effect' }, Number.POSITIVE_INFINITY)
  const { storageUrl, pageUrl } = await api.uploadAttachment(file)
  expect([await api.downloadAttachmentFromStorageUrl(storageUrl), pageUrl]).toEqual([file.fileBytes, null])
  expect(await readEvents()).toEqual(['started', 'succeeded fallback'])
})

// The columns are the file size, the method named in the failure event, and the number of requests
// to the fallback. An empty file and one a byte over the limit must not reach it.
test.each([
  [1, 'fallback', 1],
  [0, 'direct_retry', 0],
  [FALLBACK_UPLOAD_MAX_BYTES + 1, 'direct_retry', 0],
])('if no upload of %i bytes works, the first error is reported', async (size, method, proxied) => {
  const { api, backend, readEvents } = await openUploads()
  // The two plans are used in turn: 403 for the first PUT and 500 for the retry. The caller must
  // see the 403.
  backend.faults.plan(BLOB, { answer: { status: 403 } })
  backend.faults.plan(BLOB, { answer: { status: 500 } })
  backend.faults.plan(PROXY, { answer: json({}, 502) })
  await expect(api.uploadAttachment({ ...file, fileBytes: new Uint8Array(size) })).rejects.toMatchObject({
    message: 'uploadAttachment: Azure PUT failed status:403',
    status: 403,
  })
  expect(backend.requests.to(PROXY)).toHaveLength(proxied)
  expect(await readEvents()).toEqual(['started', `failed ${method} 403`])
})

test('an abort ends the upload, and is not reported as an error', async () => {
  const { api, backend, readEvents } = await openUploads()
  const caller = new AbortController()
  // This promise never settles, so the PUT is certain to be still waiting when the caller aborts.
  backend.faults.plan(BLOB, { heldUntil: new Promise(() => {}) })
  const uploading = api.uploadAttachment({ ...file, signal: caller.signal })
  await backend.requests.waitFor(BLOB)
  caller.abort()
  await expect(uploading).rejects.toMatchObject({ name: 'AbortError' })
  // The two requests are the one for the address and the held PUT. A third would mean that the
  // abort led to a retry.
  expect([backend.requests.all.length, await readEvents()]).toEqual([2, ['started']])
})

test('nothing is uploaded without an address for later use', async () => {
  const { api, backend, readEvents } = await openUploads()
  // The answer has an address to upload to but no permanent reference. The failure happens before
  // a PUT and has no HTTP status, hence the -1 in the event.
  backend.faults.plan('GET /api/get_upload_url', { answer: ok({ data: { upload_image_url: 'http://x' } }) })
  await expect(api.uploadAttachment(file)).rejects.toThrow('did not return private_storage_url')
  expect(await readEvents()).toEqual(['started', 'failed direct -1'])
})
