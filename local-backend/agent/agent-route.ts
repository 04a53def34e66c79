import { type Answer, json } from '../answers.ts'
import { type Endpoint, type RouteContext, type RouteRequest, route } from '../router.ts'
import type { UserStore } from '../store/user-store.ts'
import { type ScriptedAgent, scriptedAgent } from './scripted-agent.ts'

const NOT_SIGNED_IN = -5

/** Defines a route of the agent. These have an answer of their own for clients that are signed out. */
export const agentRoute = (
  endpoint: Endpoint,
  handle: (
    request: RouteRequest,
    agent: ScriptedAgent,
    given: Readonly<{ store: UserStore; fileOrigin: RouteContext['fileOrigin'] }>,
  ) => Answer | Promise<Answer>,
) =>
  route(endpoint, (request, { signedIn, fileOrigin }) => {
    const store = signedIn()
    if (!store) return json({ status: NOT_SIGNED_IN, message: 'not logged in', data: { is_login: false } })
    if (!store.sample) return json({ status: 1, message: 'Your own mail has no agent.' })
    return handle(request, store.of(scriptedAgent), { store, fileOrigin })
  })
