/*
 * Drives the learning from draft edits through a whole brain and a local backend whose answers can
 * be replaced, dropped or held back. Each test records edits and then compares what the backend
 * received, what the persona contains, which toasts were heard and what is left in the queue on
 * the disk. Uploads started by `recordAiDraftEdit` are finished when it resolves, but those
 * started by a refresh run on their own and have to be waited for.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openBrain } from '#tests/support/open-brain.ts'
import { AiDraftEditLog } from './draft-edit-log.ts'

const LEARN = 'POST /api/inbox-brain/persona/ai-draft-edit-learn'
const TOAST = '/api/inbox-brain/preferences/silence-learning-toast'

/**
 * Only the closing varies. With “Best regards” the final text equals the original, which counts as
 * no edit.
 */
const editTo = (closing: string) =>
  ({
    aiOriginalHtml: '<p>Hi Ben</p><p>The boat floats again.</p><p>Best regards</p>',
    finalHtml: `<p>Hi Ben</p><p>The boat floats again.</p><p>${closing}</p>`,
    mode: 'reply',
    subject: 'Boat',
    toCount: 1,
    ccCount: 0,
    bccCount: 0,
    firstRecipientName: 'Ben',
  }) as const

const toastsIn = (heard: readonly unknown[][]) => heard.filter(([name]) => name === 'learningToast')

/**
 * Opens a log of its own on the same folder, so it shows what has reached the disk and not what
 * the brain holds in memory.
 */
const pendingOf = async (userDataPath: string, userId = 'ada') => {
  const log = new AiDraftEditLog(userDataPath)
  log.openForUser(userId)
  return log.read()
}

test('a changed closing is learned, and several sends in a row are reported to the user once', async () => {
  const { backend, start, userDataPath } = await openBrain()
  const brain = start()
  await brain.recordAiDraftEdit(editTo('Best regards'))
  expect(backend.requests.to(LEARN)).toHaveLength(0)
  // All three are learned, so the persona ends with the last closing, while the single toast tells
  // of the first.
  for (const closing of ['Cheers', 'Thanks', 'Love']) await brain.recordAiDraftEdit(editTo(closing))
  expect((await brain.readItems()).at(-1)).toMatchObject({ id: 'closing', value: 'Close with “Love”' })
  expect(toastsIn(brain.heard)).toEqual([
    [
      'learningToast',
      {
        summary: expect.stringContaining('Close with “Cheers”'),
        whatChanged: ['Close with “Cheers”'],
        sectionUpdatesApplied: 1,
        at: expect.any(Number),
      },
    ],
  ])
  expect(await pendingOf(userDataPath)).toEqual([])
})

test('a toast is shown again after a while, and never to a user who does not want it', async () => {
  const { backend, start } = await openBrain({ toastWindowMs: 0 })
  backend.faults.plan(`GET ${TOAST}`, { answer: json({ silenced: false }) })
  const brain = start()
  for (const closing of ['Cheers', 'Thanks']) await brain.recordAiDraftEdit(editTo(closing))
  expect(toastsIn(brain.heard)).toHaveLength(2)

  // A verdict without a summary, in an answer without a persona: the cached copy stays as it is,
  // no new state is announced, and the count of toasts further down is still two.
  const verdict = { learned: true, summary_md: '' }
  backend.faults.plan(LEARN, { answer: json({ draft_edit_learn: verdict }) })
  const known = await brain.getCached()
  await brain.recordAiDraftEdit(editTo('Best'))
  expect(await brain.getCached()).toEqual(known)
  expect(brain.heard.map(([name]) => name)).not.toContain('refreshState')
  // The server does not get to see the dropped requests, yet the next edit must already be learned
  // without a toast.
  backend.faults.plan(`PUT ${TOAST}`, { drop: 'before-effect' }, 2)
  await brain.setLearningToastSilenced({ silenced: true })
  await brain.recordAiDraftEdit(editTo('Love'))
  expect(toastsIn(brain.heard)).toHaveLength(2)

  await brain.setLearningToastSilenced({ silenced: true })
  // After a start without a network, the preference is requested again.
  backend.faults.plan(`GET ${TOAST}`, { drop: 'before-effect' }, 2)
  // Learning goes on for a user who has silenced the toasts: the new closing reaches the persona,
  // and nothing is shown.
  const next = start()
  await backend.requests.waitFor(`GET ${TOAST}`, 3)
  await next.refresh('open')
  await next.recordAiDraftEdit(editTo('Warmly'))
  expect((await next.readItems()).at(-1)).toMatchObject({ value: 'Close with “Warmly”' })
  expect(toastsIn(next.heard)).toEqual([])
})

