/*
 * Runs commitEmailRule against a local mail backend and checks both the returned outcome and the
 * rules that were really stored. Each test opens its own backend and plans faults for the commit
 * or the receipt route, so that answers get lost, stay pending or are refused. The waits between
 * receipt requests are recorded instead of slept, which shows how often the code polled. Planned
 * faults are used up by later requests, so they must be set before the commit they are meant for.
 */
import { expect, test } from 'vitest'
import { smartRules } from '#local-backend/agent/rules/smart-rules.ts'
import { type Answer, json } from '#local-backend/answers.ts'
import { ruleCommitRequestId } from '#shared/agent/rule-commit-id.ts'
import type { RuleCommitParams } from '#shared/types/email-rules.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { createEmailBrainApi } from '../../ai/brain/api.ts'
import { commitEmailRule } from './commit-rule.ts'

const COMMIT = 'POST /api/inbox-brain/email-skill/rules/commit'
const RECEIPT = 'GET /api/inbox-brain/email-skill/rules/receipts/{requestId}'
/**
 * There is one receipt request per entry at most, so these three values also limit the number of
 * attempts.
 */
const DELAYS = [1, 2, 4]

/**
 * The spaces and the final line break are deliberate input: the tests compare what is sent, what
 * is stored and what counts for the id.
 */
const rule: RuleCommitParams = {
  title: ' Bills ',
  triggerCondition: 'bills',
  actionBodyMd: '- file them\n',
  runMode: 'on_demand',
  idempotencyScope: 'chat 1',
}

const openRules = async () => {
  const opened = await openMailApi({ messagesPerMailbox: 0 })
  const api = createEmailBrainApi(opened)
  const rules = opened.backend.store.of(smartRules)
  // Counts the rules that exist beforehand. New rules are expected after them, so slicing at this
  // number leaves those of the test.
  const others = rules.all().length
  const waits: number[] = []
  return {
    ...opened.backend,
    waits,
    commit: (changes: Partial<RuleCommitParams> = {}) =>
      commitEmailRule(
        api,
        { ...rule, ...changes },
        { pollDelaysMs: DELAYS, sleep: async waitMs => void waits.push(waitMs) },
      ),
    /** Returns all rules but those of the sample. */
    stored: () => rules.all().slice(others),
  }
}

test('a rule is saved once, even if the answer is lost or the same commit is repeated', async () => {
  const { commit, stored, faults, waits, requests } = await openRules()
  // The backend carries out the commit, but its answer is dropped. Only the receipt can then tell
  // that the rule was saved.
  faults.plan(COMMIT, { drop: 'after-effect' })
  const saved = { kind: 'saved', receipt: { slug: 'bills', revision: '1', runMode: 'on_demand' } }
  expect(await commit()).toMatchObject(saved)
  // The first receipt is already complete, so the waits of 2 and 4 are not used.
  expect(waits).toEqual([1])
  // The pending id equals the id of this same content, so no receipt is read first. The commit is
  // simply sent again, which is why the receipt route is called only once in the whole test.
  expect(await commit({ pendingRequestId: ruleCommitRequestId(rule) })).toMatchObject(saved)
  expect(stored()).toMatchObject([{ title: 'Bills', actionBodyMd: '- file them', revision: 1 }])
  expect(requests.to(RECEIPT)).toHaveLength(1)
  // The id is the same with spaces around the condition and without the final line break. In the
  // body the condition is trimmed, while the action text is sent unchanged.
  expect(JSON.parse(`${requests.to(COMMIT)[0]?.body}`)).toEqual({
    request_id: ruleCommitRequestId({ ...rule, triggerCondition: ' bills ', actionBodyMd: '- file them' }),
    confirmed: true,
    title: 'Bills',
    trigger_condition: 'bills',
    action_body_md: '- file them\n',
    run_mode: 'on_demand',
  })
})

