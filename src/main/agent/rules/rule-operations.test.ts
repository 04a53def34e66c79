/*
 * Checks that requests still under way when the user changes end with an error and are not
 * continued for the next user. Faults planned in the backend keep a commit and a batch creation
 * unfinished, then another user starts, and the requests that reached each endpoint are counted.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { openBrain } from '#tests/support/open-brain.ts'

const COMMIT = 'POST /api/inbox-brain/email-skill/rules/commit'
const RECEIPT = 'GET /api/inbox-brain/email-skill/rules/receipts/{id}'
const CREATE = 'POST /api/vu-zodar/inbox-rules/batch-create'

const RULE = {
  title: 'Boats',
  triggerCondition: 'boat',
  actionBodyMd: 'Star it',
  runMode: 'on_demand',
  idempotencyScope: 'chat',
} as const
const FILTERS = {
  account: 'a@mailmoor.example',
  provider: 'gmail',
  rules: [],
  applyToExisting: false,
} as const

test('a rule is neither sent again nor looked up in the name of the next user', async () => {
  const { backend, start } = await openBrain()
  const brain = start()
  expect(await brain.commitRule(RULE)).toMatchObject({ kind: 'saved', receipt: { slug: 'boats' } })
  expect(await brain.listRuleActivity({ limit: 500 })).toMatchObject({ limit: 100, offset: 0 })

  backend.faults.plan(COMMIT, { drop: 'after-effect' })
  backend.faults.plan(CREATE, { answer: json({}, 503) })
  // allSettled handles both rejections from the start, so neither counts as unhandled while the
  // test waits for requests.
  const outcomes = Promise.allSettled([
    brain.commitRule({ ...RULE, title: 'More boats' }),
    brain.createInboxRules(FILTERS),
  ])
  // The user may change only once the repeated commit and the first creation have arrived.
  // Otherwise the counts below would not show what happens to work in progress.
  await Promise.all([backend.requests.waitFor(COMMIT, 2), backend.requests.waitFor(CREATE)])
  brain.startForUser('ben')
  expect(await outcomes).toMatchObject([
    { status: 'rejected', reason: { name: 'AbortError' } },
    { status: 'rejected', reason: { message: 'session_ended' } },
  ])
  // The commit stays at its two tries, its receipt is never asked for, and the creation is not
  // repeated after its 503.
  expect(
    [COMMIT, RECEIPT, CREATE].map(endpoint => backend.requests.to(endpoint as typeof COMMIT).length),
  ).toEqual([2, 0, 1])
})
