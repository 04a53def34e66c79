/*
 * Creates and deletes conversations, keeps ratings of the agent's messages and stops single tasks.
 * The routes share one wrapper, which settles the session and the need for sample data first, so
 * handlers can rely on having both an agent and a store. Handlers then parse their input before
 * they touch either, so a request of the wrong shape changes nothing.
 */
import { z } from 'zod'
import { type ScriptedAgent, scriptedAgent } from '../agent/scripted-agent.ts'
import { type Answer, json, ok } from '../answers.ts'
import { type Endpoint, type RouteRequest, route } from '../router.ts'
import { keptRecords } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'

const NOT_SIGNED_IN = -5

const NewProject = z.object({
  type: z.string().min(1),
  name: z.string(),
  session_state: z.record(z.string(), z.unknown()),
})
const Rating = z.object({
  message_id: z.string().min(1),
  project_id: z.string().min(1),
  rating: z.union([z.literal(-1), z.literal(0), z.literal(1)]),
  comment: z.string(),
  reason: z.string(),
})

const ratings = keptRecords<z.infer<typeof Rating>>('agent-rating')

/** The agent's requests have a number of their own for whoever is signed out. */
const agentRoute = (
  endpoint: Endpoint,
  handle: (request: RouteRequest, agent: ScriptedAgent, store: UserStore) => Answer,
) =>
  route(endpoint, (request, { signedIn }) => {
    // The store must be found before its `sample` flag can be read. The two refusals differ in the
    // `status` of the body, -5 for no session and 1 for a user without sample data, so a client
    // has to read the body to tell them apart.
    const store = signedIn()
    if (!store) return json({ status: NOT_SIGNED_IN, message: 'not logged in', data: { is_login: false } })
    if (!store.sample) return json({ status: 1, message: 'Your own mail has no agent.' })
    return handle(request, store.of(scriptedAgent), store)
  })

export default [
  agentRoute('POST /api/project/create', (request, { projects }) => {
    const { type, name, session_state: sessionState } = request.readBody(NewProject)
    return ok({ data: { id: projects.create({ type, name, sessionState }).id } })
  }),

  agentRoute('GET /api/project/delete', (request, agent) => {
    const { project_id: id } = request.readQuery(z.object({ project_id: z.string() }))
    return agent.delete(id) ? ok() : json({ status: 1, message: 'There is no such conversation.' })
  }),

  agentRoute('POST /api/submit_agent_result_rating', (request, _, store) => {
    const rating = request.readBody(Rating)
    // A rating of 0 withdraws the earlier one. With -1 or 1 the whole record is set under the
    // message's id, so a second rating of the same message takes the place of the first.
    if (rating.rating === 0) store.of(ratings).delete(rating.message_id)
    else store.of(ratings).set(rating.message_id, rating)
    return ok()
  }),

  /** Ends one task of a turn; the turn goes on. */
  agentRoute('GET /api/agent/ask_abort_subagent', (request, agent) => {
    const asked = request.readQuery(z.object({ project_id: z.string(), call_id: z.string() }))
    // An unknown project ends the optional chain with undefined, which becomes `aborted: false`
    // instead of an error.
    return ok({ qev: { aborted: agent.find(asked.project_id)?.stopTask(asked.call_id) ?? false } })
  }),
]
