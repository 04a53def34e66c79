/*
 * Tests the readers of hosts.ts and the readers and writer of records.ts on plain objects, without
 * a server. The rows at the top build on each other by spreading, so a change to the first one
 * reaches nearly every host case. Each case then alters one or two fields of a readable row and
 * checks whether the answer is refused, shortened or filled with defaults. The host table runs
 * through three readers at once, because links and bookings treat unreadable hosts differently.
 */
import { expect, test } from 'vitest'
import {
  schedulingCohostFromApi,
  schedulingCohostingFromApi,
  schedulingCohostLookupFromApi,
  schedulingHostInvitesFromApi,
  schedulingHostRemovalFromApi,
  schedulingHostsFromApi,
  schedulingProblemsFromApi,
} from './hosts.ts'
import {
  schedulingBookingsFromApi,
  schedulingEventTypeFromApi,
  schedulingEventTypeInputToApi,
  schedulingLinkInfoFromApi,
  schedulingSchedulesFromApi,
  schedulingVideoProvidersFromApi,
} from './records.ts'

const INVITED_AT = '2027-01-04T09:00:00Z'

/**
 * A row as older servers send it: it has no consent fields, and responded_at is missing.
 */
const host = {
  dorov_id: 'u1',
  calendar_id: 'ada@example.org',
  display_name: 'Ada',
  role: 'required',
  status: 'accepted',
  invited_at: INVITED_AT,
}
/**
 * Name and calendar are still those of the first host. Only dorov_id has to differ, because rows
 * without consent fields are compared by that alone.
 */
const guest = { ...host, dorov_id: 'u2', role: 'optional' }
const owner = {
  ...host,
  host_key: 'k1',
  invited_email: 'ada@example.org',
  cohost_status: 'joined',
  check_availability: true,
  shares_availability: true,
  relationship: 'owner',
}
/**
 * Needs its own dorov_id, host_key and address, since a repeat of any of the three refuses the
 * list.
 */
const cohost = {
  ...owner,
  dorov_id: 'u2',
  host_key: 'k2',
  invited_email: 'ben@example.org',
  relationship: 'external',
}
/**
 * The id is 'email:' followed by the invited address, the same text that the duplicate check
 * builds from the address. Both flags are false, as nothing has been agreed to yet.
 */
const withoutAccount = {
  ...cohost,
  dorov_id: 'email:ben@example.org',
  status: 'pending',
  cohost_status: 'invited',
  check_availability: false,
  shares_availability: false,
}
/**
 * The least a link needs to be readable; all its other fields fall back to defaults or are left
 * out.
 */
const link = { id: 'l1', name: 'Call', slug: 'call' }

// The last column says whether the list can be read. In the rows that expect false, a single
// unreadable or contradictory host is enough to refuse all of them.
test.each([
  ['hosts of an older server', [host, guest], true],
  ['an owner without a calendar', [{ ...host, calendar_id: '' }, guest], true],
  ['another host without a calendar', [host, { ...guest, calendar_id: '' }], false],
  ['a first host without a calendar who has not accepted', [{ ...guest, calendar_id: '' }], false],
  ['an unknown role', [host, { ...guest, role: 'boss' }], false],
  ['an unreadable date', [{ ...host, invited_at: 'soon' }], false],
  ['one person twice', [host, host], false],
  ['co-hosts', [owner, cohost], true],
  ['somebody whose address is their id', [owner, withoutAccount], true],
  ['an invitation that came back', [owner, { ...withoutAccount, cohost_status: 'undeliverable' }], true],
  ['only some rows with consent', [owner, guest], false],
  ['a row that lacks a part of the consent', [owner, { ...cohost, shares_availability: undefined }], false],
  ['a calendar that counts without consent', [owner, { ...cohost, shares_availability: false }], false],
  ['an invitation to nobody', [owner, { ...withoutAccount, invited_email: '' }], false],
  ['an address that was not kept after joining', [owner, { ...cohost, invited_email: '' }], true],
  ['an owner who is not first', [cohost, owner], false],
  ['two owners', [owner, { ...cohost, relationship: 'owner' }], false],
  ['an owner who was only invited', [{ ...owner, cohost_status: 'invited' }], false],
  ['one address twice', [owner, { ...cohost, invited_email: ' ADA@example.org' }], false],
  ['one key twice', [owner, { ...cohost, host_key: 'k1' }], false],
  ['null', null, false],
])('hosts: %s', (_words, hosts, isReadable) => {
  // A readable list must keep its full length; a refused one gives undefined, which has no length.
  expect(schedulingHostsFromApi(hosts)?.length).toBe(isReadable ? hosts?.length : undefined)
  // A link is lost together with its hosts. This includes hosts: null, because only a missing
  // field means that the server sent none.
  expect(schedulingEventTypeFromApi({ ...link, hosts }) !== undefined).toBe(isReadable)
  const booking = { id: 'b', start_time: INVITED_AT, end_time: INVITED_AT, hosts }
  // The booking must come back in every case, whether its hosts can be read or not.
  expect(schedulingBookingsFromApi({ bookings: [booking] })).toMatchObject([{ id: 'b' }])
})

