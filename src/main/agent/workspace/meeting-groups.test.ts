/*
 * Runs the operations on a meeting's group against a backend that records requests and can be told
 * what to answer. The tests follow a group from the search through its creation to the
 * invitations, then cover incomplete answers, the limit on simultaneous invitations and the
 * reasons for refusals. An answer has to be planned before the call that is to receive it, and the
 * routes below serve both for planning and for looking up what was sent.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import type { GroupMeeting } from '#shared/types/meeting-group.ts'
import { openTeamChat } from '#tests/support/open-team-chat.ts'

/**
 * In these routes {id} stands for whichever server is asked, so a planned answer is not tied to
 * one server.
 */
const SERVERS = 'GET /api/digital-employee/servers'
const FIND = 'GET /api/digital-employee/servers/{id}/calendar-channels'
const CREATE = 'POST /api/digital-employee/servers/{id}/calendar-channels'
const INVITE = 'POST /api/digital-employee/servers/{id}/invites'

/**
 * The spaces around the UID let the tests see that it is trimmed before it is sent.
 */
const MEETING: GroupMeeting = {
  icalUid: ' planning ',
  eventId: 'e',
  source: 'google',
  accountId: 'gmail-a',
  title: 'Planning',
  startTime: '2026-01-01T09:00:00Z',
  endTime: '2026-01-01T10:00:00Z',
  organizerEmail: 'mira@x.example',
  attendeeEmails: ['ben@x.example'],
}

test('a meeting gets one group, which every guest finds on whichever server it is', async () => {
  const { backend, start } = await openTeamChat()
  const team = start()
  expect(await team.getCalendarGroup(' ')).toEqual({ available: false })
  // The empty list of requests proves that a blank UID is answered without asking the server.
  expect(backend.requests.all).toEqual([])
  expect(await team.getCalendarGroup('planning')).toEqual({
    available: true,
    serverId: 'srv_ellison',
    workspaceSlug: 'ellison-partner',
  })
  const created = await team.createCalendarGroup('srv_boathouse', MEETING)
  expect(created).toMatchObject({
    available: true,
    created: true,
    serverId: 'srv_boathouse',
    workspaceSlug: 'boathouse',
    channelId: expect.any(String),
    attendeeCount: 2,
    unresolvedAttendees: ['mira@x.example', 'ben@x.example'],
  })
  const [request] = backend.requests.to(CREATE)
  expect(request?.json()).toEqual({
    ical_uid: 'planning',
    event_id: 'e',
    platform: 'google',
    account_id: 'gmail-a',
    title: 'Planning',
    start_time: '2026-01-01T09:00:00Z',
    end_time: '2026-01-01T10:00:00Z',
    organizer_email: 'mira@x.example',
    attendee_emails: ['ben@x.example'],
  })
  // The group is not on the first server, so the search has to go on past a server that has none.
  // The field created is true just in the answer to the request that made the group.
  expect(await team.getCalendarGroup(' planning ')).toEqual({ ...created, created: false })
  await expect(team.createCalendarGroup('s', { ...MEETING, icalUid: ' ' })).rejects.toThrow(
    'Calendar group identity is required',
  )
})

test('a group is read with the older field names too, and it is no failure if none can be created', async () => {
  const { backend, start } = await openTeamChat()
  const team = start()
  const answerCreate = (answer: object) => {
    backend.faults.plan(CREATE, { answer: json(answer) })
    return team.createCalendarGroup('s', MEETING)
  }
  const older = { workspace_slug: 'studio', channel_id: 'c' }
  const unresolved_attendees = [' a@x.example ', { email: 'b@x.example' }, '', {}, 3]
  // The text 'yes' is not the boolean true, so created is false, and the text '2' is no number, so
  // addedCount is left out. Of the five guests, the text and the record with an address remain,
  // while the empty text, the empty record and the number 3 are dropped.
  expect(await answerCreate({ ...older, created: 'yes', added_count: '2', unresolved_attendees })).toEqual({
    available: true,
    serverId: 's',
    workspaceSlug: 'studio',
    channelId: 'c',
    created: false,
    unresolvedAttendees: ['a@x.example', 'b@x.example'],
  })
  await expect(answerCreate({ channel_id: 'c' })).rejects.toThrow('response is incomplete')
  await expect(answerCreate({ workspace_slug: 'studio' })).rejects.toThrow('response is incomplete')

  const answerServers = (servers: unknown) => {
    backend.faults.plan(SERVERS, { answer: json({ servers }) })
    return team.getCalendarGroup('planning')
  }
  expect(await answerServers([])).toEqual({ available: false })
  // The first entry has no id and the second has no group. Creation is offered on the first entry
  // alone, so the result is that nothing is available.
  expect(await answerServers([{ slug: 'broken' }, { id: 'srv_boathouse' }])).toEqual({ available: false })
  backend.faults.plan(FIND, { answer: json({}, 500) })
  await expect(team.getCalendarGroup('planning')).rejects.toMatchObject({ status: 500 })
})

