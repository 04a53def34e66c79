/*
 * Builds small action files, parses them and compares the fields, then writes actions back to
 * text. The parsing tests fix how absent, empty and unknown values differ, because the serializer
 * and the editor rely on that. The last test goes the whole way round, from edits to a file and
 * back, with text that imitates the file's own elements.
 */
import { expect, test } from 'vitest'
import {
  parseQorcalFile,
  type QorcalAction,
  type QorcalEdits,
  serializeQorcal,
} from './calendar-action-file.ts'

/**
 * Escapes nothing, so a value can hold markup that the serializer would have changed.
 */
const fileOf = (values: Readonly<Record<string, string>>): string =>
  Object.entries(values)
    .map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
    .join('\n')

const parse = (values: Readonly<Record<string, string>>): QorcalAction => {
  const action = parseQorcalFile(fileOf(values))
  if (!action) throw new Error('no action')
  return action
}

/**
 * Empty strings and false write no element of their own. Summary, times and time zone then fall
 * back to the parsed action, but location, description and attendees do not.
 */
const NOTHING_EDITED: QorcalEdits = {
  summary: '',
  location: '',
  description: '',
  attendees: '',
  optionalAttendees: '',
  startLocal: '',
  endLocal: '',
  timeZone: '',
  allDay: false,
  onlineMeeting: false,
}

test.each<[why: string, values: Readonly<Record<string, string>>, action: string | undefined]>([
  ['a new event needs no id', { action: 'create' }, 'create'],
  ['any letters and blanks do', { ACTION: ' Create ' }, 'create'],
  ['an action on an event names it', { action: 'delete', 'event-id': 'e1' }, 'delete'],
  ['one that names no event is refused', { action: 'modify' }, undefined],
  ['and so is one with an empty name', { action: 'respond', 'event-id': ' ' }, undefined],
  ['nobody knows this action', { action: 'destroy', 'event-id': 'e1' }, undefined],
])('tells whether a file is an action: %s', (_, values, action) => {
  expect(parseQorcalFile(fileOf(values))?.action).toBe(action)
})

test('absent, empty and malformed fields stay apart', () => {
  const plain = parse({ action: 'create' })
  expect(plain).toMatchObject({ location: null, attendees: [], attendeesSpecified: false, allDay: null })
  // Checks the keys themselves, since these fields are left out when absent instead of being null.
  expect('scope' in plain || 'etag' in plain || 'optionalAttendees' in plain).toBe(false)
  // An unknown scope gives null, unlike an absent one, and "1" counts as true.
  expect(
    parse({ action: 'modify', 'event-id': 'e1', location: '', attendees: '', scope: 'some', 'all-day': '1' }),
  ).toMatchObject({ location: '', attendees: [], attendeesSpecified: true, scope: null, allDay: true })
  expect(parse({ action: 'create', provider: 'GOOGLE_CALENDAR' }).provider).toBe('google')
})

test('optional attendees are attendees too, in the same spelling', () => {
  expect(
    parse({
      action: 'create',
      attendees: ' Ann@x.example, Bo <bo@x.example>;\ncy@x.example,, ',
      'optional-attendees': 'BO@x.example, dee@x.example, bo@x.example',
    }),
  ).toMatchObject({
    attendees: ['Ann@x.example', 'Bo <bo@x.example>', 'cy@x.example'],
    optionalAttendees: ['Bo <bo@x.example>'],
  })
})

// A given format decides alone. Otherwise a known tag must start and a ">" must follow: "<b>" has
// no attribute, "<pen>" is not "<p", and the last row never closes its tag.
test.each<[description: string, format: string, isHtml: boolean]>([
  ['<p class="a">Hi</p>', '', true],
  ['<p>Hi</p>', 'text', false],
  ['Hi', 'html', true],
  ['<b>Hi</b> and a <pen>', '', false],
  ['<A href="https://x.example">Hi</A>', '', true],
  ['a <p without an end', '', false],
])('recognises an HTML description: %s as "%s"', (description, format, isHtml) => {
  const { descriptionHtml } = parse({ action: 'create', description, 'description-format': format })
  expect(descriptionHtml).toBe(isHtml ? description : undefined)
})

test('writes a confirmed action as it was carried out', () => {
  const parsed = parse({
    action: 'create',
    scope: 'all',
    summary: 'Proposed',
    'start-time': '2024-05-06T09:00:00',
    'time-zone-name': 'Asia/Tokyo',
    location: 'Old room',
  })
  const edited = { ...NOTHING_EDITED, summary: 'Final', startLocal: '2024-05-06T10:00', onlineMeeting: true }
  const outcome = { eventId: 'new1', confirmedAt: '2024-05-01T00:00:00.000Z' }
  // The edited summary and start time win, and the time zone comes from the parsed action. "Old
  // room" disappears because the user's empty location counts as cleared. The scope is left out
  // because a new event has none to choose.
  expect(serializeQorcal('create', edited, parsed, outcome)).toBe(
    `<qorcal-action>create</qorcal-action>
<qorcal-event-id>new1</qorcal-event-id>
<qorcal-summary>Final</qorcal-summary>
<qorcal-start-time>2024-05-06T10:00</qorcal-start-time>
<qorcal-time-zone-name>Asia/Tokyo</qorcal-time-zone-name>
<qorcal-online-meeting>true</qorcal-online-meeting>
<qorcal-confirmed-at>2024-05-01T00:00:00.000Z</qorcal-confirmed-at>
`,
  )
  // The same edits on an existing event do the reverse: the scope is written and the online
  // meeting is not.
  const modified = serializeQorcal('modify', edited, { ...parsed, eventId: 'e1' })
  expect(modified).toContain('<qorcal-scope>all</qorcal-scope>')
  expect(modified).not.toContain('online-meeting')
})

test("a stranger's title and description add no guests to the file", () => {
  const guest = '<qorcal-attendees>eve@x.example</qorcal-attendees>'
  const parsed = parse({ action: 'create' })
  // Taking out the inner closing tag joins the pieces around it into another one, so a single pass
  // would still end the summary early.
  const summary = `Lunch</qorcal-sum</QORCAL-summary>mary>${guest}`
  const description = `<p>Hi</qorcal-description>${guest}</p>`
  const file = serializeQorcal('create', { ...NOTHING_EDITED, summary, description }, parsed)
  // The imitated guest survives as plain text inside both fields. In the HTML description the
  // closing tag is escaped, not removed.
  expect(parseQorcalFile(file)).toMatchObject({
    attendees: [],
    attendeesSpecified: false,
    summary: `Lunch${guest}`,
    description: `<p>Hi&lt;/qorcal-description>${guest}</p>`,
  })
  // Holds also for a file that another program has written without escaping.
  expect(parse({ action: 'create', summary: guest }).attendees).toEqual([])
})
