/*
 * Passes answers in the server's form through the normalizers and checks which records survive,
 * which defaults fill the gaps and how times, zones and categories are converted. The last tests
 * build their to-dos the same way and hand them to the rekeying of message ids and to the category
 * summary for the log. The functions under test take plain values, so no server, cache or clock
 * has to be imitated.
 */
import { expect, test } from 'vitest'
import type { TodoTaxonomy } from '#shared/types/agent-todo.ts'
import { describeTodoCategoryDistribution } from './category-distribution.ts'
import { rekeyTodoAnchors } from './todo-changes.ts'
import { normalizeTaxonomy, normalizeTodos } from './todo-records.ts'

/**
 * Reads as an ordinary request, not as a wait, so `changed` is true in the results without the
 * answer saying so.
 */
const read = (todos: unknown, more: Readonly<Record<string, unknown>> = {}) =>
  normalizeTodos({ todos, ...more }, { isWait: false, taxonomy: null })
const readOne = (todo: object) => read([{ id: 'a', ...todo }]).todos[0]

test('a to-do without an id is left out, and missing fields of others get their defaults', () => {
  // Six entries go in and one comes out. The number 3 is no valid id either, as ids have to be
  // filled texts.
  const { todos, ...snapshot } = read([null, 'b', {}, { id: '' }, { id: 3 }, { id: 'a', category: 'Work' }])
  expect(todos).toEqual([
    expect.objectContaining({
      id: 'a',
      kind: 'mail',
      category: 'work',
      status: 'active',
      brief: null,
      recommendedSkills: [],
      meta: {},
    }),
  ])
  // Fields of the second opinion are absent when missing, unlike `brief`, which is null.
  expect(todos[0]).not.toHaveProperty('zaraCategoryId')
  // The count is 1, not 6, because it falls back to the to-dos that were kept. The body size
  // appears because there is no snapshot version, and is -1 because `read` passes none.
  expect(snapshot).toEqual({
    snapshotVersion: '',
    todoCount: 1,
    source: 'llm',
    changed: true,
    taxonomy: null,
    bodySize: -1,
  })
  // A text in place of the list counts as an empty list. The server's own count of 7 still wins
  // over the length 0, and with a version present `bodySize` is left out.
  expect(read('none', { todo_count: 7, snapshot_version: 'v1' })).toEqual({
    todos: [],
    snapshotVersion: 'v1',
    todoCount: 7,
    source: 'empty',
    changed: true,
    taxonomy: null,
  })
})

test('times without a zone are read as UTC, not as local time', () => {
  // The second form has a space for the T and seven decimals. Fractions are cut to milliseconds,
  // as .123456 becomes .123 below.
  const meeting = { start_time: '2027-01-04T09:00:00', end_time: '2027-01-04 10:00:00.0000000' }
  expect(readOne({ ...meeting, updated_at: '2027-01-03T08:00:00.123456' })).toMatchObject({
    startTime: '2027-01-04T09:00:00.000Z',
    endTime: '2027-01-04T10:00:00.000Z',
    updatedAt: '2027-01-03T08:00:00.123Z',
  })
})

test.each([
  [{}, false],
  [{ changed: 'true' }, false],
  [{ changed: true }, true],
])('a wait that answers %o tells of a change: %s', (answer, changed) => {
  // Only the boolean true counts as news, not the text 'true'. The size is kept because none of
  // these answers has a snapshot version.
  expect(normalizeTodos(answer, { isWait: true, taxonomy: null, bodySize: 2 })).toMatchObject({
    changed,
    bodySize: 2,
  })
})

