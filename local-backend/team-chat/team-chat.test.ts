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

const openChat = async () => {
  const backend = await startBackend({ messagesPerMailbox: 0 })
  const { origins, store, users } = backend
  const askAs = async (user: UserStore | undefined, path: string, body?: object) => {
    const headers = { cookie: `session_id=${user?.of(sessions).open()}`, 'content-type': 'application/json' }
    const sent = body ? { method: 'POST', body: JSON.stringify(body) } : {}
    const response = await fetch(origins.default + path, { headers, ...sent })
    return { status: response.status, body: await response.json() }
  }
  const ask = async (path: string, body?: object) => (await askAs(store, `${CHAT}${path}`, body)).body

  const { id: projectId } = store
    .of(scriptedAgent)
    .projects.create({ type: 'vedovud_agent', name: 'Test', sessionState: {} })
  const place = `/vedovud/projects/${projectId}/agents/${AGENT}`
  const direct = await ask('/servers/srv_ellison/dms', { actor_type: 'agent', actor_id: AGENT })
  const thread = await ask(`${place}/thread`, { parent_channel_id: direct.channel.id })
  const send = (text: string, muid = crypto.randomUUID()) =>
    ask('/messages/send', {
      server_id: 'srv_ellison',
      channel_id: thread.channel_id,
      text,
      muid,
      vedovud_workspace: { project_id: projectId, agent_id: AGENT, message_session_state: {} },
    })
  const snapshot = (query = ''): Promise<Snapshot> => ask(`${place}${query}`)
  const act = (body: object) => ask(`${place}/actions`, body)
  const settled = (inboxId: string) =>
    waitFor('the end of the task', async () => {
      const state = await snapshot(`?inbox_id=${inboxId}`)
      return state.busy ? undefined : state
    })
  return { backend, store, users, askAs, ask, send, snapshot, act, settled, direct, thread }
}

const inboxIn = (receipt: { intercept: { recipients: { inbox_id: string }[] } }): string =>
  receipt.intercept.recipients[0]?.inbox_id ?? ''

test('an agent of the team plays a scene, and snapshots show how far it is', async () => {
  const { store, ask, send, snapshot, act, settled, direct, thread } = await openChat()
  expect(await snapshot()).toMatchObject({ inbox_id: null, busy: false, messages: [] })

  const start = Promise.withResolvers<void>()
  store.of(teamAgents).startHeldUntil = start.promise
  const muid = crypto.randomUUID()
  const receipt = await send('question', muid)
  expect(await send('question', muid)).toEqual(receipt)
  const inboxId = inboxIn(receipt)
  expect(await snapshot()).toMatchObject({ inbox_id: inboxId, busy: true, phase: 'queued' })
  start.resolve()
  const call = await waitFor('the question', async () => (await snapshot()).messages[1]?.tool_calls?.[0])
  const { request_id } = JSON.parse(call.function.arguments)
  const answer = { inbox_id: inboxId, action: 'question', request_id, answers: [['Short']] }
  expect(await act({ ...answer, request_id: 'another' })).toMatchObject({ error: 'not_awaited' })
  await act(answer)
  const end = await settled(inboxId)
  expect(end).toMatchObject({ phase: 'completed' })
  expect(end.messages.map(({ role }) => role)).toEqual(['user', 'assistant', 'tool', 'assistant'])
  expect(await snapshot(`?unchanged_inbox_id=${inboxId}`)).toEqual({ inbox_id: inboxId, unchanged: true })

  const { items } = await ask(`/channels/${thread.channel_id}/messages`)
  expect(items.map((item: { data: object }) => item.data)).toMatchObject([
    { muid, sender_actor_type: 'human', display_text: 'question' },
    { sender_actor_type: 'agent', display_text: expect.stringContaining('You answered: Short') },
  ])
  expect(direct.channel.id).not.toBe(thread.channel_id)
})
