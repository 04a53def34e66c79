/*
 * Tests the rule manager against the test backend: which changes are sent, how two open forms get
 * along, and what remains after a failure. Each test opens one world, and every manager opened in
 * it works on the same stored rules. Opening another manager therefore shows what was really
 * stored, apart from what the first form still has in its rows.
 */
import { expect, test } from 'vitest'
import { BUILT_IN_RULES } from '#local-backend/ai/send-check/built-in-rules.ts'
import { openSendCheck } from '#tests/support/store/open-send-check.ts'
import { type EditableRule, useSendCheckRules } from './use-rules.ts'

const RULES = '/api/vu-zodar/send-check/rules'

const openRules = async () => {
  const world = await openSendCheck()
  // Can be called again in the same world, for a second form with its own rows and its own
  // revision.
  const openManager = async () => {
    const rules = world.use(useSendCheckRules)
    await rules.load()
    // Returns the live row, so that assigning to its fields edits the form as a user would.
    const find = (id: string): EditableRule => {
      const rule = rules.rows.value.find(row => row.id === id)
      if (!rule) throw new Error(`No rule ${id}`)
      return rule
    }
    return { ...rules, find }
  }
  return { ...world, openManager, rules: await openManager() }
}

test('only what differs from the built-in rules is saved, and the original can come back', async () => {
  const { rules, openManager, usageEvents } = await openRules()
  expect(rules.settings().overrides).toEqual({})
  rules.find('sender').enabled = false
  const reworded = rules.find('attachment')
  reworded.question.instructions = 'Is the plan missing?'
  // This is a custom rule. It is saved in full with the custom rules and so does not appear among
  // the overrides below.
  rules.find('no-half-promises').enabled = false
  expect(await rules.save()).toBe(true)
  expect(usageEvents).toEqual(['compose_send_check_rules_saved'])

  const again = await openManager()
  const { question } = BUILT_IN_RULES.attachment
  // A question of null means that the wording is still the built-in one and only the switch
  // differs.
  expect(again.settings().overrides).toEqual({
    sender: { enabled: false, question: null },
    attachment: { enabled: true, question: { ...question, instructions: 'Is the plan missing?' } },
  })
  expect(again.find('no-half-promises').enabled).toBe(false)
  // With its wording restored, the rule equals its default again and needs no override.
  again.find('attachment').question.instructions = question.instructions
  expect(Object.keys(again.settings().overrides)).toEqual(['sender'])
})

test('the user who saves second keeps their text, and can save it after seeing the other changes', async () => {
  const { rules: first, openManager } = await openRules()
  const second = await openManager()
  first.find('sender').enabled = false
  second.find('recipient').question.instructions = 'My own words'
  // The entries are awaited from left to right, so the first form has stored its rules before the
  // second one sends a revision that is now outdated.
  expect([await first.save(), await second.save()]).toEqual([true, false])
  expect(second.error.value).toBe('conflict')
  expect(second.find('recipient').question.instructions).toBe('My own words')
  // Loading replaces the rows, including the unsaved wording, and takes up the new revision. That
  // is what lets the next save pass.
  await second.load()
  expect([second.error.value, second.find('sender').enabled]).toEqual([null, false])
  second.find('recipient').enabled = false
  expect(await second.save()).toBe(true)
})

test('rules that were stored without an answer are no conflict with what is written after them', async () => {
  const { backend, rules, openManager } = await openRules()
  rules.find('sender').enabled = false
  // The server stores the rules but its answer is lost, so the form has to report a failure.
  backend.faults.plan(`PUT ${RULES}`, { drop: 'after-effect' }, 2)
  expect([await rules.save(), rules.error.value]).toEqual([false, 'saveError'])
  rules.find('recipient').question.instructions = 'My own words'
  // Before it sends, this save reads the stored rules and recognises those it sent itself. Without
  // that step its old revision would be refused as a conflict.
  expect([await rules.save(), rules.error.value]).toEqual([true, null])
  const { overrides } = (await openManager()).settings()
  expect(Object.keys(overrides).toSorted()).toEqual(['recipient', 'sender'])
})

test('a failure leaves the rows alone, and says what can be done', async () => {
  const { backend, rules } = await openRules()
  rules.find('sender').enabled = false
  // A copy, so that the comparison at the end does not share objects with the rows.
  const edited = structuredClone(rules.settings())
  for (const [answer, error] of [
    [{ status: 422 }, 'invalidRules'],
    [{ status: 503 }, 'saveError'],
    [{ status: 200, body: '<html>' }, 'saveError'],
  ] as const) {
    backend.faults.plan(`PUT ${RULES}`, { answer })
    expect([await rules.save(), rules.error.value]).toEqual([false, error])
  }
  // A catalog without any rules is refused as a whole, so the edited rows survive the failed load.
  const incomplete = { revision: '0', overrides: {}, customRules: [], rules: [] }
  backend.faults.plan(`GET ${RULES}`, { answer: { status: 200, body: JSON.stringify(incomplete) } })
  await rules.load()
  expect([rules.error.value, rules.settings()]).toEqual(['loadError', edited])
})

test('rules without words, or too long together, are not sent', async () => {
  const { backend, rules } = await openRules()
  const { question } = rules.find('no-half-promises')
  // Kept to restore the wording, since question belongs to the live row.
  const { instructions } = question
  question.instructions = ' '
  expect([rules.valid.value, await rules.save()]).toEqual([false, false])
  question.instructions = instructions
  expect(rules.valid.value).toBe(true)
  // Each letter has two bytes, so every field is within its own limit.
  for (const id of ['sender', 'recipient', 'attachment', 'reply_all', 'placeholder'])
    rules.find(id).question.instructions = 'ä'.repeat(6000)
  // Five texts of 6,000 letters with two bytes each come to 60,000 bytes, which is too much for
  // all rules together.
  expect([rules.valid.value, await rules.save()]).toEqual([false, false])
  // Both refused saves ended before any request was made.
  expect(backend.requests.to(`PUT ${RULES}`)).toEqual([])
})
