/*
 * Checks how meeting links are found in text, compared with each other and chosen for an event.
 * The sample links below are combined into longer texts, so each case shows what may stand around
 * a link without changing it. Passcodes get tests of their own, because one must never pass from
 * its meeting to another.
 */
import { expect, test } from 'vitest'
import {
  classifyMeetingUrl,
  detectMeetingUrl,
  findMeetingUrls,
  resolveEventMeeting,
  sameMeetingUrl,
} from './meeting-links.ts'

const ZOOM = 'https://acme.zoom.us/j/123'
const MEET = 'https://meet.google.com/abc-defg-hij'
const TEAMS = 'https://teams.microsoft.com/l/meetup-join/19%3ameeting_x%40thread.v2/0?context=%7b%7d'
/**
 * Counts as our own only while PLATFORM_DOMAINS covers this host.
 */
const OWN = 'https://www.viriroro.example/call/ab12'

// The expected value is a list of links, or just their number. The link in a parameter does match
// its provider's pattern, but is dropped because it starts inside a longer link.
test.each([
  [
    'every provider',
    [ZOOM, MEET, TEAMS, OWN, 'https://gotomeet.me/ada', 'https://a.webex.com/meet/ada'].join(' '),
    6,
  ],
  ['a link in a sentence', `(${ZOOM}).`, [ZOOM]],
  ['a link without a scheme', 'Dial meet.google.com/abc-defg-hij, please', [MEET]],
  ['writing without blanks', `会议${ZOOM}。请准时`, [ZOOM]],
  ['the halves of a Markdown link', `[${ZOOM}](${ZOOM})`, [ZOOM, ZOOM]],
  ['a list without blanks', `${ZOOM},${MEET}`, [ZOOM, MEET]],
  ['a parameter of another link', `https://example.com/go?to=${MEET}`, []],
  [
    'the shape of one provider on the host of another',
    'https://meet.google.com/j/123 https://zoom.us/abc-defg-hij',
    [],
  ],
  [
    'a host that only ends like one',
    'https://notzoom.us/j/1 https://zoom.us.evil.example/j/1 a@zoom.us/j/1',
    [],
  ],
  ['other pages of a provider', 'https://www.gotomeeting.com/prices https://zoom.us/pricing', []],
])('finds the meeting links in a text: %s', (_, text, expected) => {
  const urls = findMeetingUrls(text).map(({ url }) => url)
  expect(Array.isArray(expected) ? urls : urls.length).toEqual(expected)
})

test('a location with a room behind the link is not a link alone', () => {
  const places = [ZOOM, `${ZOOM}\n`, `${ZOOM}; Room 4`]
  const types = places.map(place => classifyMeetingUrl(place)?.meetingType)
  // The line break at the end is trimmed, while the blank before "Room" remains and rules the text
  // out.
  expect(types).toEqual(['zoom', 'zoom', undefined])
})

test('finds a passcode below its own link, or in it', () => {
  const text = `${TEAMS}\nMeeting ID: 22\nPasscode: r7Gh\n${ZOOM}?pwd=abc`
  expect(findMeetingUrls(text).map(({ meetingId, passcode }) => [meetingId, passcode])).toEqual([
    ['19%3ameeting_x%40thread.v2', 'r7Gh'],
    ['123', 'abc'],
  ])
  // The search below the first link stops at the next "https:", so it never reaches the passcode
  // of the second.
  expect(detectMeetingUrl(`${ZOOM}\n${TEAMS}\nPasscode: r7Gh`)?.passcode).toBeUndefined()
})

test("a stranger's text cannot block the window", () => {
  // Measures the processor time of this thread in microseconds, so waiting for other processes
  // does not count. The limit of 5000 ms is for all texts together.
  const start = process.threadCpuUsage()
  for (const part of ['a.', 'zoom.us/', 'https://', 'https://a.webex.com/j.', `${ZOOM}.,`, `${ZOOM} `])
    findMeetingUrls(part.repeat(200_000 / part.length))
  // The final "x" keeps the dots inside the link. A pattern for trailing punctuation would try
  // again from every dot, while the loop in trimEnd stops at once.
  findMeetingUrls(`${ZOOM}${'.'.repeat(200_000)}x`)
  expect(process.threadCpuUsage(start).user / 1000).toBeLessThan(5000)
})

// A Zoom number is the same meeting on any Zoom host, but a personal name or a Webex room counts
// only on its own. Links with "j.php" have no id in the path, so MTID decides, in either case, and
// "x" is ignored. Other hosts are compared as text, without the fragment and the last slash.
test.each([
  [`${ZOOM}?pwd=a`, 'https://us02web.zoom.us/j/123', true],
  ['https://acme.zoom.us/my/ada', 'https://other.zoom.us/my/ada', false],
  ['https://a.webex.com/meet/ada', 'https://b.webex.com/meet/ada', false],
  ['https://a.webex.com/a/j.php?MTID=M1&x=1', 'https://a.webex.com/a/j.php?MTID=m1', true],
  ['https://a.webex.com/a/j.php?MTID=m1', 'https://a.webex.com/a/j.php?MTID=m2', false],
  [ZOOM, MEET, false],
  ['https://Example.com/room/#now', 'https://example.com/room', true],
  ['', '', false],
])('tells whether %s and %s are the same meeting: %s', (first, second, expected) => {
  expect(sameMeetingUrl(first, second)).toBe(expected)
})

test.each([
  [
    'our own wins over the server',
    { description: OWN, meetingInfo: { meetingUrl: MEET } },
    OWN,
    'viriroro',
    'description',
  ],
  ['our own in the location wins too', { description: MEET, location: OWN }, OWN, 'viriroro', 'location'],
  [
    'the server names no provider',
    { location: ZOOM, meetingInfo: { meetingType: 'other' } },
    ZOOM,
    'zoom',
    'server',
  ],
  ['the text alone', { description: ZOOM, location: MEET }, ZOOM, 'zoom', 'description'],
] as const)('chooses the meeting of an event: %s', (_, event, meetingUrl, meetingType, source) => {
  // Rows without server data get null, so only their texts decide.
  const meetingInfo = 'meetingInfo' in event ? { isOnlineMeeting: true, ...event.meetingInfo } : null
  expect(resolveEventMeeting({ ...event, meetingInfo })).toMatchObject({ meetingUrl, meetingType, source })
})

test('never adds the passcode of another meeting in the text to the link of the server', () => {
  const description = `${ZOOM}?pwd=abc`
  const resolve = (meetingUrl: string) =>
    resolveEventMeeting({ description, meetingInfo: { isOnlineMeeting: true, meetingUrl } })
  expect(resolve('https://zoom.us/j/123')).toMatchObject({ meetingId: '123', passcode: 'abc' })
  // The ids 999 and 123 differ, so nothing is taken from the text. The id stays undefined too, as
  // it is not read from the server's link.
  expect(resolve('https://zoom.us/j/999')).toMatchObject({ meetingId: undefined, passcode: undefined })
  expect(resolveEventMeeting({ meetingInfo: { isOnlineMeeting: true } })).toBeNull()
})
