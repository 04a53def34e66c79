/*
 * Tests the preview that shows which mail a rule would match. The server is asked first; if it
 * gives no usable answer, internal users get an estimate in which recent local mail is judged in
 * batches. `openPreview` puts mail straight into the local store and connects the real services to
 * a local backend, and the bodies recorded there show the cleaned-up requests and the size of the
 * batches.
 */
import { expect, test } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import { createEmailBrainService } from '#main/ai/brain/service.ts'
import { ZaraSearchJudge } from '#main/ai/search/judge.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { filedEmail, openWithoutStream } from '#tests/support/mailbox/listed-mail.ts'
import { createMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { emailBrainHandlers } from './email-brain-handlers.ts'

const PREVIEW = 'POST /api/inbox-brain/email-skill/preview'
const JUDGE = 'POST /api/inbox-brain/zara'

/** Opens a mailbox with this number of messages, the newest first. Every second one is an invoice. */
const openPreview = async ({ count = 0, isDogfood = true } = {}) => {
  const world = await createMailbox({ messagesPerMailbox: 0 })
  world.service.markSessionRestoreComplete()
  await openWithoutStream(world)
  const folder = { accountId: world.mail.of('gmail').accountId, folderId: 'INBOX' }
  const now = Date.now()
  // The messages lie one second apart. Those with an even number are invoices, so m0 and m2 are
  // the two newest matches.
  const emails = Array.from({ length: count }, (_, index) =>
    filedEmail(folder, `m${index}`, now - index * 1000, { subject: index % 2 ? 'Hello' : 'Invoice' }),
  )
  await world.stores().storage.setEmails(emails)
  // The services read this variable through a function, so `signOut` also affects a preview that
  // is already running.
  let sessionId: string | null = world.auth.getSessionId()
  const access = { auth: { getSessionId: () => sessionId }, environment: world.environment }
  const user = { isDogfood } as UserCenterInfo
  const emailBrain = createEmailBrainService({ ...access, userDataPath: temporaryFolder() })
  emailBrain.startForUser('ada')
  const handlers = emailBrainHandlers({
    ...access,
    userInfo: { getUserCenterInfo: async () => user, refresh: async () => user },
    mailService: world.service,
    emailBrain,
    zaraSearchJudge: new ZaraSearchJudge(access),
  })
  const { window } = createTestWindow()
  return {
    ...world,
    signOut: () => {
      sessionId = null
    },
    // Returns the data or the error without the envelope, so both outcomes can be compared
    // directly.
    async preview(request?: unknown) {
      const result = await handlers.previewRuleMatches(window, request as never)
      return result.success ? result.data : result.error
    },
    bodiesTo: (endpoint: typeof PREVIEW | typeof JUDGE) =>
      world.backend.requests.to(endpoint).map(({ body }) => JSON.parse(body.toString())),
  }
}

test('the server returns which mail a condition matches, within the limits of the preview', async () => {
  const { preview, mail, backend, bodiesTo } = await openPreview()
  const { threadId } = mail.of('gmail').deliver({ subject: 'Invoice for the zeppelin' })
  // The condition and the actions are trimmed, and the blank and the numeric action are dropped,
  // so only "file it" is left to show in `wouldDo`.
  expect(await preview({ condition: ' zeppelin ', actions: [' file it ', '', 3] })).toMatchObject({
    applied: true,
    source: 'server',
    totalMatched: 1,
    samples: [{ id: threadId, subject: 'Invoice for the zeppelin', wouldDo: 'file it' }],
  })
  expect(await preview({ condition: 'gramophone', days: -3, limit: 1000 })).toEqual({
    applied: true,
    source: 'server',
    totalMatched: 0,
    samples: [],
  })
  // Two threads remain of the five entries: the blank id and the number are dropped, and "a "
  // equals a after trimming. The total becomes 2, although the server says 1.
  const matches = [
    { thread_id: ' ' },
    1,
    { thread_id: 'a', subject: 'first' },
    { thread_id: 'a ' },
    { thread_id: 'b' },
  ]
  backend.faults.plan(PREVIEW, { answer: json({ matches, total_matched: 1 }) })
  const first = { id: 'a', subject: 'first', from: '', snippet: '', date: null }
  // A limit of 0 is raised to 1, so there is one sample for two matches.
  expect(await preview({ condition: '😀'.repeat(2000), days: 1e6, limit: 0 })).toEqual({
    applied: true,
    source: 'server',
    totalMatched: 2,
    samples: [first],
  })
  // Without values the preview asks for 30 days and 5 samples. Others are brought into range: -3
  // days become 1 and a million become 90, while a limit of 1000 becomes 20 and 0 becomes 1.
  expect(bodiesTo(PREVIEW)).toMatchObject([
    { condition: 'zeppelin', actions: ['file it'], days: 30, limit: 5 },
    { days: 1, limit: 20 },
    { days: 90, limit: 1 },
  ])
  for (const blank of [undefined, { condition: ' ' }, { condition: 7 }])
    expect(await preview(blank)).toEqual({ applied: false, reason: 'empty_condition', samples: [] })
  // Still three, so the blank conditions were not sent.
  expect(bodiesTo(PREVIEW)).toHaveLength(3)
})

test('if the server does not answer, only internal users get an estimate from recent mail', async () => {
  const { preview, backend, bodiesTo } = await openPreview({ count: 81 })
  // An empty list that is not marked as complete, a body without matches and a refusal all count
  // as no answer. Here `complete` is the text "true", which is not accepted as the boolean.
  const noAnswers: [Answer, object][] = [
    [json({ matches: [], complete: 'true' }), {}],
    [json({}), {}],
    [json({ detail: 'off' }, 403), {}],
  ]
  for (const [answer, request] of noAnswers) {
    backend.faults.plan(PREVIEW, { answer })
    expect(await preview({ condition: 'invoice', limit: 2, ...request })).toMatchObject({
      applied: true,
      source: 'client',
      samples: [{ id: 'm0', score: expect.any(Number) }, { id: 'm2' }],
    })
  }
  // Each of the three previews judges the 81 messages in batches of 40, 40 and 1.
  expect(bodiesTo(JUDGE).map(({ state }) => state.emails.length)).toEqual([40, 40, 1, 40, 40, 1, 40, 40, 1])

  // Only the first batch fails, which holds m0 to m39. The estimate goes on with the rest, so the
  // newest match is m40.
  backend.faults.plan(JUDGE, { answer: json({}, 500) })
  // Eight characters and 1993 emoji make 2001, one more than the 2000 emoji that were sent to the
  // server in the first test. This condition goes straight to the estimate, as the unchanged count
  // of requests shows.
  const long = `invoice ${'😀'.repeat(1993)}`
  expect(await preview({ condition: long, limit: 1 })).toMatchObject({
    applied: true,
    samples: [{ id: 'm40' }],
  })
  expect(bodiesTo(PREVIEW)).toHaveLength(noAnswers.length)
  // Two batches fail and the third returns nothing usable, so no judgement is left. That is
  // reported as `no_answers` and not as zero matches.
  backend.faults.plan(JUDGE, { answer: json({}, 500) }, 2)
  backend.faults.plan(JUDGE, { answer: json({}) })
  expect(await preview({ condition: long })).toMatchObject({ applied: false, reason: 'no_answers' })

  // For other users the failed preview ends there, and none of their mail goes to the judge.
  const other = await openPreview({ count: 1, isDogfood: false })
  other.backend.faults.plan(PREVIEW, { answer: json({}, 503) })
  expect(await other.preview({ condition: 'invoice' })).toEqual({
    applied: false,
    source: 'client',
    reason: 'not_enabled',
    samples: [],
  })
  expect(other.bodiesTo(JUDGE)).toEqual([])
})

test('after a sign-out no more mail is judged or shown', async () => {
  // 41 messages need two batches, so there is a second one that the sign-out can prevent.
  const { preview, backend, signOut, bodiesTo } = await openPreview({ count: 41 })
  backend.faults.plan(PREVIEW, { answer: json({}, 503) })
  const released = Promise.withResolvers<void>()
  backend.faults.plan(JUDGE, { heldUntil: released.promise })
  const previewing = preview({ condition: 'invoice' })
  // Waits until the first batch is on its way. Signing out earlier would test a preview that has
  // not yet judged anything.
  await backend.requests.waitFor(JUDGE)
  signOut()
  released.resolve()
  expect(await previewing).toEqual({ message: 'session_ended' })
  // The batches go one after another, and the session is checked before the second, which is
  // therefore never sent.
  expect(bodiesTo(JUDGE)).toHaveLength(1)
})