test("a host keeps the server's fields, and missing ones are null", () => {
  // availability_schedule_id is not in the input row; null is what the reader puts in its place.
  const cohostFields = {
    host_key: 'k2',
    invited_email: 'ben@example.org',
    cohost_status: 'joined',
    check_availability: true,
    shares_availability: true,
    relationship: 'external',
    availability_schedule_id: null,
  }
  // The extra field must not come through, and toEqual would notice it. The role is overridden
  // because this co-host is built from the owner's row, which says 'required', while guest says
  // 'optional'.
  expect(schedulingCohostFromApi({ ...cohost, more: 1 })).toEqual({
    ...guest,
    role: 'required',
    responded_at: null,
    cohost: cohostFields,
  })
  // The same person without consent fields is refused when read as a co-host.
  expect(schedulingCohostFromApi(host)).toBeUndefined()
})

test("another person's link that cannot be read is left out and counted", () => {
  // relationship and shares_availability repeat what my_row says. They have to agree, or the item
  // would be dropped.
  const item = {
    event_type_id: 'l1',
    name: 'Call',
    duration_minutes: 30,
    owner: { dorov_id: 'u9', display_name: 'Grace' },
    my_row: cohost,
    relationship: 'external',
    shares_availability: true,
    booking_url: 'https://example.org/x',
  }
  // One fault each: two contradictions with my_row, a flag that is null instead of missing, and an
  // empty address.
  const broken = [
    { ...item, relationship: 'same_org' },
    { ...item, shares_availability: false },
    { ...item, owner_link_active: null },
    { ...item, booking_url: '' },
  ]
  // The readable item stands second, so the test also shows that an unreadable first row does not
  // affect the ones after it.
  const read = schedulingCohostingFromApi({ items: [broken[0], item, ...broken.slice(1)] })
  expect(read).toMatchObject({
    dropped: 4,
    items: [{ eventTypeId: 'l1', ownerLinkActive: true, ownerCohostV2: true, myCalendarUnreadable: null }],
  })
  // Without a list there is nothing to count, so the result is undefined and not an empty list.
  expect(schedulingCohostingFromApi({})).toBeUndefined()
})

