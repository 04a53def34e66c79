/*
 * Submits feedback to a local backend and compares three things: what the two servers received,
 * what was tracked and what the caller got back. The cases are a complete report, one without
 * logs, logs that fail at each of their stages, and a refusal by the first server. The copy for
 * the second server travels in the background, so tests that look at it wait for it first.
 */
import { rmSync } from 'node:fs'
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { feedback } from '#local-backend/routes/feedback.ts'
import { registeredFeedback } from '#local-backend/routes/registered-feedback.ts'
import type { FeedbackSubmission } from '#shared/types/feedback.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { openUploads } from '#tests/support/open-uploads.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { submitFeedback } from './feedback.ts'

const POST = 'POST /api/feedback'
const SECOND_POST = 'POST /api/voice-realtime/feedback/submit'

const toBase64 = (text: string) => Buffer.from(text).toString('base64')

/**
 * A complete report, of which a test replaces single fields through submit. The text has 11
 * characters, which is the tracked content_length.
 */
const REPORT: FeedbackSubmission = {
  content: 'It is slow.',
  images: [`data:image/jpeg;base64,${toBase64('photo')}`],
  feedbackType: 'bug_report',
  includeLogs: true,
  screenshotBase64: toBase64('window'),
  rendererContext: { route: '/inbox', recentErrors: [], memoryMB: 1, windowSize: { w: 800, h: 600 } },
}

const openFeedback = async () => {
  const machine = await openUploads()
  const { backend, environment, tracked } = machine
  // The session is read anew whenever it is asked for, so a test can sign the user out between two
  // submissions.
  const user = { session: machine.session as string | null }
  return {
    ...machine,
    user,
    received: () => backend.store.of(feedback).all(),
    /** Waits for the second copy, which the application itself does not wait for. */
    waitForCopy: () => waitFor('the copy', () => backend.store.of(registeredFeedback).all()[0]),
    trackedNames: () => tracked.map(([name]) => name),
    submit: (change: Partial<FeedbackSubmission> = {}) =>
      submitFeedback(
        { ...REPORT, ...change },
        { getSessionId: () => user.session },
        { config: { clientId: 'client-1' }, environment },
      ),
  }
}

test('feedback arrives with its picture and an archive with the window and the logs', async () => {
  const machine = await openFeedback()
  const { backend, received, waitForCopy, readArchive, tracked, leftovers, submit } = machine
  const result = await submit()
  expect(result).toEqual({ success: true, feedbackId: expect.any(String), logs: 'attached' })

  const [item] = received()
  expect(item).toMatchObject({ content: 'It is slow.', feedback_type: 'bug_report' })
  // The address is built from the version and the name of the platform.
  expect(item?.url).toMatch(/^vedovud:\/\/\d+\.\d+\.\d+\/\w/)
  expect(String(await backend.store.uploads.read(item?.images[0] ?? ''))).toBe('photo')
  const files = await readArchive(item?.log_blob_path)
  const texts = ['logs/app.log', 'screenshot.jpg'].map(name => String(Buffer.from(files[name] ?? [])))
  expect(texts).toEqual(['what happened', 'window'])
  // The submission names no cache folder, and feedback passes on no folder of hang reports, so
  // neither may appear.
  expect(Object.keys(files).filter(name => /^(cache|diagnostics)/.test(name))).toEqual([])

  // The second server gets its own fixed type instead of bug_report, but the same path to the
  // archive, which is uploaded once.
  expect(await waitForCopy()).toMatchObject({
    feedback_type: 'issue_report',
    description: 'It is slow.',
    client_id: 'client-1',
    blob_path: item?.log_blob_path,
    file_format: 'zip',
  })
  expect(leftovers()).toEqual([])
  // The skipped first event is feedback_bundle_created, which carries the size of the archive.
  expect(tracked.slice(1)).toEqual([
    ['feedback_bundle_uploaded', { success: true }],
    [
      'feedback_submitted',
      {
        content_length: 11,
        image_count: 1,
        include_logs: true,
        logs_attached: true,
        feedback_type: 'bug_report',
      },
    ],
  ])
})

