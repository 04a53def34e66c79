/*
 * Tests the client of the team chat against a local backend with a scripted agent. openThread
 * prepares the backend, a started client and a conversation with an open thread. The tests then
 * plan answers for single endpoints, change the backend's store, or hold requests back. Where
 * input must be refused early, they compare the number of requests before and after, which shows
 * that nothing was sent.
 */
import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { json } from '#local-backend/answers.ts'
import type { Endpoint } from '#local-backend/http/endpoints.ts'
import { teamAgents } from '#local-backend/team-chat/team-agents.ts'
import { openTeamChat } from '#tests/support/open-team-chat.ts'

const SERVERS = 'GET /api/digital-employee/servers'
const AGENTS = 'GET /api/digital-employee/servers/{id}/agents'
const AGENT = 'GET /api/digital-employee/agents/{id}'
const DIRECT = 'POST /api/digital-employee/servers/{id}/dms'
const SEND = 'POST /api/digital-employee/messages/send'
const HISTORY = 'GET /api/digital-employee/channels/{id}/messages'
const WORKSPACE = '/api/digital-employee/vedovud/projects/{project}/agents/{agent}'
/**
 * `as const` keeps the literal type. A template would otherwise be a plain string, which does not
 * fit Endpoint.
 */
const SNAPSHOT = `GET ${WORKSPACE}` as const
const THREAD = `POST ${WORKSPACE}/thread` as const
const ACTION = `POST ${WORKSPACE}/actions` as const
const PROJECT = 'GET /api/project'

const target = {
  ownerId: 'ada',
  agentId: 'agent_studio_computer',
  serverId: 'srv_ellison',
  serverSlug: 'ellison-partner',
}

/** Opens a chat with one conversation, whose thread is open. */
const openThread = async () => {
  const { backend, start } = await openTeamChat()
  // The project must be in the store first, because the thread is opened for its id.
  const { id: projectId } = backend.store
    .of(scriptedAgent)
    .projects.create({ type: 'vedovud_agent', name: 'Lunch', sessionState: {} })
  const team = start()
  const thread = await team.openMailThread(target, projectId)
  const { channelId } = thread
  const place = { ownerId: 'ada', channelId }
  return {
    backend,
    team,
    thread,
    projectId,
    read: (cursors: { before?: string; after?: string } = {}) => team.readChat({ ...place, ...cursors }),
    // Each message gets a new id unless the test passes one to find it again or to have it
    // refused.
    send: (text: string, muid: string = crypto.randomUUID()) =>
      team.sendChat({ ...place, text, muid, workspace: { projectId, agentId: target.agentId } }),
    // Replaces the backend's own answer to a coming request, so it has to be called before the
    // request is made.
    answer: (endpoint: Endpoint, ...given: Parameters<typeof json>) =>
      backend.faults.plan(endpoint, { answer: json(...given) }),
  }
}
type Opened = Awaited<ReturnType<typeof openThread>>

// Each row has a name for the title, the endpoint whose request is held back, and the call that
// leads to this request.
test.each<[string, Endpoint, (opened: Opened) => Promise<unknown>]>([
  ['the list of teams', SERVERS, ({ team }) => team.listChatAgents()],
  ['the list of agents', AGENTS, ({ team }) => team.listChatAgents()],
  ['the look whether an agent is there', AGENT, ({ team }) => team.assertChatAgentOnline(target)],
  ['the opening of a chat', DIRECT, ({ team }) => team.openChat(target)],
  ['the opening of a thread', THREAD, ({ team, projectId }) => team.openMailThread(target, projectId)],
  ['a read of the history', HISTORY, ({ read }) => read()],
  ['a message', SEND, ({ send }) => send('hello')],
  ['a snapshot', SNAPSHOT, ({ team, projectId }) => team.workspaceSnapshot(target, projectId)],
  [
    'the read of the conversation',
    PROJECT,
    ({ answer, team, projectId }) => {
      // The snapshot names other work than the known "old", which makes the client go on to read
      // the project. That second request is the one held here.
      answer(SNAPSHOT, { inbox_id: 'new', messages: [] })
      return team.workspaceSnapshot(target, projectId, undefined, 'old')
    },
  ],
  [
    'a stop',
    ACTION,
    ({ team, projectId }) => team.workspaceAction(target, projectId, { inbox_id: 'i', action: 'stop' }),
  ],
])('a user who signs in during %s gets nothing of the previous one', async (_, endpoint, ask) => {
  const opened = await openThread()
  const { backend, team, thread } = opened
  const held = Promise.withResolvers<void>()
  // Opening the thread may already have used this endpoint, so only requests after this count are
  // awaited.
  const { length } = backend.requests.to(endpoint)
  backend.faults.plan(endpoint, { heldUntil: held.promise }, 2)
  // The expectation is attached before the answer is released, so that the rejection finds a
  // handler.
  const refused = expect(ask(opened)).rejects.toThrow('Dezarud account changed; reopen the conversation')
  await backend.requests.waitFor(endpoint, length + 1)
  // The user changes while the request is under way. Its answer arrives afterwards and must still
  // not be returned.
  team.startForUser('grace')
  held.resolve()
  await refused

  // The channel was opened for ada, and grace does not inherit that.
  const own = { ownerId: 'grace', channelId: thread.channelId }
  await expect(team.readChat(own)).rejects.toThrow('Reopen the Dezarud conversation before continuing')
  team.stop()
  // With nobody signed in, the same call must fail before it sends anything.
  const asked = backend.requests.all.length
  await expect(ask(opened)).rejects.toThrow('Dezarud account changed')
  expect(backend.requests.all).toHaveLength(asked)
})

