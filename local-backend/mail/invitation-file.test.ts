/*
 * Checks that calendar files in the varied forms that programs write yield the right meeting, and
 * that replies can be read back. The tests put a few lines of iCalendar text into a small file,
 * pass it through `readInvitationFile` and compare the resulting record, so parsing, time zones,
 * people and descriptions are exercised together. Expected times are instants in UTC, worked out
 * by hand from the zone in the row. The last test reads files from the generated sample data
 * instead.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createSampleData } from '../sample/sample-data.ts'
import { readInvitationFile, writeReply } from './invitation-file.ts'

/**
 * A zone that only the file defines, always 5:30 ahead of UTC. Its name matches no known zone, so
 * 10:00 can become 04:30 UTC only through this definition.
 */
const OWN_ZONE = [
  'BEGIN:VTIMEZONE',
  'TZID:Office Time',
  'BEGIN:STANDARD',
  'DTSTART:19700101T000000',
  'TZOFFSETFROM:+0530',
  'TZOFFSETTO:+0530',
  'END:STANDARD',
  'END:VTIMEZONE',
]

/**
 * Wraps the lines in one event with the UID "one". An unreadable file throws, so a test cannot
 * pass by comparing against nothing.
 */
const read = (...lines: string[]) => {
  const event = ['BEGIN:VEVENT', 'UID:one', ...lines, 'END:VEVENT']
  const file = readInvitationFile(['BEGIN:VCALENDAR', ...OWN_ZONE, ...event, 'END:VCALENDAR'].join('\r\n'))
  if (!file) throw new Error('Unreadable')
  return file
}

// In the Berlin rows, 22:00 is still summer time, 20:00 UTC. Eight hours later is 04:00 UTC,
// whatever the clocks do. `P1DT1H` first moves the date, to 22:00 winter time or 21:00 UTC, and
// then adds the hour, which gives 22:00 UTC. An all-day event whose end is missing or equal to its
// first day lasts one day.
test.each([
  [['DTSTART;TZID=Office Time:20270705T100000', 'DURATION:PT1H'], '07-05T04:30', '07-05T05:30', false],
  [
    ['DTSTART:20270705T100000Z', 'DTEND;TZID=Asia/Tokyo:20270705T200000'],
    '07-05T10:00',
    '07-05T11:00',
    false,
  ],
  // The clocks go back during this night.
  [['DTSTART;TZID=Europe/Berlin:20271030T220000', 'DURATION:PT8H'], '10-30T20:00', '10-31T04:00', false],
  [['DTSTART;TZID=Europe/Berlin:20271030T220000', 'DURATION:P1DT1H'], '10-30T20:00', '10-31T22:00', false],
  [['DTSTART;VALUE=DATE:20270705'], '07-05T00:00', '07-06T00:00', true],
  [['DTSTART;VALUE=DATE:20270705', 'DTEND;VALUE=DATE:20270705'], '07-05T00:00', '07-06T00:00', true],
  [
    [
      'X-MICROSOFT-CDO-ALLDAYEVENT:TRUE',
      'DTSTART;TZID=Office Time:20270705T000000',
      'DTEND;TZID=Office Time:20270706T000000',
    ],
    '07-05T00:00',
    '07-06T00:00',
    true,
  ],
])('times are instants: %j', (lines, start, end, isAllDay) => {
  // All-day events keep their date and are written as midnight UTC. Converting midnight in "Office
  // Time" would give 18:30 on the day before.
  expect(read(...lines).record).toMatchObject({
    start_time: `2027-${start}:00.000Z`,
    end_time: `2027-${end}:00.000Z`,
    is_all_day: isAllDay,
  })
})

test.each<[what: string, write: (lines: readonly string[]) => string]>([
  ['a mark before the text', lines => `\ufeff${lines.join('\r\n')}`],
  ['ends of lines that were converted twice', lines => lines.join('\r\r\n')],
  ['a second calendar behind the first', lines => [...lines, ...lines].join('\n')],
])('an invitation is read with %s', (_, write) => {
  // The date lacks `VALUE=DATE`, and the description breaks off into an empty line and one without
  // a property name. The parser has to mark the former and join the latter to the text.
  const event = ['BEGIN:VEVENT', 'UID:one', 'DTSTART:20270705', 'DESCRIPTION:Agenda', '', 'and lunch']
  const file = readInvitationFile(
    write(['BEGIN:VCALENDAR', ...event, 'SUMMARY:Plan', 'END:VEVENT', 'END:VCALENDAR']),
  )
  expect(file?.record).toMatchObject({
    start_time: '2027-07-05T00:00:00.000Z',
    is_all_day: true,
    description: 'Agenda\nand lunch',
    summary: 'Plan',
  })
})