test('nine guests are invited four at a time, and a refusal or a lost answer delays nobody', async () => {
  const { backend, start } = await openTeamChat()
  const team = start()
  const held = Promise.withResolvers<void>()
  const refuse = (status: number, text = '') => ({
    heldUntil: held.promise,
    answer: json({ detail: text }, status),
  })
  // The first four requests are held and get three failures and one success. The five answers that
  // are not held serve the rest: 4 + 5 = 9 addresses.
  backend.faults.plan(INVITE, refuse(400, 'Too many invitations'))
  backend.faults.plan(INVITE, refuse(403))
  backend.faults.plan(INVITE, { heldUntil: held.promise, drop: 'before-effect' })
  backend.faults.plan(INVITE, { heldUntil: held.promise, answer: json({}) })
  backend.faults.plan(INVITE, { answer: json({}) }, 5)

  const emails = ['i', 'h', 'g', 'f', 'e', 'd', 'c', 'b', 'a'].map(name => `${name}@x.example`)
  const inviting = team.inviteCalendarGroupAttendees('srv_ellison', 'design', [
    ...emails,
    ' I@x.example ',
    ' ',
  ])
  await backend.requests.waitFor(INVITE, 4)
  // While all four answers are held, a fifth request would break the limit. Releasing them before
  // this check would let the others start.
  expect(backend.requests.to(INVITE)).toHaveLength(4)
  held.resolve()
  const { invited, failed } = await inviting
  expect(invited).toEqual(['a', 'b', 'c', 'd', 'e', 'f'].map(name => `${name}@x.example`))
  expect(failed.map(({ email }) => email)).toEqual(['g', 'h', 'i'].map(name => `${name}@x.example`))
  expect(failed.map(({ reason }) => reason).sort()).toEqual(['failed', 'org_boundary', 'rate_limited'])
  const asked = backend.requests.to(INVITE).map(request => request.json() as { email: string })
  expect(asked.map(({ email }) => email).sort()).toEqual(emails.toSorted())
})

test('each refusal of an invitation has a reason that the user understands', async () => {
  const { backend, start } = await openTeamChat()
  const team = start()
  const refusals: readonly [status: number, text: string, reason: string][] = [
    [429, '', 'rate_limited'],
    [409, '', 'cooldown'],
    [400, 'Recently invited', 'cooldown'],
    [404, 'OUTSIDE your team', 'org_boundary'],
    [404, '', 'invalid'],
    [422, '', 'invalid'],
    [500, '', 'failed'],
  ]
  for (const [status, text, reason] of refusals) {
    backend.faults.plan(INVITE, { answer: json({ detail: text }, status) })
    const { failed } = await team.inviteCalendarGroupAttendees('s', 'c', ['a@x.example'])
    // The loop is a single test, so the second argument tells which row has failed.
    expect(failed, `${status} ${text}`).toEqual([{ email: 'a@x.example', reason }])
  }
  // A gateway answers instead of the server.
  backend.faults.plan(INVITE, { answer: { status: 200, body: '<html>' } })
  expect(await team.inviteCalendarGroupAttendees('s', 'c', ['a@x.example'])).toEqual({
    invited: [],
    failed: [{ email: 'a@x.example', reason: 'failed' }],
  })
  // The target is checked before the addresses, so even an empty list needs a channel.
  await expect(team.inviteCalendarGroupAttendees('s', ' ', [])).rejects.toThrow('target is required')
  expect(await team.inviteCalendarGroupAttendees('s', 'c', [' '])).toEqual({ invited: [], failed: [] })
})
