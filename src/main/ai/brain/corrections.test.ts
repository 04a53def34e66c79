/*
 * Checks that the device's copy of the persona stays right when answers are late, lost, refused or
 * out of order. To fix an order, a test plans an answer that is held until a promise resolves,
 * waits until the request has reached the backend, does something else, and then releases it. A
 * correction can set off another refresh in the background, so tests call `untilRefreshed` before
 * they judge the final state. A second `start` with a device name stands for another device with
 * the same data.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { openBrain } from '#tests/support/open-brain.ts'

const PERSONA = 'GET /api/inbox-brain/persona'
const FIX = 'POST /api/inbox-brain/persona/structured/row/fix'
const FORGET = 'POST /api/inbox-brain/persona/structured/row/forget'
const ADD_RULE = 'POST /api/inbox-brain/persona/structured/how-you-write'
const SET_RULE = 'PATCH /api/inbox-brain/persona/structured/how-you-write'
const LEARN = 'POST /api/inbox-brain/persona/ai-draft-edit-learn'

const SECTION = 'how-you-write'
const EDIT = {
  aiOriginalHtml: '<p>Dear Ben</p>',
  finalHtml: '<p>Hi Ben</p>',
  mode: 'reply',
  subject: 'Lunch',
  toCount: 1,
  ccCount: 0,
  bccCount: 0,
  firstRecipientName: 'Ben',
} as const

/**
 * Returns every order of the items: each one in turn comes first, followed by every order of the
 * rest. Four items give 4 × 3 × 2 × 1 = 24 orders. The empty list must give one empty order,
 * because with none `flatMap` would have nothing to extend and the result would be empty at every
 * level.
 */
const ordersOf = <Item>(items: readonly Item[]): readonly (readonly Item[])[] =>
  items.length === 0
    ? [[]]
    : items.flatMap((item, index) => ordersOf(items.toSpliced(index, 1)).map(rest => [item, ...rest]))

test('what the user deletes never comes back, whichever answer arrives first', async () => {
  const { backend, start, describe } = await openBrain()
  const brain = start()
  // Pairs each endpoint with the call that sends to it. Only `forget` uses the id.
  const works = {
    forget: [FORGET, (itemId: string) => brain.forgetItem({ sectionId: SECTION, itemId })],
    refresh: [PERSONA, () => brain.refresh('open')],
    rule: [ADD_RULE, () => brain.addWritingRule({ text: 'No exclamation marks' })],
    learning: [LEARN, () => brain.recordAiDraftEdit(EDIT)],
  } as const satisfies Record<string, readonly [Endpoint, (itemId: string) => Promise<void>]>
  const names = ['forget', 'refresh', 'rule', 'learning'] as const

  // All rounds share one brain and one backend, so each adds a rule of its own. The order serves
  // as its text, which makes it unique and names the failing order in the message of an assertion.
  for (const order of ordersOf(names)) {
    const text = order.join(', then ')
    await brain.addWritingRule({ text })
    const itemId = String((await brain.readItems()).find(({ value }) => value === text)?.id)
    // The server prepares these answers before it deletes the row.
    const answer = json(describe())
    const begun = new Map<string, Readonly<{ release: () => void; ended: Promise<void> }>>()
    for (const name of names) {
      const [endpoint, work] = works[name]
      const held = Promise.withResolvers<void>()
      // The deletion gets no planned answer, so the backend handles it itself. The other three
      // receive the old persona, which still contains the row.
      backend.faults.plan(endpoint, { heldUntil: held.promise, ...(name !== 'forget' && { answer }) })
      // Requests of earlier rounds are counted as well, so the wait below is for one more than
      // there were. Without it the wait could end before this round's request has arrived.
      const count = backend.requests.to(endpoint).length
      begun.set(name, { release: held.resolve, ended: work(itemId) })
      await backend.requests.waitFor(endpoint, count + 1)
    }
    const readValues = async () => (await brain.readItems()).map(({ value }) => value)
    for (const [index, name] of order.entries()) {
      begun.get(name)?.release()
      await begun.get(name)?.ended
      // Before the deletion is answered, the row may still be shown. In the order refresh, forget,
      // rule, learning, the check begins at index 1 and is repeated after both later answers.
      if (index >= order.indexOf('forget')) expect(await readValues(), text).not.toContain(text)
    }
    await brain.untilRefreshed()
    // A row that nobody deleted must remain, or an emptied list would pass too.
    expect(await readValues(), text).toContain('Write dates as 3 May, never as 5/3')
    expect(await readValues(), text).not.toContain(text)
  }
})