test('incomplete parts of a to-do are left out', () => {
  const skill = (slug: string) => ({ slug, display_name: slug })
  const told = { title: 'Lunch', timezone: 'GMT+8', attendees: ['a@b.c', '', 3] }
  const event = { schema_version: 1, type: 'schedule_calendar', ...told }
  const action = (structured_data: object) => ({ label: 'Add', prompt: 'Add it', structured_data })
  const todo = readOne({
    recommended_skills: [{ slug: 'nameless' }, skill('one'), skill('two'), skill('three')],
    matched_rules: [
      { slug: 'r', display_name: 'Rule', source_kind: 'user_rule' },
      { slug: 's', name: 'Other', source_kind: 'unknown' },
      { slug: 'nameless' },
    ],
    brief: {
      sections: [{ title: 'Empty' }, { body: 'Text' }],
      agent_can_do: [{ label: 'No prompt' }, action(event), action({ ...event, schema_version: '1' })],
    },
    zara_category_id: 'work',
    zara_agreement: 'true',
    metadata: { message_id: 'm', subject: '', from: 4 },
  })
  // The skill without a display name is dropped before the limit of two applies, so it takes no
  // place from 'two'.
  expect(todo?.recommendedSkills.map(({ slug }) => slug)).toEqual(['one', 'two'])
  // An unknown source kind costs the rule only that field, whereas a rule without any name is
  // dropped whole.
  expect(todo?.matchedRules).toEqual([
    { slug: 'r', name: 'Rule', origin: 'suggested', sourceKind: 'user_rule' },
    { slug: 's', name: 'Other', origin: 'suggested' },
  ])
  expect(todo?.brief?.sections).toEqual([{ title: '', body: 'Text' }])
  // The action without a prompt is gone. The one whose schema version is the text '1' stays, but
  // with null as its data. Etc zone names count the offset with the opposite sign, so GMT+8
  // becomes Etc/GMT-8.
  expect(todo?.brief?.agentCanDo.map(({ structuredData }) => structuredData)).toEqual([
    expect.objectContaining({
      title: 'Lunch',
      attendees: ['a@b.c'],
      timezone: 'Etc/GMT-8',
      allDay: false,
    }),
    null,
  ])
  expect(todo).toMatchObject({ zaraCategoryId: 'work', meta: { messageId: 'm' } })
  expect(todo).not.toHaveProperty('zaraAgreement')
  expect(todo?.meta).not.toHaveProperty('subject')
  // With no intro and its only section dropped for lack of a body, nothing is left to show, so the
  // whole brief is null.
  expect(readOne({ brief: { intro: '', sections: [{ title: 'Empty' }] } })?.brief).toBeNull()
})

test.each([
  ['GMT+5:30', 'Asia/Kolkata'],
  ['Pacific Standard Time', 'America/Los_Angeles'],
  ['Europe/Paris', 'Europe/Paris'],
  ['Mars', 'Mars'],
  [' ', null],
])('an event that a to-do proposes for the zone "%s" is in %s', (written, timezone) => {
  const event = { schema_version: 1, type: 'schedule_calendar', title: 'Lunch', timezone: written }
  const todo = readOne({
    brief: { agent_can_do: [{ label: 'Add', prompt: 'Add it', structured_data: event }] },
  })
  expect(todo?.brief?.agentCanDo[0]?.structuredData).toMatchObject({ timezone })
})

test("categories keep the user's order, and an answer without any is ignored", () => {
  // The entry with the empty id uses up no position: 'home' gets the order 1, not 2.
  const categories = [{ id: 'Work', name: ' Work ', collapse_view: true }, { id: '' }, { id: 'home' }]
  expect(normalizeTaxonomy({ categories, is_default: false })).toEqual({
    categories: [
      { id: 'work', name: 'Work', description: '', collapseView: true, order: 0 },
      { id: 'home', name: '', description: '', collapseView: false, order: 1 },
    ],
    isDefault: false,
  })
  // An empty list is still an answer, and counts as the default unless told otherwise. A missing
  // list gives undefined.
  expect(normalizeTaxonomy({ categories: [] })?.isDefault).toBe(true)
  expect(normalizeTaxonomy({ is_default: false })).toBeUndefined()
})

test('to-dos follow the messages that were moved', () => {
  const { todos } = read([
    { id: 'both', metadata: { message_id: 'imap:old', email_id: 'imap:old', subject: 'Hello' } },
    { id: 'other', metadata: { message_id: 'imap:stays' } },
    { id: 'none' },
  ])
  // The to-do 'both' has the old id in two fields but counts as one change, and its subject
  // survives.
  const rekeyed = rekeyTodoAnchors(todos, new Map([['imap:old', 'imap:new']]))
  expect(rekeyed.changed).toBe(1)
  expect(rekeyed.todos[0]?.meta).toEqual({ messageId: 'imap:new', emailId: 'imap:new', subject: 'Hello' })
  expect(rekeyed.todos.slice(1)).toEqual(todos.slice(1))
})

test('the log shows the number of to-dos in each category, the largest first', () => {
  // 'b' and 'B' fall together because categories are lower-cased on reading, so five to-dos give
  // four keys. The empty category is counted as untagged.
  const { todos } = read(['b', 'a', '', 'B', 'c'].map((category, id) => ({ id: `${id}`, category })))
  const taxonomy: TodoTaxonomy = { categories: [], isDefault: false }
  expect(describeTodoCategoryDistribution(todos, taxonomy)).toBe(
    'tax_size:0 tax_kind:user todos:5 distinct_keys:4 keys:b=2,a=1,c=1,untagged=1',
  )
  expect(describeTodoCategoryDistribution([], null)).toBe(
    'tax_size:- tax_kind:unknown todos:0 distinct_keys:0 keys:empty',
  )
  // Thirteen keys are too many for one log line, so the list breaks off with an ellipsis.
  const many = read(Array.from({ length: 13 }, (_, id) => ({ id: `${id}`, category: `c${id}` }))).todos
  expect(describeTodoCategoryDistribution(many, null)).toMatch(/c8=1,…$/)
})