test('invitations, look-ups, removals and problems are refused unless they can be read completely', () => {
  const invite = {
    id: 'i',
    dorov_id: 'u1',
    event_type_id: 'l1',
    owner_dorov_id: 'u9',
    event_type_name: 'Call',
    owner_display_name: '',
    role: 'optional',
    status: 'pending',
    invited_at: INVITED_AT,
    responded_at: null,
  }
  expect(schedulingHostInvitesFromApi({ invites: [invite] })).toEqual([invite])
  // Takes responded_at out of the invitation. Missing is not the same as null here: the row
  // without the field is refused, and with it the readable one beside it. The other two inputs are
  // a repeated id and something that is not a list.
  const { responded_at: _, ...unanswered } = invite
  for (const invites of [[invite, { ...unanswered, id: 'j' }], [invite, invite], null])
    expect(schedulingHostInvitesFromApi({ invites })).toBeUndefined()

  // Spaces and capitals check that the address comes back folded. The name is sent along but must
  // be null for the result 'other'.
  const address = ' Ada@Example.org '
  expect(schedulingCohostLookupFromApi({ address, result: 'other', display_name: 'Ada' })).toEqual({
    address: 'ada@example.org',
    result: 'other',
    displayName: null,
  })
  expect(schedulingCohostLookupFromApi({ address, result: 'same_org' })).toBeUndefined()

  const removal = { event_type_id: 'l1', host_dorov_id: 'u2' }
  expect(schedulingHostRemovalFromApi(removal)).toEqual(removal)
  // had_grant may be missing, as in the line above, but not null.
  expect(schedulingHostRemovalFromApi({ ...removal, had_grant: null })).toBeUndefined()

  // The first code needs no host, the second does. Adding the second code without a key makes the
  // whole list unreadable.
  const problems = [{ code: 'owner_no_calendar' }, { code: 'schedule_no_calendar', host_key: 'k' }]
  expect(schedulingProblemsFromApi(problems)).toEqual([
    { code: 'owner_no_calendar' },
    { code: 'schedule_no_calendar', hostKey: 'k' },
  ])
  expect(schedulingProblemsFromApi([...problems, { code: 'schedule_no_calendar' }])).toBeUndefined()
})

// Each row gives the fields added to the smallest link and the part of the result they lead to.
// The first adds nothing and so fixes the defaults. In the questions case two of four entries have
// no label, and the third still gets the id q3, because numbering follows its place in the raw
// list.
test.each([
  [
    'the usual values',
    {},
    {
      durationMinutes: 30,
      minNoticeHours: 4,
      schedulingWindowDays: 60,
      startTimeIncrementMinutes: 15,
      bufferAfterMinutes: 0,
      status: 'active',
      maxBookingsPerDay: null,
      schedulingWindowType: 'rolling_days',
      addVideoConference: true,
      videoProvider: 'auto',
      isSecret: false,
    },
  ],
  ['steps that are too small', { start_time_increment_minutes: 0 }, { startTimeIncrementMinutes: 5 }],
  ['no limit', { max_bookings_per_day: 0 }, { maxBookingsPerDay: null }],
  ['an older link without video', { add_video_conference: false }, { videoProvider: 'none' }],
  ['the other word', { scheduling_window_type: 'unlimited' }, { schedulingWindowType: 'unlimited' }],
  [
    'an address from before the link went to video',
    { location: { type: 'video', value: null }, location_type: 'in_person', location_value: 'Quay 2' },
    { locationType: 'video', locationValue: null },
  ],
  [
    'a place of an older server',
    { location_type: 'in_person', location_value: 'Quay 2' },
    { locationType: 'in_person', locationValue: 'Quay 2' },
  ],
  [
    'questions',
    {
      custom_questions: [
        null,
        { label: '' },
        { label: '', name: 'Size', type: 'select', options: ['S', '', 4] },
        { id: 'x', question: 'Why?', options: ['a'] },
      ],
    },
    {
      customQuestions: [
        { id: 'q3', label: 'Size', type: 'select', required: false, options: ['S'] },
        { id: 'x', label: 'Why?', type: 'text', required: false },
      ],
    },
  ],
])('a booking link: %s', (_words, fields, expected) => {
  expect(schedulingEventTypeFromApi({ ...link, ...fields })).toMatchObject(expected)
})

test('a link with an unknown mode is left out', () => {
  // null is not taken for a missing mode: a missing one is accepted, as in the cases above, while
  // null or an unknown word loses the link.
  for (const fields of [{ assignment_mode: 'round_robin' }, { availability_mode: null }, { slug: 1 }])
    expect(schedulingEventTypeFromApi({ ...link, ...fields })).toBeUndefined()
})