test('a deleted row that the device has not seen yet stays deleted, even during a refresh', async () => {
  const { backend, start, describe } = await openBrain()
  const brain = start()
  const held = Promise.withResolvers<void>()
  // The answer is prepared while the row still exists, and the device has no other copy when the
  // row is deleted.
  backend.faults.plan(PERSONA, { heldUntil: held.promise, answer: json(describe()) })
  const refreshing = brain.refresh('timer')
  await backend.requests.waitFor(PERSONA)
  await brain.forgetItem({ sectionId: SECTION, itemId: 'tone' })
  held.resolve()
  await refreshing
  await brain.untilRefreshed()
  expect((await brain.readItems()).map(({ id }) => id)).toEqual(['dates'])
})

test('new content on the server is shown even if the user corrects something while it is being read', async () => {
  const { backend, start } = await openBrain()
  const [brain, other] = [start(), start('laptop')]
  await brain.refresh('open')
  // The first device has not seen this rule, and can learn of it only from a later refresh.
  await other.addWritingRule({ text: 'Sign with Mara' })
  const held = Promise.withResolvers<void>()
  backend.faults.plan(PERSONA, { heldUntil: held.promise })
  const count = backend.requests.to(PERSONA).length
  const refreshing = brain.refresh('open')
  await backend.requests.waitFor(PERSONA, count + 1)
  // This makes the answer under way out of date. If it were discarded and no refresh followed, the
  // rule from the other device would stay unseen.
  await brain.forgetItem({ sectionId: SECTION, itemId: 'tone' })
  held.resolve()
  await refreshing
  await brain.untilRefreshed()
  const values = (await brain.readItems()).map(({ value }) => value)
  expect(values).toContain('Sign with Mara')
  // Of the two sample rules one was deleted, and the new one makes two again.
  expect(values).toHaveLength(2)
})

test('simultaneous corrections are all stored, each in its place', async () => {
  const { backend, start } = await openBrain()
  const brain = start()
  await brain.refresh('open')
  const { persona, fetchedAt } = await brain.getCached()
  // The rewritten row has a new id and an empty value. Its tag is enough for it to count as
  // content, and the missing kind and section are filled in for the result.
  backend.faults.plan(FIX, {
    answer: json({ item_id: 'new', item: { id: 'new', value: '', tags: ['terse'] } }),
  })
  const fixed = brain.fixItem({ sectionId: SECTION, itemId: 'tone', prompt: 'terse' })
  await Promise.all([
    fixed,
    brain.forgetItem({ sectionId: 'about-you', itemId: 'project' }),
    brain.forgetItem({ sectionId: 'people', itemId: 'grace' }),
  ])
  expect(await fixed).toMatchObject({ itemKind: 'row', sectionId: SECTION, itemId: 'new' })
  const card = await brain.fixItem({ sectionId: 'people', itemId: 'tom', prompt: 'Retired' })
  expect(card).toMatchObject({ itemKind: 'card', item: { title: 'Tom Whitcombe' } })

  // The new row stands where the old one stood, not at the end.
  expect((await brain.readItems()).map(({ id }) => id)).toEqual(['new', 'dates'])
  expect((await brain.readItems('about-you')).map(({ id }) => id)).toEqual(['work', 'meetings'])
  expect(await brain.readItems('people')).toEqual([card.item])
  const after = await brain.getCached()
  // A correction changes the copy without making it look freshly fetched.
  expect(after.fetchedAt).toBe(fetchedAt)
  // Each of the two deletions lowers the count by one, and the rewrites leave it alone.
  expect(after.persona?.profile?.meta.factsLearned).toBe(Number(persona?.profile?.meta.factsLearned) - 2)
  // The one request is the refresh at the start, so the corrections were made on the device's copy
  // without reading the persona again.
  expect(backend.requests.to(PERSONA)).toHaveLength(1)
})

