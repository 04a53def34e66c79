/*
 * Drives the team chat over HTTP against a running backend, as an application would. `openChat`
 * prepares a project, a direct channel with an agent and a thread in it. The text of a message
 * then selects the scene that the agent plays, and the tests poll snapshots until the task reaches
 * the state they need. They reach into the store only to hold tasks in the queue, change an
 * agent's status or read a user's data.
 */
import { expect, test } from 'vitest'
import { startBackend } from '#tests/support/local-backend.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { scriptedAgent } from '../agent/scripted-agent.ts'
import { sessions } from '../sessions.ts'
import type { UserStore } from '../store/user-store.ts'
import { teamAgents } from './team-agents.ts'

const CHAT = '/api/digital-employee'
const AGENT = 'agent_studio_computer'

type Snapshot = Readonly<{
  inbox_id: string
  busy: boolean
  phase: string
  failure_code?: string
  unchanged?: boolean
  messages: { role: string; content: unknown; tool_calls?: { function: { arguments: string } }[] }[]
}>

type Receipt = Readonly<{ intercept: { recipients: { inbox_id: string }[] } }>

const openChat = async () => {
  const backend = await startBackend({ messagesPerMailbox: 0 })
  const { origins, store, users } = backend
  // Opens a new session for each request, so one backend can be asked as different users in turn.
  // A request with a body is a POST, one without is a GET.
  const askAs = async (user: UserStore | undefined, path: string, body?: object) => {
    const headers = { cookie: `session_id=${user?.of(sessions).open()}`, 'content-type': 'application/json' }
    const sent = body ? { method: 'POST', body: JSON.stringify(body) } : {}
    const response = await fetch(origins.default + path, { headers, ...sent })
    return { status: response.status, body: await response.json() }
  }
  const ask = async <Answer>(path: string, body?: object): Promise<Answer> =>
    (await askAs(store, `${CHAT}${path}`, body)).body as Answer

  const { id: projectId } = store
    .of(scriptedAgent)
    .projects.create({ type: 'vedovud_agent', name: 'Test', sessionState: {} })
  const place = `/vedovud/projects/${projectId}/agents/${AGENT}`
  const direct = await ask<{ channel: { id: string } }>('/servers/srv_ellison/dms', {
    actor_type: 'agent',
    actor_id: AGENT,
  })
  const thread = await ask<{ channel_id: string }>(`${place}/thread`, {
    parent_channel_id: direct.channel.id,
  })
  // Each call gets a fresh `muid` unless the test passes one, since a repeated `muid` counts as
  // the same message.
  const send = (text: string, muid = crypto.randomUUID()) =>
    ask<Receipt>('/messages/send', {
      server_id: 'srv_ellison',
      channel_id: thread.channel_id,
      text,
      muid,
      vedovud_workspace: { project_id: projectId, agent_id: AGENT, message_session_state: {} },
    })
  // Without a query this shows the latest task of the agent in the project. With `inbox_id` it
  // shows the named one.
  const snapshot = (query = '') => ask<Snapshot>(`${place}${query}`)
  const act = (body: object) => ask(`${place}/actions`, body)
  const settled = (inboxId: string) =>
    waitFor('the end of the task', async () => {
      const state = await snapshot(`?inbox_id=${inboxId}`)
      return state.busy ? undefined : state
    })
  return { backend, store, users, askAs, ask, send, snapshot, act, settled, direct, thread }
}

const inboxIn = (receipt: Receipt): string => receipt.intercept.recipients[0]?.inbox_id ?? ''

test('an agent of the team plays a scene, and snapshots show its progress', async () => {
  const { backend, store, ask, send, snapshot, act, settled, direct, thread } = await openChat()
  expect(await snapshot()).toMatchObject({ inbox_id: null, busy: false, messages: [] })

  // A task takes over this promise when it is created, so it has to be set before the message is
  // sent. It keeps the task in `queued` until the test has looked at that state.
  const start = Promise.withResolvers<void>()
  store.of(teamAgents).startHeldUntil = start.promise
  const muid = crypto.randomUUID()
  const receipt = await send('question', muid)
  expect(await send('question', muid)).toEqual(receipt)
  const inboxId = inboxIn(receipt)
  expect(await snapshot()).toMatchObject({ inbox_id: inboxId, busy: true, phase: 'queued' })
  start.resolve()
  // The first message is the user's own, which a task keeps from its creation. The second is the
  // agent's, and the arguments of its tool call carry the request id that an answer must name.
  const call = await waitFor('the question', async () => (await snapshot()).messages[1]?.tool_calls?.[0])
  const { request_id } = JSON.parse(call.function.arguments)
  const answer = { inbox_id: inboxId, action: 'question', request_id, answers: [['Short']] }
  // An answer to an unknown request is turned down without ending the wait, so the right answer
  // still works afterwards.
  expect(await act({ ...answer, request_id: 'another' })).toMatchObject({ error: 'not_awaited' })
  await act(answer)
  const end = await settled(inboxId)
  expect(end).toMatchObject({ phase: 'completed' })
  expect(end.messages.map(({ role }) => role)).toEqual(['user', 'assistant', 'tool', 'assistant'])
  // A client that names the finished task it already has gets a short reply without the messages.
  expect(await snapshot(`?unchanged_inbox_id=${inboxId}`)).toEqual({ inbox_id: inboxId, unchanged: true })

  const { items } = await ask<{ items: { data: object }[] }>(`/channels/${thread.channel_id}/messages`)
  // `toMatchObject` also compares the length of an array, so this shows that sending the question
  // twice left one message in the thread.
  expect(items.map(({ data }) => data)).toMatchObject([
    { muid, sender_actor_type: 'human', display_text: 'question' },
    { sender_actor_type: 'agent', display_text: expect.stringContaining('You answered: Short') },
  ])
  const page = `${backend.origins.default}/dezarud/ellison-partner/channel/${direct.channel.id}`
  const inBrowser = async (address: string) => {
    const response = await fetch(address)
    return [response.status, await response.text()]
  }
  expect(await inBrowser(`${page}?thread=${thread.channel_id}`)).toEqual([
    200,
    expect.stringContaining('You answered: Short'),
  ])
  // `design` is a channel, not a thread of this direct channel.
  expect((await inBrowser(`${page}?thread=design`))[0]).toBe(404)

  // The page has to show the mention as the agent's name and escape the remaining markup.
  const text = '<@agent_drawing_desk> <b>'
  await ask('/messages/send', { server_id: 'srv_ellison', channel_id: 'design', text, muid: 'mention1' })
  const designPage = page.replace(direct.channel.id, 'design')
  expect((await inBrowser(designPage))[1]).toContain('@Drawing desk &lt;b&gt;')
  expect((await inBrowser(page.replace('ellison-partner', 'boathouse')))[0]).toBe(404)
})

