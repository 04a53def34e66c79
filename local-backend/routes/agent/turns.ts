/*
 * Keeps the user's ratings of the agent's messages and stops single tasks of a running turn.
 * Ratings live in the user's store under the message's id, while tasks are reached through the
 * agent and the project.
 */
import { z } from 'zod'
import { agentRoute } from '../../agent/agent-route.ts'
import { ok } from '../../answers.ts'
import { keptRecords } from '../../store/kept.ts'

const Rating = z.object({
  message_id: z.string().min(1),
  project_id: z.string().min(1),
  rating: z.union([z.literal(-1), z.literal(0), z.literal(1)]),
  comment: z.string(),
  reason: z.string(),
})

const ratings = keptRecords<z.infer<typeof Rating>>('agent-rating')

export default [
  agentRoute('POST /api/submit_agent_result_rating', (request, _, { store }) => {
    const rating = request.readBody(Rating)
    // Zero takes a rating back, so no record with 0 is stored.
    if (rating.rating === 0) store.of(ratings).delete(rating.message_id)
    else store.of(ratings).set(rating.message_id, rating)
    return ok()
  }),

  /** Stops one task of a turn. The turn itself goes on. */
  agentRoute('GET /api/agent/ask_abort_subagent', (request, agent) => {
    const asked = request.readQuery(z.object({ project_id: z.string(), call_id: z.string() }))
    // `find` may give no project, and the answer is then `aborted: false`.
    return ok({ qev: { aborted: agent.find(asked.project_id)?.stopTask(asked.call_id) ?? false } })
  }),
]