test('a refused or empty rewrite fails, and leaves the row unchanged', async () => {
  const { backend, start } = await openBrain()
  const brain = start()
  await brain.refresh('open')
  const before = await brain.getCached()
  const key = { sectionId: SECTION, itemId: 'tone' }
  // Each answer is paired with the error it must become. A code in the refusal is passed on, while
  // a bare 404 means that the feature is not ready.
  const cases = [
    [json({ item: null }), { message: 'row/fix returned no item section_id:how-you-write' }],
    [
      json({ item: { value: '', tags: [] } }),
      { message: 'row/fix returned an empty row section_id:how-you-write item_id:tone' },
    ],
    [json({ detail: { code: 'fix_no_change' } }, 422), { code: 'fix_no_change', status: 422 }],
    [json({}, 404), { code: 'email_brain_agent_not_ready' }],
  ] as const
  for (const [answer, failure] of cases) {
    backend.faults.plan(FIX, { answer })
    await expect(brain.fixItem({ ...key, prompt: 'x' })).rejects.toMatchObject(failure)
  }
  backend.faults.plan(FORGET, { answer: json({}, 500) })
  await expect(brain.forgetItem(key)).rejects.toMatchObject({ status: 500 })
  // Compares the whole copy, including the time it was fetched.
  expect(await brain.getCached()).toEqual(before)
})

test('writing rules are changed one after the other, and never under the next user', async () => {
  const { backend, start } = await openBrain()
  const brain = start()
  const held = Promise.withResolvers<void>()
  backend.faults.plan(ADD_RULE, { heldUntil: held.promise, answer: json({}, 500) })
  // The expectation is attached at once, because the rejection comes while other promises are
  // awaited and would otherwise count as unhandled.
  const failing = expect(brain.addWritingRule({ text: 'Never sent' })).rejects.toMatchObject({ status: 500 })
  const adding = brain.addWritingRule({ text: ' Wörter\n😀 ' })
  const switching = brain.setWritingRule({ itemId: 'tone', enabled: false })
  await backend.requests.waitFor(ADD_RULE)
  // The first change has reached the server and is held, so the later ones must still be waiting.
  expect(backend.requests.to(SET_RULE)).toHaveLength(0)
  held.resolve()
  await Promise.all([failing, adding, switching])
  // The failure of the first change does not stop those behind it. Unlike a category, the text of
  // a rule keeps its outer spaces and line break.
  expect(await brain.readItems()).toMatchObject([
    { id: 'tone', enabled: false },
    { id: 'dates' },
    { value: ' Wörter\n😀 ', source: 'user' },
  ])
  // No text was given, so the body has no `text` key.
  expect(JSON.parse(String(backend.requests.to(SET_RULE)[0]?.body))).toEqual({
    item_id: 'tone',
    enabled: false,
  })
  await brain.deleteWritingRule({ itemId: 'dates' })
  expect((await brain.readItems()).map(({ id }) => id)).not.toContain('dates')

  const heldAgain = Promise.withResolvers<void>()
  backend.faults.plan(ADD_RULE, { heldUntil: heldAgain.promise })
  const underWay = brain.addWritingRule({ text: 'Of Ada' })
  // This deletion queues behind the held rule and has not been sent when the user changes, so it
  // is cancelled. The rule itself is already on its way and ends without an error.
  const waiting = expect(brain.deleteWritingRule({ itemId: 'tone' })).rejects.toThrow(
    'Writing-rule mutation cancelled because the active account changed',
  )
  // The third request to this endpoint, after the one that failed and the one that succeeded.
  await backend.requests.waitFor(ADD_RULE, 3)
  brain.startForUser('ben')
  // Begun while the previous user's change is still held, and it must reach the data of the new
  // user.
  const next = brain.setWritingRule({ itemId: 'tone', enabled: true })
  heldAgain.resolve()
  await Promise.all([underWay, waiting, next])
  expect((await brain.readItems())[0]).toMatchObject({ id: 'tone', enabled: true })
})