test('a task ends as its scene does, or when the user stops it', async () => {
  const { store, send, snapshot, act, settled } = await openChat()
  // The end of the turn decides the phase: `error` becomes `failed`, and `server_closed` becomes
  // `needs_attention`. A lost connection changes nothing for a task, because no client is
  // connected to it and its `cutConnections` does nothing.
  const cases = [
    ['failure', { phase: 'failed', failure_code: 'agent_failed' }],
    ['goodbye', { phase: 'needs_attention' }],
    ['lost connection', { phase: 'completed' }],
  ] as const
  for (const [prompt, end] of cases) expect(await settled(inboxIn(await send(prompt)))).toMatchObject(end)

  const agents = store.of(teamAgents)
  // This promise never settles, so only the stop can end the wait. The scene is then never played,
  // which leaves the user's message as the only one.
  agents.startHeldUntil = new Promise(() => {})
  const queued = inboxIn(await send('hello'))
  await act({ inbox_id: queued, action: 'stop' })
  expect(await settled(queued)).toMatchObject({ phase: 'aborted', messages: [{ role: 'user' }] })

  agents.startHeldUntil = undefined
  const working = inboxIn(await send('permission'))
  // The agent's first message shows that the scene is running, so this stop reaches a turn in
  // progress and not a queued task.
  await waitFor('the request', async () => (await snapshot()).messages[1])
  await act({ inbox_id: working, action: 'stop' })
  expect(await settled(working)).toMatchObject({ phase: 'aborted' })
  // A stop that comes too late is accepted.
  expect(await act({ inbox_id: working, action: 'stop' })).toEqual({ accepted: true })

  // A scene with a refusal and an offline agent have the same result: no task is created, and the
  // receipt names no recipient.
  expect(await send('refusal')).toMatchObject({ intercept_status: 'failed', intercept: { recipients: [] } })
  agents.statuses.set(AGENT, 'offline')
  expect(await send('hello')).toMatchObject({ intercept_status: 'failed', intercept: { recipients: [] } })
})

test('a meeting has one group, and those who are not in it are invited once', async () => {
  const { ask, askAs, store, users } = await openChat()
  const groups = '/servers/srv_ellison/calendar-channels'
  // The organiser and three attendees make four guests. Two of them are unresolved, which leaves
  // the user and the first attendee as the two added. The capitals in that attendee's address
  // check that case is ignored.
  const meeting = {
    ical_uid: 'review@ellison-partner.example',
    title: 'Review',
    organizer_email: store.user.email,
    attendee_emails: ['E.Aydin@ellison-partner.example', 'grace.adeyemi@haldenbridge.example', 'x@mail.test'],
  }
  expect(await ask(`${groups}?ical_uid=${meeting.ical_uid}`)).toMatchObject({
    error: 'calendar_channel_not_found',
  })
  const made = await ask<{ channel: { id: string } }>(groups, meeting)
  expect(made).toMatchObject({
    workspace: { slug: 'ellison-partner' },
    created: true,
    attendee_count: 4,
    added_count: 2,
    unresolved_attendees: meeting.attendee_emails.slice(1),
  })
  expect(await ask(groups, meeting)).toEqual({ ...made, created: false })
  expect(await ask(`${groups}?ical_uid=${meeting.ical_uid}`)).toEqual({ ...made, created: false })
  const invite = async (email: string) => {
    const body = { email, channel_id: made.channel.id }
    return (await askAs(store, `${CHAT}/servers/srv_ellison/invites`, body)).status
  }
  const [, grace = '', stranger = ''] = meeting.attendee_emails
  // The calls run one after another. The first invitation is accepted, its repetition meets the
  // cooldown, and the last address is refused because it does not end in `.example`.
  expect([await invite(grace), await invite(grace), await invite(stranger)]).toEqual([200, 409, 403])
  // The user's own mail has no team chat. The list of servers is simply empty there, while a
  // request for a particular server is refused.
  expect((await askAs(users.own, `${CHAT}/servers`)).body).toEqual({ servers: [] })
  expect(await askAs(users.own, `${CHAT}/servers/srv_ellison`)).toMatchObject({
    status: 403,
    body: { error: 'dezarud_unavailable' },
  })
})
