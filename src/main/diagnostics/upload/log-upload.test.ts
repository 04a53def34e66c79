/*
 * Runs the upload service against a local backend, from the request for a signed address through
 * the PUT of the archive to its registration. Faults planned on one of these three routes make an
 * upload retry, hang or fail. Each test then compares what the caller, the tracking, the log and
 * the backend's store have seen. The tests also check that temporary files are gone after an
 * upload and that secrets stay out of the log.
 */
import { expect, test, vi } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import type { Fault } from '#local-backend/http/faults.ts'
import { registeredFeedback } from '#local-backend/routes/registered-feedback.ts'
import type { LocalBackend } from '#local-backend/server.ts'
import { sessions } from '#local-backend/sessions.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { openUploads } from '#tests/support/open-uploads.ts'
import { type LogUploadProgress, LogUploadService } from './log-upload.ts'

const SIGN = 'GET /api/voice-realtime/feedback/get-upload-url'
const PUT = 'PUT /blob/{id}'
const SUBMIT = 'POST /api/voice-realtime/feedback/submit'

/**
 * Without a `totalTimeoutMs` the service falls back to its own limit, since a default also applies
 * to a property that is undefined.
 */
const openLogUpload = async ({ totalTimeoutMs }: Readonly<{ totalTimeoutMs?: number }> = {}) => {
  const machine = await openUploads()
  const { environment, session } = machine
  const uploads = new LogUploadService({ config: { clientId: 'client-1' }, environment, totalTimeoutMs })
  uploads.setTokenProvider({ getSessionId: () => session })
  const progress: LogUploadProgress[] = []
  return {
    ...machine,
    uploads,
    upload: () => uploads.uploadLogs(record => void progress.push(record), { trigger: 'anr_auto' }),
    // Drops the stages of an upload under way, so that only final ones remain. A list of exactly
    // one entry therefore proves that the upload ended once.
    lastStages: () =>
      progress.map(({ type }) => type).filter(type => !/ing_files|compress|uploading/.test(type)),
  }
}

test('logs are uploaded without the session and registered, and the signature is not logged', async () => {
  const readLog = captureLog()
  const machine = await openLogUpload()
  const { backend, session, uploads, upload, tracked, lastStages, leftovers, readArchive } = machine
  vi.spyOn(Math, 'random').mockReturnValue(0)
  // The first two PUTs are answered with 503 and the third succeeds, which is why three requests
  // are expected below.
  backend.faults.plan(PUT, { answer: json({}, 503) }, 2)
  const first = upload()
  // The first call marks itself as running before its first await, so this second call is turned
  // away at once. It gets the id of the running upload, which the first result must repeat.
  const { uploadId } = await uploads.uploadLogs()
  expect(await first).toEqual({ status: 'success', uploadId })

  const [registration] = backend.store.of(registeredFeedback).all()
  expect(registration).toMatchObject({
    feedback_type: 'debug_log',
    client_id: 'client-1',
    description: 'Vedovud auto diagnostic upload (anr)',
  })
  const files = await readArchive(registration?.blob_path)
  expect(Buffer.from(files['logs/app.log'] ?? []).toString()).toBe('what happened')

  const puts = backend.requests.to(PUT)
  // A retry must not add the session either, so the cookie is checked on all three attempts.
  expect(puts.map(({ headers }) => headers.cookie)).toEqual([undefined, undefined, undefined])
  expect(lastStages()).toEqual(['success'])
  expect(leftovers()).toEqual([])
  expect(tracked.map(([name]) => name)).toEqual([
    'feedback_logs_upload_started',
    'feedback_logs_upload_completed',
  ])
  const log = await readLog()
  // The second call above was turned away, and the last log line of the upload counts it.
  expect(log).toContain('dropped_count:1')
  for (const secret of [session, puts[0]?.query.get('sig')]) expect(log).not.toContain(secret)
})

