/*
 * Checks the directory of agents, channels and people through the team chat service, against a
 * local backend whose answers can be replaced, delayed or made to fail. The tests follow a
 * directory from the requests to the stored file and back, including a change of user halfway and
 * damaged files. Each test opens its own backend, and calling `start` again stands for another
 * start of the app that reads the same stored data.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import type { Endpoint } from '#local-backend/http/endpoints.ts'
import { openTeamChat } from '#tests/support/open-team-chat.ts'
import { emptyDirectory } from './directory-cache.ts'

const SERVERS = 'GET /api/digital-employee/servers'
const SERVER = 'GET /api/digital-employee/servers/{id}'
const AGENTS = 'GET /api/digital-employee/servers/{id}/agents'
const MEMBERS = 'GET /api/digital-employee/channels/{id}/members'
const SEARCH = 'GET /api/digital-employee/servers/{id}/member-search'

test('agents are listed with their channels, and the next start shows them without a request', async () => {
  const { backend, start } = await openTeamChat()
  const team = start()
  expect(await team.cachedAgents()).toEqual(emptyDirectory('ada'))
  const directory = await team.refreshAgents()
  // The precision of -5 allows a difference of less than 50,000 ms (10^5 / 2), so a slow run still
  // passes.
  expect(directory).toMatchObject({
    ownerId: 'ada',
    fetchedAt: expect.closeTo(Date.now(), -5),
    serverIds: ['srv_ellison', 'srv_boathouse'],
  })
  const agents = directory.agents.map(({ displayName, serverName, channels }) =>
    [displayName, serverName, ...channels.map(({ name }) => name)].join(', '),
  )
  // Lunch and Permits appear under no agent, yet they are in the list of channels below.
  expect(agents).toEqual([
    'Drawing desk, Ellison & Partner, Design, Office',
    'Studio computer, Ellison & Partner, Design',
    'Site office, Boathouse, Reading room',
  ])
  expect(directory.channels.map(({ workspace, channel }) => `${workspace.slug}/${channel.id}`)).toEqual([
    'ellison-partner/design',
    'ellison-partner/office',
    'ellison-partner/lunch',
    'boathouse/reading-room',
    'boathouse/permits',
  ])
  // One request for each of the five channels, as membership is read per channel.
  expect(backend.requests.to(MEMBERS)).toHaveLength(5)

  // Taken before the new starts, so the last check proves that both read only what is stored. The
  // second user must not see the first one's directory.
  const asked = backend.requests.all.length
  expect(await start().cachedAgents()).toEqual(directory)
  expect(await start('grace').cachedAgents()).toEqual(emptyDirectory('grace'))
  expect(backend.requests.all).toHaveLength(asked)
})

test('incomplete entries are left out, and a channel that cannot be read is offered for no agent', async () => {
  const { backend, start } = await openTeamChat()
  const team = start()
  const plan = (endpoint: Endpoint, answer: object) => backend.faults.plan(endpoint, { answer: json(answer) })
  // Only the last entry has an id. It has no name, so its slug is expected as the name further
  // down.
  plan(SERVERS, { servers: [null, { slug: 'no-id' }, { id: 's', slug: 'studio' }] })
  // The first agent lacks a display name and is dropped. In `pixel`, the blank row and the number
  // are dropped, which leaves 'rr'.
  plan(AGENTS, {
    agents: [
      { id: 'nameless' },
      { id: 'a', display_name: ' Ann ', capability_intro: 'Draws', pixel: ['rr', ' ', 3] },
    ],
  })
  // The first three are left out for their type or the missing name. The others stay listed, even
  // where their members give no agent. The slash in 'open/1' needs encoding in the path.
  plan(SERVER, {
    channels: [
      { id: 'd', name: 'Direct', channel_type: 'dm' },
      { id: 't', name: 'Thread', channel_type: 'thread' },
      { id: 'nameless' },
      { id: 'broken', name: 'Broken' },
      { id: 'left', name: 'Left' },
      { id: 'open/1', name: 'open', display_name: 'Open', icon_url: 'https://x.example/i.png' },
    ],
  })
  const member = { actor_type: 'agent', actor_id: 'a' }
  backend.faults.plan('GET /api/digital-employee/channels/broken/members', { answer: json({}, 500) })
  // Neither entry makes the agent a member: one has left, and the other is a person who has the
  // same id.
  backend.faults.plan('GET /api/digital-employee/channels/left/members', {
    answer: json({
      members: [
        { ...member, membership_status: 'left' },
        { ...member, actor_type: 'human' },
      ],
    }),
  })
  // Answers for 'open/1', the channel that has no plan of its own.
  plan(MEMBERS, { members: [member] })

  const workspace = { id: 's', slug: 'studio', name: 'studio' }
  const open = { id: 'open/1', name: 'Open', iconUrl: 'https://x.example/i.png' }
  expect(await team.refreshAgents()).toMatchObject({
    serverIds: ['s'],
    agents: [
      {
        id: 'a',
        serverId: 's',
        serverSlug: 'studio',
        serverName: 'studio',
        displayName: 'Ann',
        description: 'Draws',
        avatar: '',
        pixel: ['rr'],
        channels: [open],
      },
    ],
    channels: [{ channel: { id: 'broken' } }, { channel: { id: 'left' } }, { workspace, channel: open }],
  })

  const stored = await team.cachedAgents()
  // Unlike a failing member list, a failing agent list makes the whole refresh fail.
  backend.faults.plan(AGENTS, { answer: json({}, 503) })
  await expect(team.refreshAgents()).rejects.toMatchObject({ status: 503 })
  // A gateway answers instead of the server.
  backend.faults.plan(SERVERS, { answer: { status: 200, body: '<html>' } })
  await expect(team.refreshAgents()).rejects.toMatchObject({ code: 'ENETWORK' })
  // Neither failure has touched the stored copy.
  expect(await team.cachedAgents()).toEqual(stored)
})

// The numbers are the requests that one refresh sends to each endpoint: one list of servers, two
// for each of the two servers, and five channels. Together the rows stop the refresh at each of
// its stages.
test.each([
  [SERVERS, 1],
  [SERVER, 2],
  [AGENTS, 2],
  [MEMBERS, 5],
] as const)(
  'a user who signs in during %s gets nothing of the previous one, and no file changes',
  async (endpoint, count) => {
    const { backend, start, userDataPath } = await openTeamChat()
    const team = start()
    const held = Promise.withResolvers<void>()
    backend.faults.plan(endpoint, { heldUntil: held.promise }, count)
    const refreshed = team.refreshAgents()
    // The user may change only after all these requests have arrived; otherwise the refresh might
    // not yet have reached the stage under test.
    await backend.requests.waitFor(endpoint, count)
    team.startForUser('grace')
    held.resolve()
    expect(await refreshed).toEqual(emptyDirectory('grace'))
    // Nothing is written for either user, not even a folder.
    expect(readdirSync(userDataPath)).toEqual([])
  },
)

test('a stored directory is used only if it is complete, of the right form and somebody is signed in', async () => {
  const { start, userDataPath } = await openTeamChat()
  const team = start('ada@x.example')
  const folder = join(userDataPath, 'dezarud-directory')
  mkdirSync(folder)
  // Empty names and server ids are accepted in a stored agent, but an empty id is not.
  const agent = { id: 'a', displayName: '', serverId: '', channels: [] }
  const row = { workspace: { id: 's' }, channel: { id: 'c', name: 'C' } }
  // Each list starts with its only valid entry, and the others each break one rule.
  const content = {
    schema: 1,
    fetchedAt: 5,
    agents: [agent, { ...agent, channels: undefined }, { ...agent, id: '' }, null],
    channels: [row, { ...row, workspace: {} }, { ...row, channel: { id: 'c' } }],
  }
  const read = (change: object) => {
    // The file name has an underscore for each '@' and '.' of the user id.
    writeFileSync(join(folder, 'ada_x_example.json'), JSON.stringify({ ...content, ...change }))
    return team.cachedAgents()
  }
  const ownerId = 'ada@x.example'
  // Each change alone makes the whole file unusable, whereas a bad entry costs only itself.
  for (const change of [{ schema: 2 }, { fetchedAt: '5' }, { agents: {} }])
    expect(await read(change)).toEqual(emptyDirectory(ownerId))
  expect(await read({})).toEqual({ agents: [agent], fetchedAt: 5, ownerId, serverIds: [], channels: [row] })
  team.stop()
  expect(await team.cachedAgents()).toEqual(emptyDirectory(null))
})

test('people of a workspace are found by name, at most 25 at once', async () => {
  const { backend, start } = await openTeamChat()
  const team = start()
  const [elif] = await team.searchMembers(' srv_ellison ', 'elif')
  expect(elif).toMatchObject({ serverId: 'srv_ellison', displayName: expect.stringMatching(/^Elif/) })

  const answer = json({ results: [{ actor_id: 'h' }, { display_name: 'No id' }] })
  // Planned for four searches: the one with limit 0 and the three in the loop.
  backend.faults.plan(SEARCH, { answer }, 4)
  expect(await team.searchMembers('a/b', ` ${'x'.repeat(200)} `, 0)).toEqual([
    { actorId: 'h', serverId: 'a/b', displayName: 'Member' },
  ])
  // 40 is lowered to 25, 7.9 is cut to 7, and undefined takes the default of 25.
  for (const limit of [40, 7.9, undefined]) await team.searchMembers('s', 'x', limit)
  // Skips the search for 'elif', which was sent before the plan.
  const asked = backend.requests.to(SEARCH).slice(1)
  expect(asked[0]?.path).toContain('/servers/a%2Fb/')
  expect(asked.map(({ query }) => `${query.get('q')?.length} ${query.get('limit')}`)).toEqual([
    '128 1',
    '1 25',
    '1 7',
    '1 25',
  ])
  await expect(team.searchMembers(' ', 'x')).rejects.toThrow('Dezarud server id is required')
  await expect(team.searchMembers('s', ' ')).rejects.toThrow('Dezarud member search query is required')
})