test('an edit stays on the disk until it is learned, and only real failures count against it', async () => {
  const { backend, start, userDataPath } = await openBrain({ noteWaitsMs: [0] })
  const brain = start()
  const attempts = async () => (await pendingOf(userDataPath)).map(entry => entry.attempts)
  // With a 404 the server counts as one that cannot learn yet, so the edit stays in the queue with
  // 0 attempts.
  backend.faults.plan(LEARN, { answer: json({}, 404) })
  await brain.recordAiDraftEdit(editTo('Cheers'))
  expect(await attempts()).toEqual([0])

  // Each refresh sends the waiting edit again. The two answers with status 500 and the lost one
  // count alike, which makes three attempts, still below the five at which the edit would be
  // dropped.
  for (const failures of [1, 2, 3]) {
    // During the last attempt the process ends while the server learns, so that its answer is lost.
    backend.faults.plan(LEARN, failures < 3 ? { answer: json({}, 500) } : { drop: 'after-effect' })
    await brain.refresh('open')
    await expect.poll(attempts).toEqual([failures])
  }
  brain.stop()
  const restarted = start()
  const uploaded = Promise.withResolvers<void>()
  // Forgets what was tracked so far.
  setTracker(undefined)
  // This event is tracked at the end of an upload, after the edit has left the queue and the toast
  // has been decided, so the checks below do not run too early.
  setTracker({
    track(name) {
      if (name === 'emailbrain_ai_draft_edit_uploaded') uploaded.resolve()
    },
  })
  afterUse(() => setTracker(undefined))
  await restarted.refresh('timer')
  await uploaded.promise
  expect(await pendingOf(userDataPath)).toEqual([])
  // The server had already learned this edit when its answer was lost. Sending it again must not
  // add a second closing.
  expect((await restarted.readItems()).filter(({ id }) => id === 'closing')).toHaveLength(1)
  expect(toastsIn(restarted.heard)).toEqual([])
})

test('after a change of user during an upload, neither file contains data of the other user', async () => {
  const { backend, start, userDataPath } = await openBrain()
  const brain = start()
  const held = Promise.withResolvers<void>()
  backend.faults.plan(LEARN, { heldUntil: held.promise })
  const recording = brain.recordAiDraftEdit(editTo('Cheers'))
  // The request has to be on its way before the user changes, so that the answer arrives for a
  // user who is gone.
  await backend.requests.waitFor(LEARN)
  brain.startForUser('ben')
  await brain.recordAiDraftEdit({ ...editTo('Thanks'), subject: 'Of Ben' })
  held.resolve()
  await recording
  const personas = join(userDataPath, 'email-brain')
  expect(readdirSync(personas)).toEqual(['ben.json'])
  expect(readFileSync(join(personas, 'ben.json'), 'utf8')).toContain('Thanks')
  expect(readFileSync(join(personas, 'ben.json'), 'utf8')).not.toContain('Cheers')
  // The late acknowledgement looks in the file of Ben and finds no such edit there. The edit of
  // Ada therefore stays in her own queue, to be sent when she returns.
  expect((await pendingOf(userDataPath)).map(({ evidence }) => evidence.subject)).toEqual(['Boat'])
  expect(await pendingOf(userDataPath, 'ben')).toEqual([])
})

test('without a user nothing is stored, and invalid values from a window do no harm', async () => {
  const { backend, start, userDataPath } = await openBrain()
  const brain = start()
  // The unknown mode becomes `compose`, the negative count and the text both become 0, and null
  // becomes an empty text. The edit is still sent, because its two texts are valid and differ.
  const odd = { ...editTo('Cheers'), mode: 'new', toCount: -2, ccCount: 'x', firstRecipientName: null }
  await brain.recordAiDraftEdit(odd as never)
  expect(JSON.parse(String(backend.requests.to(LEARN)[0]?.body))).toMatchObject({
    mode: 'compose',
    to_count: 0,
    cc_count: 0,
    first_recipient_name: '',
  })
  // Both texts are read as empty and therefore equal, so this is skipped as an edit without a
  // change.
  await brain.recordAiDraftEdit(undefined as never)
  brain.stop()
  // After the stop there is no user, so the edit is dropped before it gets to the queue, and the
  // one request is still that of the odd edit.
  await brain.recordAiDraftEdit(editTo('Thanks'))
  expect(backend.requests.to(LEARN)).toHaveLength(1)
  expect(await pendingOf(userDataPath)).toEqual([])
})