test('logs are not registered for a user who signs in while they are sent', async () => {
  const { backend, session, uploads, upload } = await openLogUpload()
  // The provider reads this variable at each call, so changing it acts as another user signing in.
  let current = session
  uploads.setTokenProvider({ getSessionId: () => current })
  // Holds the PUT open, so that the change of user falls between the signing and the registration.
  const put = Promise.withResolvers<void>()
  backend.faults.plan(PUT, { heldUntil: put.promise })
  const uploading = upload()
  await backend.requests.waitFor(PUT)
  current = backend.store.of(sessions).open()
  put.resolve()
  expect(await uploading).toMatchObject({ status: 'failed' })
  expect(backend.store.of(registeredFeedback).all()).toEqual([])
})

/**
 * One way for an upload to fail: the fault, the route it hits and the error the caller must get.
 * `stage` is the final progress record and counts as "failed" when left out.
 */
type Ending = Readonly<{
  what: string
  at: typeof SIGN | typeof PUT | typeof SUBMIT
  fault: Fault
  error: string
  stage?: string
  totalTimeoutMs?: number
  meanwhile?: (uploads: LogUploadService, backend: LocalBackend) => Promise<void>
}>

/**
 * Waits until the PUT has arrived, so that the cancel hits a request under way and not the making
 * of the bundle.
 */
const cancelDuringPut: Ending['meanwhile'] = async (uploads, backend) => {
  await backend.requests.waitFor(PUT)
  uploads.cancelUpload()
}

/**
 * This promise never settles, so only an abort by the timeout or by a cancel can end the request.
 */
const hanging = { heldUntil: new Promise(() => {}) }
/**
 * The address has a signature but no blob path. The signature is a marker that the test looks for
 * in the log.
 */
const signedWithoutPath = ok({ data: { upload_url: 'http://127.0.0.1/blob/1?sig=S3CR3T' } })

test.for<Ending>([
  { what: 'refused by the blob store', at: PUT, fault: { answer: json({}, 403) }, error: 'put_failed' },
  { what: 'without a path', at: SIGN, fault: { answer: signedWithoutPath }, error: 'presign_failed' },
  {
    what: 'not registered',
    at: SUBMIT,
    fault: { answer: json({ status: 5 }) },
    error: 'metadata_api_status_5',
  },
  {
    what: 'met by a login page',
    at: SUBMIT,
    fault: { answer: { status: 200, body: '<html>' } },
    error: 'metadata_api_status_-1',
  },
  {
    what: 'cancelled',
    at: PUT,
    fault: hanging,
    meanwhile: cancelDuringPut,
    error: 'cancelled',
    stage: 'cancelled',
  },
  { what: 'too slow', at: PUT, fault: hanging, totalTimeoutMs: 500, error: 'timeout', stage: 'timeout' },
])('an upload that is $what ends once, and leaves nothing behind', async testCase => {
  const { at, fault, error, stage = 'failed', meanwhile, totalTimeoutMs } = testCase
  const readLog = captureLog()
  const { backend, uploads, upload, tracked, lastStages, leftovers } = await openLogUpload({ totalTimeoutMs })
  backend.faults.plan(at, fault)
  const uploading = upload()
  // Runs while the upload is pending. Awaiting the upload first would block forever on a PUT that
  // only the cancel can end.
  await meanwhile?.(uploads, backend)
  expect(await uploading).toMatchObject({ status: 'failed', error })
  expect(lastStages()).toEqual([stage])
  expect(leftovers()).toEqual([])
  expect(backend.store.of(registeredFeedback).all()).toEqual([])
  // `cancelUpload` tracks a cancel itself, without properties, and no failure event follows it.
  // The other endings, the timeout included, are tracked as failures with their error.
  const ending =
    stage === 'cancelled'
      ? ['feedback_logs_upload_cancelled', undefined]
      : ['feedback_logs_upload_failed', { error }]
  // The first event is the start of the upload. One more must follow, and no second ending.
  expect(tracked.slice(1)).toEqual([ending])
  expect(await readLog()).not.toContain('S3CR3T')

  // The next upload can start.
  expect((await uploads.uploadLogs()).status).not.toBe('already_in_progress')
})