test('a rule whose answer was lost exists once, and one that never arrived has failed', async () => {
  const { backend, start } = await openBrain()
  const brain = start()
  await brain.refresh('open')
  const add = () => brain.addWritingRule({ text: 'Short' })
  const countRules = async () => (await brain.readItems()).filter(({ value }) => value === 'Short').length
  backend.faults.plan(ADD_RULE, { drop: 'before-effect' })
  await expect(add()).rejects.toThrow()
  backend.faults.plan(ADD_RULE, { drop: 'after-effect' })
  // The server stored the rule and only the answer was lost, so the call has to succeed.
  await add()
  expect(await countRules()).toBe(1)
  // The same text is already stored by the call before. That older rule must not be mistaken for
  // proof that this one arrived.
  backend.faults.plan(ADD_RULE, { drop: 'before-effect' })
  await expect(add()).rejects.toThrow()
})

test('corrections and deletions are shown even if their answers were lost', async () => {
  const { backend, start } = await openBrain()
  const brain = start()
  await brain.refresh('open')
  backend.faults.plan(FORGET, { drop: 'after-effect' })
  await expect(brain.forgetItem({ sectionId: SECTION, itemId: 'dates' })).rejects.toThrow()
  // Lets the first refresh finish, so that the next correction has to bring about its own.
  await brain.untilRefreshed()
  backend.faults.plan(FIX, { drop: 'after-effect' })
  await expect(brain.fixItem({ sectionId: SECTION, itemId: 'tone', prompt: 'Formal' })).rejects.toThrow()
  await brain.untilRefreshed()
  expect(await brain.readItems()).toMatchObject([{ id: 'tone', value: expect.stringContaining('Formal') }])
})

test('a row that was deleted on another device disappears when it is changed here', async () => {
  const { start } = await openBrain()
  const [brain, other] = [start(), start('laptop')]
  // These are functions because each change must run only after the other device has deleted its
  // row.
  const changes = {
    tone: () => brain.setWritingRule({ itemId: 'tone', enabled: false }),
    dates: () => brain.fixItem({ sectionId: SECTION, itemId: 'dates', prompt: 'Formal' }),
  }
  for (const [itemId, change] of Object.entries(changes)) {
    // The device has to know the row before it is deleted elsewhere, or its disappearance would
    // prove nothing.
    await brain.refresh('open')
    await other.forgetItem({ sectionId: SECTION, itemId })
    await expect(change()).rejects.toMatchObject({ code: 'item_not_found' })
    await brain.untilRefreshed()
    expect((await brain.readItems()).map(({ id }) => id)).not.toContain(itemId)
  }
})

test('an answer without a persona does not clear the known one', async () => {
  const { backend, start } = await openBrain()
  const brain = start()
  // The change succeeds, but its answer holds no persona to store.
  backend.faults.plan(SET_RULE, { answer: json({ status: 'ok' }) })
  await brain.setWritingRule({ itemId: 'tone', enabled: false })
  await brain.untilRefreshed()
  // Both sample rules are still there. An answer taken for an empty persona would leave none.
  expect(await brain.readItems()).toHaveLength(2)
})
