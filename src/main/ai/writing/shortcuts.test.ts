/*
 * Tests the user's prompts against a local backend: what each operation returns, and how it reacts
 * to refusals, unreadable lists and damaged entries. `openShortcuts` gives each test its own
 * service, and the expected counts rest on the two prompts that the first account starts with.
 * Planned faults stand in for single answers of the server, so their order relative to the calls
 * matters.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { AiShortcutsService } from './shortcuts.ts'

const PATH = '/api/vu-zodar/settings/shortcuts'
const PROMPT = { name: 'Thanks', instruction: 'Thank them', category: 'reply', is_active: true } as const

const openShortcuts = async () => {
  const access = await openMailApi({ messagesPerMailbox: 1 })
  return { ...access, shortcuts: new AiShortcutsService(access) }
}

test('every change returns all prompts as the server has them, also for a user without an assistant', async () => {
  const { backend, shortcuts, asOwnUser } = await openShortcuts()
  expect(await shortcuts.list()).toHaveLength(2)
  const own = new AiShortcutsService(asOwnUser())
  // `create` may return null, so the default and the check below are needed before `created` can
  // be used.
  const [created] = (await own.create(PROMPT)) ?? []
  if (!created) throw new Error('Nothing was stored')
  expect(created).toMatchObject(PROMPT)
  // Empties the record so that the count below covers the update alone.
  backend.requests.all.length = 0
  expect(await own.update(created.id, { is_active: false })).toEqual([
    { ...created, is_active: false, updated_at: expect.any(String) },
  ])
  // The answer to PUT already contains the list, so no GET follows.
  expect(backend.requests.all).toHaveLength(1)
  // This answer has no list, so `update` has to fetch it. The planned answer replaced the real
  // change, which is why the name is still 'Thanks'.
  backend.faults.plan(`PUT ${PATH}/${created.id}`, { answer: json({}) })
  expect(await own.update(created.id, { name: 'Lost' })).toMatchObject([{ name: 'Thanks' }])
  expect(await own.delete(created.id)).toEqual([])
  expect(await shortcuts.list()).toHaveLength(2)
})

test('a refusal is neither an empty list nor a successful change', async () => {
  const { backend, shortcuts } = await openShortcuts()
  // The id 'a/b' must be sent as 'a%2Fb'. With a bare slash the request would have another path
  // and miss its planned answer.
  const cases: [Endpoint, () => Promise<unknown>][] = [
    [`GET ${PATH}`, () => shortcuts.list()],
    [`POST ${PATH}`, () => shortcuts.create(PROMPT)],
    [`PUT ${PATH}/a%2Fb`, () => shortcuts.update('a/b', {})],
    [`DELETE ${PATH}/a%2Fb`, () => shortcuts.delete('a/b')],
  ]
  for (const [asked, ask] of cases) {
    backend.faults.plan(asked, { answer: json({ detail: 'No' }, 422) })
    await expect(ask(), asked).rejects.toMatchObject({ code: 'HttpStatusError', status: 422 })
    // A gateway answers instead of the server.
    backend.faults.plan(asked, { answer: { status: 200, body: '<html>' } })
    await expect(ask(), asked).rejects.toMatchObject({ code: 'ENETWORK' })
  }
})

test('a stored change is not a failure, even if the list cannot be read afterwards', async () => {
  const { backend, shortcuts } = await openShortcuts()
  const [first] = await shortcuts.list()
  const changes = [() => shortcuts.create(PROMPT), () => shortcuts.delete(String(first?.id))]
  for (const change of changes) {
    // Only the GET after the change is refused. The change itself succeeds, so the result is null
    // instead of an error.
    backend.faults.plan(`GET ${PATH}`, { answer: json({}, 403) })
    expect(await change()).toBeNull()
  }
  expect((await shortcuts.list()).map(({ name }) => name)).toContain('Thanks')
  // Two prompts at first, one created and one deleted: two remain.
  expect(await shortcuts.list()).toHaveLength(2)
})

test('entries are sorted, and a damaged one does not affect the others', async () => {
  const { backend, shortcuts } = await openShortcuts()
  // Each value has the wrong type or spelling and must give way to its default. The text 'false'
  // leaves the prompt active, and '1' is not read as a number.
  const wrong = { instruction: 1, category: 'Reply', is_active: 'false', order: '1', created_at: 5 }
  const entries = [
    { id: 'last', name: 'c', order: 2 },
    { id: 'first', name: 'a', ...wrong },
    { id: 'second', name: 'b', category: 'compose', is_active: false, order: 0 },
    { id: 7, name: 'd' },
    { id: 'nameless', name: '' },
    null,
  ]
  const plain = { instruction: '', category: 'general', is_active: true, order: 0 }
  backend.faults.plan(`GET ${PATH}`, { answer: json({ shortcuts: entries }) })
  // The strict comparison also proves that the wrong `created_at` is absent, not undefined.
  // 'first' and 'second' both have order 0 and keep the sequence in which they were sent.
  expect(await shortcuts.list()).toStrictEqual([
    { ...plain, id: 'first', name: 'a' },
    { ...plain, id: 'second', name: 'b', category: 'compose', is_active: false },
    { ...plain, id: 'last', name: 'c', order: 2 },
  ])
})