test('an earlier commit without an answer is settled before the next one', async () => {
  const { commit, stored, faults, waits } = await openRules()
  faults.plan(COMMIT, { drop: 'after-effect' })
  // Receipts answer 503 until restoreReceipts is called. That is no proof that the commit failed,
  // so polling goes through all three waits.
  const restoreReceipts = faults.plan(RECEIPT, { answer: json({}, 503) }, 100)
  const requestId = ruleCommitRequestId(rule)
  expect(await commit()).toEqual({ kind: 'unknown', requestId })
  expect(waits).toEqual(DELAYS)
  const changed = { triggerCondition: 'bills and receipts', pendingRequestId: requestId }
  // The changed content has another id, so the old commit must be settled first. As that is
  // impossible, the old id comes back and the stored rule stays as it was.
  expect(await commit(changed)).toEqual({ kind: 'unknown', requestId })
  expect(stored()).toMatchObject([{ triggerCondition: 'bills' }])

  restoreReceipts()
  // The receipt now names the rule "bills" with revision 1. The change is therefore saved as an
  // edit of it, giving revision 2 instead of a second rule.
  expect(await commit(changed)).toMatchObject({ kind: 'saved', receipt: { slug: 'bills', revision: '2' } })
  expect(stored()).toMatchObject([{ triggerCondition: 'bills and receipts' }])
  // The pending commit belongs to "bills", not to "invoices", so this edit keeps its own slug and
  // expected revision.
  const ofAnother = { ...changed, slug: 'invoices', expectedRevision: '1' }
  expect(await commit(ofAnother)).toMatchObject({ receipt: { slug: 'invoices', revision: '2' } })
  // No receipt exists for this id, so nothing needs settling and a new rule is created.
  expect(await commit({ title: 'New', pendingRequestId: 'rule-never' })).toMatchObject({
    receipt: { slug: 'new' },
  })
})

test('an unfinished commit is polled until it is complete, and never after it has become unknown', async () => {
  const { commit, faults, waits } = await openRules()
  const pending = { status: 'pending', rule: { slug: 'bills', revision: '7' } }
  faults.plan(COMMIT, { answer: json(pending, 202) })
  faults.plan(RECEIPT, { answer: json(pending, 202) })
  faults.plan(RECEIPT, { answer: json({}, 404) })
  const requestId = ruleCommitRequestId(rule)
  // The first receipt is pending and supplies the slug and revision 7. The second answers 404,
  // which ends the polling before the wait of 4.
  expect(await commit()).toEqual({ kind: 'unknown', requestId, slug: 'bills', revision: '7' })
  expect(waits).toEqual([1, 2])
  faults.plan(COMMIT, { answer: json({}, 500) })
  const edit = { slug: 'invoices', expectedRevision: '1' }
  // Here no receipt names a rule, so the slug and the revision are those of the edit itself.
  expect(await commit(edit)).toEqual({
    kind: 'unknown',
    requestId: ruleCommitRequestId({ ...rule, ...edit }),
    slug: 'invoices',
    revision: '1',
  })
})

test('a refusal tells the user what they can do about it', async () => {
  const { commit, faults, waits } = await openRules()
  const detail = { code: 'partial_success', slug: 'bills', revision: '2' }
  // Where the answer is undefined, no fault is planned and the local backend decides for itself.
  const cases: [Answer | undefined, Partial<RuleCommitParams>, object][] = [
    [json({ detail }, 409), {}, { kind: 'enable_failed', slug: 'bills', revision: '2' }],
    [json({}, 409), {}, { kind: 'conflict', code: 'conflict' }],
    [undefined, { slug: 'invoices', expectedRevision: '9' }, { kind: 'conflict', code: 'revision_conflict' }],
    [undefined, { slug: 'none' }, { kind: 'rule_gone' }],
    [json({}, 404), {}, { kind: 'rejected', code: 'http_error', status: 404 }],
    [
      json({ detail: [{ msg: 'too long' }] }, 422),
      {},
      { kind: 'rejected', code: 'validation_error', status: 422 },
    ],
  ]
  for (const [answer, changes, outcome] of cases) {
    if (answer) faults.plan(COMMIT, { answer })
    expect(await commit(changes)).toEqual(outcome)
  }
  // A refusal is a definite answer, so no case may lead to polling.
  expect(waits).toEqual([])
})
