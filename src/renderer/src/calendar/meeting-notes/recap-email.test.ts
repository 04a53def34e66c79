/*
 * Checks the two searches for the recap e-mail with a stubbed mail search: first by the id of the
 * notes, then by the exact subject within a time window. The stub records each query, so the tests
 * also see whether and how the second search ran.
 */
import { expect, test } from 'vitest'
import type { MailSearch } from '#shared/types/mail-search.ts'
import { findMeetingNotesEmail } from './recap-email.ts'

const NOTE = { taskId: 'task-7', title: 'Planning', createdAt: '2024-05-08T10:00:00Z' }

const hit = (id: string, time: string, fields = {}) => ({
  id,
  accountId: 'gmail-a',
  subject: 'Meeting notes: Planning',
  date: `2024-05-08T${time}:00Z`,
  isDraft: false,
  ...fields,
})

type Hits = readonly ReturnType<typeof hit>[]

/**
 * The stub tells the searches apart by their query: the task id gets `byId`, anything else gets
 * `bySubject`.
 */
const find = async (byId: Hits, bySubject: Hits, note = NOTE) => {
  const asked: MailSearch[] = []
  const found = await findMeetingNotesEmail(note, async search => {
    asked.push(search)
    return search.query === note.taskId ? byId : bySubject
  })
  return { id: found?.emailId, asked }
}

test("an e-mail that contains the notes' id is chosen whatever its subject, without a second search", async () => {
  // The draft comes first and is skipped. The chosen e-mail has another subject and arrives 13
  // hours later, so neither limit applies to a match by id.
  const draft = hit('draft', '10:01', { isDraft: true })
  const { id, asked } = await find([draft, hit('named', '23:00', { subject: 'Fwd: notes' })], [])
  expect([id, asked.length]).toEqual(['named', 1])
})

// For notes from 10:00 the window runs from 09:00 to 16:00, both ends included. An e-mail at 10:10
// beats one at 10:40, and equal distances keep the order of the search.
test.each<[string | undefined, string, Hits]>([
  ['soon', 'the nearest in time', [hit('late', '10:40'), hit('soon', '10:10')]],
  ['first', 'the first of two as near', [hit('first', '10:10'), hit('second', '09:50')]],
  ['edge', 'one an hour before', [hit('edge', '09:00')]],
  ['edge', 'one six hours after', [hit('edge', '16:00')]],
  [undefined, 'none from earlier', [hit('old', '08:59')]],
  [undefined, 'none from later', [hit('new', '16:01')]],
  [undefined, 'no draft', [hit('draft', '10:10', { isDraft: true })]],
  [undefined, 'no other subject', [hit('reply', '10:10', { subject: 'Re: Meeting notes: Planning' })]],
  [undefined, 'none without a time', [hit('undated', 'soon')]],
])('the search by subject finds %s: %s', async (expected, _, hits) => {
  const { id, asked } = await find([], hits)
  expect(id).toBe(expected)
  expect(asked[1]).toEqual({
    query: 'Meeting notes: Planning',
    limit: 10,
    beforeDate: '2024-05-08T16:00:00.000Z',
    filters: { sinceMs: Date.parse('2024-05-08T09:00:00Z') },
  })
})

test('notes without a date get the latest e-mail with their subject', async () => {
  // Distance is then measured from now, so 20:00 beats 08:00, and the e-mail without a readable
  // date comes last.
  const hits = [hit('undated', 'soon'), hit('old', '08:00'), hit('new', '20:00')]
  const { id, asked } = await find([], hits, { ...NOTE, createdAt: '' })
  expect([id, asked[1]]).toEqual(['new', { query: 'Meeting notes: Planning', limit: 10 }])
})
