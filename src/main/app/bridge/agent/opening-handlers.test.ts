/*
 * Runs the opening handlers with a real agent service against a scripted backend, to check who may
 * open a conversation with a team's agent. Each test builds its own setup through `openAgent`,
 * which records the events sent to windows so that they can be looked up by request id. The first
 * test depends on its order: it opens a conversation, withdraws the permission, then tries a new
 * start, a resume and a cancelled start.
 */
import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { NativeAgentService } from '#main/agent/turns/turn-service.ts'
import { DezarudMailSession } from '#main/agent/workspace/mail-session.ts'
import type { AgentEvent } from '#shared/types/agent-event.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { WINDOW } from '#tests/support/mailbox/open-sending.ts'
import { openTeamChat } from '#tests/support/open-team-chat.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { agentOpeningHandlers } from './opening-handlers.ts'

const SNAPSHOT = 'GET /api/digital-employee/vedovud/projects/{project}/agents/{agent}'

const dezarudTarget = {
  ownerId: 'ada',
  agentId: 'agent_drawing_desk',
  serverId: 'srv_ellison',
  serverSlug: 'ellison-partner',
}

const openAgent = async () => {
  const { backend, auth, environment, start } = await openTeamChat()
  const dezarudService = start()
  const events: AgentEvent[] = []
  const nativeAgentService = new NativeAgentService({
    auth,
    environment: { ...environment, httpDomain: backend.origins.default },
    // Keeps only agent events; `void` discards the number that `push` returns.
    sendToAllWindows: (_, name, payload) => void (name === 'onEvent' && events.push(payload as AgentEvent)),
    createSession: (told, target = dezarudTarget) =>
      new DezarudMailSession({ dezarudService, target, ...told }),
    prewarm: { arm() {}, claim: async () => undefined, abort() {} },
  })
  afterUse(() => nativeAgentService.cancelAll())
  const user = { isDogfood: true } as UserCenterInfo
  // The handlers read this same object on each check, so a test withdraws the permission by
  // changing it in place.
  const preferences = { 'vedovud-dezarud-agent-enabled': true }
  return {
    backend,
    preferences,
    agent: nativeAgentService,
    handlers: agentOpeningHandlers({
      nativeAgentService,
      dezarudService,
      userInfo: { getUserCenterInfo: async () => user, refresh: async () => user },
      config: { getDogfoodPrefs: () => preferences },
    }),
    kindsOf: (id: string) => events.filter(({ reqId }) => reqId === id).map(({ kind }) => kind),
  }
}

test("a user who may no longer use a team's agents starts nothing new with them, but existing conversations go on", async () => {
  const { backend, preferences, agent, handlers, kindsOf } = await openAgent()
  const { projects } = backend.store.of(scriptedAgent)
  // Taken before the first start, so the project that start creates can be told apart from those
  // already there.
  const known = new Set(projects.all())
  const prompt = 'anything'
  expect(await handlers.start(WINDOW, { reqId: 'first', prompt, dezarudTarget })).toMatchObject({
    success: true,
  })
  await waitFor('the end of the turn', () => kindsOf('first').includes('ask-ended'))
  const [project] = projects.all().filter(one => !known.has(one))
  const projectId = project?.id ?? ''

  preferences['vedovud-dezarud-agent-enabled'] = false
  const count = projects.all().length
  expect(await handlers.start(WINDOW, { reqId: 'new', prompt, dezarudTarget })).toMatchObject({
    success: false,
    error: { message: 'Dezarud Agent preview is not enabled for this account' },
  })
  // The refusal comes before anything is created: no project is added and the window gets no event
  // for `new`.
  expect([projects.all().length, kindsOf('new')]).toEqual([count, []])
  expect(await handlers.resume(WINDOW, { reqId: 'again', projectId, dezarudTarget })).toMatchObject({
    success: true,
  })
  await waitFor('the conversation', () => kindsOf('again').includes('message'))

  // The user leaves while their permission is being checked.
  agent.cancel('again')
  const held = Promise.withResolvers<void>()
  // Counted before the start, so waiting for `length + 1` waits for this start's request: after 2
  // earlier ones, the third.
  const { length } = backend.requests.to(SNAPSHOT)
  backend.faults.plan(SNAPSHOT, { heldUntil: held.promise })
  // Not awaited here, because the backend holds its answer until `held` is resolved below.
  const left = handlers.start(WINDOW, { reqId: 'left', projectId, prompt, dezarudTarget })
  await backend.requests.waitFor(SNAPSHOT, length + 1)
  agent.cancel('left')
  held.resolve()
  // Leaving is no error: the call succeeds, yet no event follows.
  expect([await left, kindsOf('left')]).toMatchObject([{ success: true }, []])
})

test('the window gets every agent that can run a conversation', async () => {
  const { handlers } = await openAgent()
  // Each `{}` matches any agent, so this fixes the number at three but only the first one's id.
  expect(await handlers.dezarudChatAgents()).toMatchObject({
    success: true,
    data: { ownerId: 'ada', agents: [{ id: dezarudTarget.agentId }, {}, {}] },
  })
})