test('only changed fields are sent, and null clears a field', () => {
  // Each pair is an input and the exact body for it. Either video field writes both keys, a lone
  // address is sent with the type 'video', and a select question without options gets an empty
  // list.
  const cases = [
    [{ description: null }, { description: null }],
    [{ videoProvider: 'none' }, { video_provider: 'none', add_video_conference: false }],
    [{ addVideoConference: true }, { video_provider: 'auto', add_video_conference: true }],
    [{ locationValue: 'Quay 2' }, { location: { type: 'video', value: 'Quay 2' } }],
    [
      { customQuestions: [{ id: 'a', label: 'A', type: 'select', required: true }] },
      { custom_questions: [{ id: 'a', label: 'A', type: 'select', required: true, options: [] }] },
    ],
  ] as const
  // toStrictEqual also fails on keys that hold undefined, so this proves that unchanged fields are
  // absent from the body.
  for (const [input, body] of cases) expect(schedulingEventTypeInputToApi(input)).toStrictEqual(body)
})

test('hours, bookings and providers are read row by row', () => {
  const window = { start_time: '09:00', end_time: '12:00' }
  // Each level has something unreadable: a window without times, a day that is a word, a date in
  // another form, a number among the account ids, and a schedule without a name. Only these go;
  // what surrounds them stays.
  const schedules = [
    {
      id: 's',
      name: 'Week',
      weekly_hours: { monday: { windows: [window, {}] }, tuesday: 'closed' },
      date_overrides: [
        { date: '2027-01-04T00:00:00Z', available: false },
        { date: '4 January', available: false },
      ],
      busy_account_ids: ['a', 1],
    },
    { id: 't', name: 'Other' },
    { id: 'nameless' },
  ]
  // monday has no enabled field and counts as enabled. Missing busy_account_ids gives null and not
  // an empty list.
  expect(schedulingSchedulesFromApi({ schedules })).toMatchObject([
    {
      weeklyHours: { monday: { enabled: true, windows: [{ startTime: '09:00', endTime: '12:00' }] } },
      dateOverrides: [{ date: '2027-01-04', available: false, windows: [] }],
      busyAccountIds: ['a'],
    },
    { weeklyHours: {}, busyAccountIds: null },
  ])

  // The start has no zone and is expected back as UTC, and the unknown status falls back to
  // 'confirmed'. The second booking below has no times and is left out.
  const booking = { id: 'b', start_time: '2027-01-04T09:00:00', end_time: INVITED_AT, status: 'moved' }
  const answers = { a: 3, b: true, c: null }
  // The empty meeting_url comes earlier in the search order but must not win over the filled
  // join_url.
  const join = { meeting_url: '', join_url: 'https://example.org/join' }
  expect(
    schedulingBookingsFromApi({ bookings: [{ ...booking, answers, ...join }, { id: 'c' }] }),
  ).toMatchObject([
    {
      startTime: '2027-01-04T09:00:00.000Z',
      status: 'confirmed',
      answers: { a: '3', b: 'true' },
      meetingUrl: 'https://example.org/join',
    },
  ])

  // The second zoom would say that no connection is required; the first one wins. An unknown
  // provider is left out.
  const providers = [{ id: 'zoom', requires_connection: true }, { id: 'zoom' }, { id: 'pigeon' }]
  expect(schedulingVideoProvidersFromApi({ providers })).toEqual([
    { id: 'zoom', available: true, requiresConnection: true },
  ])
})

test("paths of the user's page become addresses that other people can open", () => {
  // The second link lacks a name and the other texts, so it disappears.
  const links = [
    { event_type_id: 'l1', name: 'Call', slug: 'call', scheduling_url: '/scheduling/ada/call' },
    { event_type_id: 'l2' },
  ]
  const origin = 'https://www.example.org'
  // The slash in the id must be encoded, or it would split the path into two parts.
  expect(schedulingLinkInfoFromApi({ dorov_id: 'a/b', links }, origin)).toMatchObject({
    urlIdentifier: 'a/b',
    landingUrl: 'https://www.example.org/scheduling/a%2Fb',
    links: [{ publicUrl: 'https://www.example.org/scheduling/ada/call', durationMinutes: 30 }],
  })
  // An empty identifier is kept and does not fall back to dorov_id, so there is no landing page.
  expect(schedulingLinkInfoFromApi({ url_identifier: '', dorov_id: 'a' }, origin).landingUrl).toBe('')
})