test('all agents of the user are listed, and their availability is checked each time', async () => {
  const { backend, team, answer } = await openThread()
  const { ownerId, agents } = await team.listChatAgents()
  expect([
    ownerId,
    ...agents.map(({ displayName, serverName, runtime }) => [displayName, serverName, runtime]),
  ]).toEqual([
    'ada',
    ['Drawing desk', 'Ellison & Partner', 'cloud'],
    ['Studio computer', 'Ellison & Partner', 'local'],
    ['Site office', 'Boathouse', 'ostrevel'],
  ])
  const { statuses } = backend.store.of(teamAgents)
  const ask = (agentId: string) => team.assertChatAgentOnline({ ...target, agentId })
  await ask(target.agentId)
  // Only the store changes between the calls, so a remembered status would make the next check
  // pass wrongly.
  statuses.set(target.agentId, 'offline')
  await expect(ask(target.agentId)).rejects.toMatchObject({ reason: 'agent_offline' })
  // This status is neither offline nor one of the ready ones, which gives the other reason.
  statuses.set(target.agentId, 'updating')
  await expect(ask(target.agentId)).rejects.toMatchObject({ reason: 'rejected' })
  // This agent runs in the cloud, where the status does not matter.
  statuses.set('agent_drawing_desk', 'offline')
  await ask('agent_drawing_desk')
  await expect(team.assertChatAgentOnline({ ...target, serverId: 'srv_other' })).rejects.toThrow('incomplete')

  // An answer without a list must not pass for a team without agents.
  answer(AGENTS, {})
  await expect(team.listChatAgents()).rejects.toThrow('Dezarud agent directory is unavailable')
})

test('a conversation has its own thread, or the direct channel if the server has no threads', async () => {
  const { backend, team, thread, projectId, answer } = await openThread()
  const { channelId, url } = await team.openChat(target)
  expect(thread.threaded).toBe(true)
  // The thread's channel id doubles as the thread parameter in the address of the direct channel.
  expect(thread.url).toBe(`${url}?thread=${encodeURIComponent(thread.channelId)}`)
  expect(url).toBe(`${backend.origins.default}/dezarud/ellison-partner/channel/${channelId}`)

  const open = () => team.openMailThread(target, projectId)
  // A 404 means that the server has no threads, and the client falls back to the direct channel.
  answer(THREAD, {}, 404)
  expect(await open()).toEqual({ channelId, url, threaded: false })
  // A legacy thread supplies the channel, but does not count as the conversation's own.
  answer(THREAD, { channel_id: 't', legacy: true })
  expect(await open()).toMatchObject({ channelId: 't', threaded: false })
  // This detail becomes a reason of its own when a thread is opened. From the list of teams,
  // below, the same answer stays an ordinary HTTP error.
  answer(THREAD, { detail: 'vedovud_gateway_setup_required' }, 409)
  await expect(open()).rejects.toMatchObject({ reason: 'gateway_setup_required' })
  answer(SERVERS, { detail: 'vedovud_gateway_setup_required' }, 409)
  await expect(team.listChatAgents()).rejects.toMatchObject({ name: 'VURaziError', status: 409 })

  const asked = backend.requests.all.length
  // The id has 65 characters, and is refused before any request.
  const serverId = `srv_${'a'.repeat(61)}`
  await expect(team.openChat({ ...target, serverId })).rejects.toThrow('Invalid Dezarud agent identity')
  expect(backend.requests.all).toHaveLength(asked)
})