/** Defines a time zone with the clock of New York under another name. */
const definedZone = (name: string): readonly string[] => [
  'BEGIN:VTIMEZONE',
  `TZID:${name}`,
  'BEGIN:STANDARD',
  'DTSTART:16010101T020000',
  'TZOFFSETFROM:-0400',
  'TZOFFSETTO:-0500',
  'RRULE:FREQ=YEARLY;INTERVAL=1;BYDAY=1SU;BYMONTH=11',
  'END:STANDARD',
  'BEGIN:DAYLIGHT',
  'DTSTART:16010101T020000',
  'TZOFFSETFROM:-0500',
  'TZOFFSETTO:-0400',
  'RRULE:FREQ=YEARLY;INTERVAL=1;BYDAY=2SU;BYMONTH=3',
  'END:DAYLIGHT',
  'END:VTIMEZONE',
]

// On this day New York's clocks go forward at two, so nine o'clock is already summer time, 13:00
// UTC. The last name is known nowhere but in the file, so a zone with the same clock has to be
// found for it.
test.each<[zone: string, isDefined: boolean, instant: string]>([
  ['Eastern Standard Time', true, '2027-03-14T13:00'],
  ['Eastern Standard Time', false, '2027-03-14T13:00'],
  ['Nepal Standard Time', false, '2027-03-14T03:15'],
  ['America/New_York', true, '2027-03-14T13:00'],
  ['/calendar.example/20270101_1/America/New_York', false, '2027-03-14T13:00'],
  ['(UTC-05:00) Eastern Time', true, '2027-03-14T13:00'],
])('nine o’clock in "%s" (defined in the file: %s) is %s', (name, isDefined, instant) => {
  const file = readInvitationFile(
    [
      'BEGIN:VCALENDAR',
      ...(isDefined ? definedZone(name) : []),
      'BEGIN:VEVENT',
      `DTSTART;TZID="${name}":20270314T090000`,
      `DTEND;TZID="${name}":20270314T100000`,
      'END:VEVENT',
      'END:VCALENDAR',
    ].join('\r\n'),
  )
  const { start_time: start, timezone = '' } = file?.record ?? {}
  expect(start?.slice(0, 16)).toBe(instant)
  // The chosen zone must keep the hour of a series after a clock change.
  const inSummer = Temporal.Instant.from('2027-07-01T13:00Z').toZonedDateTimeISO(timezone)
  // 13:00 UTC on 1 July is 9:00 in New York but 18:45 in Nepal, hence the hour 18.
  expect(inSummer.hour).toBe(name.startsWith('Nepal') ? 18 : 9)
})

// The skipped 02:30 moves on to 03:30 summer time, 07:30 UTC, and the repeated 01:30 means its
// first pass, 05:30 UTC. "EST" follows the file's definition with summer time, so 10:00 in July is
// 14:00 UTC and not 15:00.
test.each([
  ['a time without a zone', ':20270705T100000', '07-05T01:00'],
  ['one of a calendar with a zone', ':20270705T100000', '07-05T08:00', 'X-WR-TIMEZONE:Europe/Berlin'],
  [
    'one whose zone is an address without quotes',
    ';TZID=tzone://Microsoft/Utc:20270705T100000',
    '07-05T10:00',
  ],
  ['one whose zone nobody knows', ';TZID=Head Office:20270705T100000', '07-05T01:00'],
  [
    'half past two, when the clocks go from two to three',
    ';TZID=America/New_York:20270314T023000',
    '03-14T07:30',
  ],
  ['half past one, when that comes twice', ';TZID=America/New_York:20271107T013000', '11-07T05:30'],
  ['a zone whose usual name means another clock', ';TZID=EST:20270705T100000', '07-05T14:00'],
])('%s is an hour that the organizer could mean', (_, start, instant, ...lines) => {
  // Times without a usable zone fall back to that of the device. Fixing it to Tokyo makes 10:00
  // mean 01:00 UTC on every machine.
  vi.stubEnv('TZ', 'Asia/Tokyo')
  onTestFinished(() => void vi.unstubAllEnvs())
  // Both zones are in each file, even where the row names neither, so a mere definition must not
  // affect other times.
  const zones = ['America/New_York', 'EST'].flatMap(definedZone)
  const event = ['BEGIN:VEVENT', `DTSTART${start}`, 'END:VEVENT']
  const file = readInvitationFile(
    ['BEGIN:VCALENDAR', ...lines, ...zones, ...event, 'END:VCALENDAR'].join('\r\n'),
  )
  expect(file?.record.start_time).toBe(`2027-${instant}:00.000Z`)
})

// The second case closes the event early, defines its zone and opens another event, because `read`
// puts all lines inside one. The 30th of February never comes, so a search for the next clock
// change would not end by itself.
test.each([
  ['a meeting of a million years', ['DTSTART:20270705T100000Z', 'DURATION:PT99999999999999999S']],
  [
    'a clock that changes on a day that never comes',
    [
      'DTSTART;TZID=Odd:20270705T100000',
      'END:VEVENT',
      ...['BEGIN:VTIMEZONE', 'TZID:Odd', 'BEGIN:STANDARD', 'DTSTART:19700101T000000'],
      ...['TZOFFSETFROM:+0100', 'TZOFFSETTO:+0100', 'RRULE:FREQ=DAILY;BYMONTH=2;BYMONTHDAY=30'],
      ...['END:STANDARD', 'END:VTIMEZONE', 'BEGIN:VEVENT'],
    ],
  ],
])('%s does not block the reader', (_, lines) => {
  expect(() => read(...lines)).toThrow('Unreadable')
})

