/*
 * Drives the agent bridge from inside the app's window and judges it by the events collected
 * there. One listener fills `heard` for the whole test, and each conversation is told apart by its
 * `reqId`, so later steps filter that shared array instead of subscribing again. The same question
 * is played in the sandbox and with a local team agent, and the kinds of events are compared.
 * After that come a failing run, an offline agent and a switched-off preference. The preference
 * has to come last, because it refuses new team conversations.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import type { AgentEvent } from '#shared/types/agent-event.ts'
import type { AgentStartRequest } from '#shared/types/agent-requests.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { dataOf } from './support/data-of.ts'
import { waitFor } from './support/wait-for.ts'

declare const vedovudBridge: VedovudBridge
/** Exists in the window: all events of the conversations. */
declare const heard: AgentEvent[]

const SNAPSHOT = 'GET /api/digital-employee/vedovud/projects/{project}/agents/{agent}'

test("one of the user's team agents can run a conversation like the sandbox, if the user is allowed to", async () => {
  const { app } = await startMailScreen({ messagesPerMailbox: 5 })
  const { faults } = app.backend
  const page = app.page()
  // The listener must be in place before the first `start`, or early events would be missed.
  // Assigning to `window` is what lets the later page functions use the bare name `heard`.
  await page.evaluate('window.heard = []; void vedovudBridge.nativeAgent.onEvent(event => heard.push(event))')
  const eventsOf = (reqId: string) => page.evaluate(id => heard.filter(event => event.reqId === id), reqId)
  const hear = (reqId: string, wanted: (event: AgentEvent) => unknown) =>
    waitFor(`an event of "${reqId}"`, async () => (await eventsOf(reqId)).find(wanted))
  const start = (request: AgentStartRequest) =>
    page.evaluate(asked => vedovudBridge.nativeAgent.start(asked), request)
  const hasEnded = ({ kind }: AgentEvent) => kind === 'ask-ended'

  const { ownerId, agents } = await dataOf(page.evaluate(() => vedovudBridge.nativeAgent.dezarudChatAgents()))
  expect(agents.map(({ runtime, status }) => [runtime, status])).toEqual([
    ['cloud', ''],
    ['local', 'idle'],
    ['ostrevel', 'offline'],
  ])
  // Skips the cloud agent by position, which is sound because the expectation above has fixed the
  // order of the three.
  const [, local, offline] = agents.map(({ id, serverId, serverSlug }) => ({
    ownerId,
    agentId: id,
    serverId,
    serverSlug,
  }))
  if (!local || !offline) throw new Error('The user has fewer agents')

  /** Runs a conversation, and returns the kinds of its events. */
  const play = async (request: AgentStartRequest, whileWaiting = () => {}) => {
    const { reqId } = request
    await start(request)
    const call = await hear(reqId, event => JSON.stringify(event).includes('request_id'))
    // The id is cut out of the serialized event, so it is found at any depth. `\W+` skips quotes,
    // colons and the backslashes of nested JSON: `request_id\":\"q-1\"` gives `q-1`.
    const [, id = ''] = /request_id\W+([\w-]+)/.exec(JSON.stringify(call)) ?? []
    // Runs between question and answer, so a fault planned here meets a conversation that is still
    // open.
    whileWaiting()
    const answer = { reqId, kind: 'question', id, answer: [['Short']] } as const
    await page.evaluate(asked => vedovudBridge.nativeAgent.answer(asked), answer)
    expect(await hear(reqId, hasEnded)).toMatchObject({ reason: 'completed' })
    const events = await eventsOf(reqId)
    expect(JSON.stringify(events)).toContain('You answered: Short.')
    // Repeats and order are dropped, since two runs may split the same output into different
    // numbers of events.
    return [...new Set(events.map(({ kind }) => kind))].toSorted()
  }
  const question = { prompt: 'question', displayText: 'Ask me' }
  const inSandbox = await play({ reqId: 'sandbox', ...question })
  // A snapshot request that fails with 503 must not end the conversation: `play` still expects the
  // answer to arrive and the run to complete.
  const inTeam = await play({ reqId: 'team', ...question, dezarudTarget: local }, () =>
    faults.plan(SNAPSHOT, { answer: json({}, 503) }),
  )
  // Events of a team agent have no cursor, because the next snapshot has everything that was missed.
  expect(inTeam).toEqual(inSandbox.filter(kind => kind !== 'cursor'))
  const { projectId } = (await hear('team', ({ kind }) => kind === 'project')) as { projectId: string }

  await start({ reqId: 'failing', prompt: 'failure', dezarudTarget: local })
  expect(await hear('failing', ({ kind }) => kind === 'error')).toMatchObject({
    code: 'vedovud_agent_execution_failed',
    errorKey: expect.any(String),
  })
  await start({ reqId: 'away', prompt: 'hello', dezarudTarget: offline })
  expect(await hear('away', ({ kind }) => kind === 'error')).toMatchObject({ code: 'vedovud_agent_offline' })

  await page.evaluate(() => vedovudBridge.config.setDogfoodPref('vedovud-dezarud-agent-enabled', false))
  // The refusal comes back as a value with an `error`, not as a rejected promise.
  expect(await start({ reqId: 'refused', prompt: 'hello', dezarudTarget: local })).toMatchObject({
    error: { message: 'Dezarud Agent preview is not enabled for this account' },
  })
  // With the `projectId` of the earlier team conversation the run still completes, although the
  // preference is off.
  await start({ reqId: 'going on', prompt: 'hello', projectId, dezarudTarget: local })
  expect(await hear('going on', hasEnded)).toMatchObject({ reason: 'completed' })
})