test('without logs, neither they nor the picture of the window are sent', async () => {
  const { backend, received, waitForCopy, submit } = await openFeedback()
  expect(await submit({ includeLogs: false })).toMatchObject({ success: true, logs: 'not_requested' })
  expect(await waitForCopy()).not.toHaveProperty('blob_path')
  expect(received()[0]).not.toHaveProperty('log_blob_path')
  // The wait for the copy above ensures that the second post is already recorded. Any request for
  // an upload would show up here too.
  expect(backend.requests.all.map(({ method, path }) => `${method} ${path}`)).toEqual([POST, SECOND_POST])
})

test.for(['bundle', 'presign', 'put'] as const)(
  'a text is sent although its logs fail at the stage "%s"',
  async stage => {
    const readLog = captureLog()
    const { backend, received, temporaryFolder, tracked, submit } = await openFeedback()
    const refuse = { answer: json({}, 403) }
    // Without the temporary folder the archive cannot be opened, which gives the error code ENOENT
    // as the reason.
    if (stage === 'bundle') rmSync(temporaryFolder, { recursive: true })
    if (stage === 'presign') backend.faults.plan('GET /api/voice-realtime/feedback/get-upload-url', refuse)
    if (stage === 'put') backend.faults.plan('PUT /blob/{id}', refuse)
    expect(await submit()).toMatchObject({ success: true, logs: 'failed', logsFailureStage: stage })
    expect(received()[0]).not.toHaveProperty('log_blob_path')
    const reason = stage === 'bundle' ? 'ENOENT' : 'http_403'
    expect(tracked).toContainEqual(['feedback_bundle_upload_failed', { stage, reason }])
    // The failure of the logs is tracked first, and the submission that succeeded without them
    // comes last.
    expect(tracked.at(-1)?.[1]).toMatchObject({ logs_attached: false, logs_failure_stage: stage })
    expect(await readLog()).toMatch(
      new RegExp(`Feedback submitted without the requested logs upload_id:\\w{8} stage:${stage}`),
    )
  },
)

test('refused feedback is sent once, and its failure is reported', async () => {
  const { backend, user, tracked, submit } = await openFeedback()
  // In turn: an HTTP error, a refusal without a message, which gets the default text, and a
  // refusal whose own message is shown.
  const answers = [json({}, 500), json({ status: 3 }), json({ status: 3, message: 'Too long' })]
  // A page instead of JSON has no status field, so it counts as a refusal although HTTP reports
  // 200.
  const loginPage = { status: 200, body: '<html>' }
  const errors = ['HTTP 500', 'Submission failed', 'Too long', 'Submission failed']
  for (const [index, answer] of [...answers, loginPage].entries()) {
    backend.faults.plan(POST, { answer })
    const error = errors[index]
    expect(await submit({ includeLogs: false })).toEqual({ success: false, error, logs: 'not_requested' })
    expect(tracked.at(-1)).toEqual(['feedback_submit_failed', { error }])
  }
  // The connection breaks before the server acts. The wording of the error comes from the network
  // layer, so any text will do.
  backend.faults.plan(POST, { drop: 'before-effect' })
  expect(await submit({ includeLogs: false })).toMatchObject({ success: false, error: expect.any(String) })

  user.session = null
  const errorKey = 'main.feedback.notLoggedIn'
  expect(await submit({ includeLogs: false })).toEqual({ success: false, errorKey, logs: 'not_requested' })
  // Four refusals and one broken connection make five posts. None was repeated, none led to a copy
  // for the second server, and the attempt without a session sent nothing.
  expect(backend.requests.all.map(({ method, path }) => `${method} ${path}`)).toEqual(Array(5).fill(POST))
})