// Without an `RRULE` there is no frequency to report, so the additional dates alone must make it
// "custom".
test('a meeting with additional dates counts as a series', () => {
  const start = 'DTSTART:20270705T100000Z'
  const dates = 'RDATE:20270707T100000Z,20270709T100000Z'
  expect([read(start), read(start, dates)].map(({ record }) => record.recurrence)).toEqual(['none', 'custom'])
})

// In turn: a quoted name with a comma, an unquoted name whose colon spills into the value, a
// percent-encoded address, and a path that leaves only the `EMAIL` parameter to use.
test.each([
  ';CN="Meier, Bea":bea@corp.test',
  ';CN=Sales: Bea:MAILTO:bea@corp.test',
  ':mailto:bea%40corp.test',
  ';EMAIL=bea@corp.test:/principals/2745/',
])('the reply reaches an organizer who is written as ORGANIZER%s', organizer => {
  expect(read(`ORGANIZER${organizer}`).record.organizer?.email).toBe('bea@corp.test')
})

// A closing tag such as `</b>` marks a description as HTML, while a lone `<b>` stays plain text.
// In the last row, `https:` at the start of a line looks like a property name but must stay part
// of the description.
test.each([
  [
    ['DESCRIPTION:<b>Agenda</b>\\, part 1<br>Lunch'],
    'Agenda, part 1\nLunch',
    '<b>Agenda</b>, part 1<br>Lunch',
  ],
  [['DESCRIPTION:Lunch', 'X-ALT-DESC;FMTTYPE=text/html:<p>Lunch\\, too</p>'], 'Lunch', '<p>Lunch, too</p>'],
  [['DESCRIPTION:Rows <b> and <c>'], 'Rows <b> and <c>', null],
  [
    ['DESCRIPTION:<b>Agenda</b>\\nSee the <a href="https://zoom.us/j/1?pwd=a&amp;b=c">call</a>'],
    'Agenda\nSee the call (https://zoom.us/j/1?pwd=a&b=c)',
    '<b>Agenda</b><br>See the <a href="https://zoom.us/j/1?pwd=a&amp;b=c">call</a>',
  ],
  [
    ['DESCRIPTION:<a href="https://zoom.us/j/1"><img src="https://zoom.us/join.png"></a>'],
    '(https://zoom.us/j/1)',
    '<a href="https://zoom.us/j/1"><img src="https://zoom.us/join.png"></a>',
  ],
  [['DESCRIPTION:Our call is at', 'https://zoom.us/j/1'], 'Our call is at\nhttps://zoom.us/j/1', null],
])('formatted descriptions are told from plain ones: %j', (lines, text, html) => {
  expect(read(...lines).record).toMatchObject({ description: text, description_html: html })
})

// The `</b>` sends this text through the HTML conversion, which must cope with 200,000 characters
// inside the time limit, or `read` throws.
test('a long link that is never closed does not block the reader', () => {
  const address = `https://x.example/${'x'.repeat(200_000)}`
  expect(read(`DESCRIPTION:<b>Call</b> <a href="${address}`).record.description).toContain(address)
})

// Reading the reply back proves that it stands alone: "Office Time" resolves to 04:30 UTC only if
// its definition was copied too. The event has no start, which the reader also has to accept.
test('the reply to one date of a series names the date and defines its time zone', () => {
  const reply = writeReply(
    read('RECURRENCE-ID;TZID=Office Time:20270705T100000'),
    'ada@mail.test',
    'DECLINED',
  )
  expect(readInvitationFile(reply)).toMatchObject({
    recurrenceId: '2027-07-05T04:30:00.000Z',
    record: { uid: 'one', method: 'REPLY', responder: { email: 'ada@mail.test', status: 'DECLINED' } },
  })
})

// Messages without an invitation count as starting at 0 and drop out with past meetings. Exactly
// two must remain, the single meeting first.
test('the inbox of the sample IMAP mailbox holds a coming meeting and one date of a series', () => {
  const mailbox = createSampleData({ messagesPerMailbox: 1 }).mailboxes()[2]
  const invitations = mailbox?.messages.filter(({ invitation }) => (invitation?.startsAt ?? 0) > Date.now())
  expect(invitations).toMatchObject([{ folderIds: ['INBOX'] }, { folderIds: ['INBOX'] }])
  const files = invitations?.map(({ attachments }) => readInvitationFile(attachments[0]?.text ?? ''))
  expect(files).toMatchObject([{ recurrenceId: undefined }, { recurrenceId: expect.any(String) }])
})