test('a message reaches the agent, and the history shows both sides page by page', async () => {
  const { backend, send, read, answer } = await openThread()
  const muid = crypto.randomUUID()
  const { inboxId, dispatchStatus } = await send('anything', muid)
  expect([inboxId, dispatchStatus]).toEqual([expect.stringContaining('inbox_'), 'dispatched'])
  // The agent replies some time after the message was accepted, so the history is read until both
  // sides are there.
  await expect
    .poll(async () => (await read()).messages.map(({ role }) => role))
    .toEqual(['user', 'assistant'])
  const { messages, oldest, newest, hasOlder } = await read()
  expect(messages[0]).toEqual({ id: oldest, muid, role: 'user', text: 'anything', hasAttachments: false })
  expect(hasOlder).toBe(false)
  // The cursor itself is excluded: before the newest of two messages there is only the oldest.
  expect(await read({ before: newest })).toMatchObject({ messages: [{ id: oldest }], hasNewer: true })

  // An empty display text still wins over the content, so "hidden" does not appear. The numeric
  // message id 2 becomes the text "2", whereas the numeric 4 among the deleted ids is dropped.
  answer(HISTORY, {
    source: 'cometchat',
    items: [
      { data: { comet_message_id: '1', display_text: '', content: 'hidden', attachments: [{}] } },
      { data: { comet_message_id: 2, content: 'shown' } },
    ],
    delete_state: { ids: ['3', 4] },
  })
  expect(await read()).toMatchObject({
    messages: [
      { role: 'system', text: '', hasAttachments: true },
      { id: '2', text: 'shown', hasAttachments: false },
    ],
    deletedIds: ['3'],
  })
  answer(SEND, { comet_message_id: 7, intercept_status: 'dispatched' })
  expect(await send('sent once')).toMatchObject({ messageId: '7' })
  // An empty list from this source is an error, and not an empty history.
  answer(HISTORY, { source: 'cache', items: [] })
  await expect(read()).rejects.toThrow('Dezarud message history is unavailable')

  const asked = backend.requests.all.length
  await expect(read({ before: '1a' })).rejects.toThrow('Invalid Dezarud history cursor')
  await expect(read({ before: '1', after: '2' })).rejects.toThrow('Conflicting Dezarud history cursors')
  // A blank text, one of 24,001 characters and an id of 7 characters are each refused.
  for (const odd of [send(' '), send('x'.repeat(24_001)), send('x', '1234567')])
    await expect(odd).rejects.toThrow('Invalid Dezarud message')
  expect(backend.requests.all).toHaveLength(asked)
})

test('new work is returned with the whole history, or says that this cannot be read', async () => {
  const { backend, team, projectId, answer } = await openThread()
  const { projects } = backend.store.of(scriptedAgent)
  const stored = (id: string, content: string) =>
    projects.addMessage(projectId, { id, role: 'user', content, created_at: '' })
  stored('a', 'first')
  stored('b', 'old')
  // Message "b" is also in the stored history with older content, "c" is new, and the last one has
  // no id.
  const snapshot = { inbox_id: 'new', messages: [{ id: 'c' }, { id: 'b', content: 'changed' }, {}] }
  const read = (inboxId?: string) => {
    answer(SNAPSHOT, snapshot)
    return team.workspaceSnapshot(target, projectId, inboxId, 'old')
  }
  // The stored "a" comes first, "b" takes the snapshot's content in its old place, and "c"
  // follows. The message without an id is left out, which makes three.
  const whole = await read()
  expect(whole).toMatchObject({
    history_pending: false,
    messages: [{ content: 'first' }, { id: 'b', content: 'changed' }, { id: 'c' }],
  })
  expect(whole.messages).toHaveLength(3)
  // When the work is asked for by its id, the snapshot comes back as it is, without the history.
  expect(await read('new')).toEqual(snapshot)

  // A refusal in the body, an HTTP error and a body that is not JSON have the same result: the new
  // work is still returned, marked as lacking its history.
  const failures = [json({ status: -2, message: 'refused' }), json({}, 503), { status: 200, body: '<html>' }]
  for (const failure of failures) {
    backend.faults.plan(PROJECT, { answer: failure })
    expect(await read()).toEqual({ ...snapshot, history_pending: true })
  }
})
