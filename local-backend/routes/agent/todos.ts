/*
 * Serves the list of suggested to-dos, lets a client wait for changes to it, and records answers
 * and moved messages. The routes open the same list from the user's store, whose version tells a
 * client whether its copy is still current. A client passes the `snapshot_version` it got last as
 * `cursor` of its next wait. The digest of a subgroup is built from the request alone.
 */
import { z } from 'zod'
import { openSuggestedTodos, type SuggestedTodos } from '../../agent/todos/todos.ts'
import { assistantRoute } from '../../ai/assistant-route.ts'
import { scriptedText } from '../../ai/scripted-text.ts'
import { ok, refusal } from '../../answers.ts'

const AGENT = '/api/velmora-agent'
const LONGEST_WAIT_MS = 30_000

const Arrivals = z.object({ arrival_days: z.coerce.number().positive().optional() })
const Wait = Arrivals.extend({
  cursor: z.string().default(''),
  timeout_ms: z.coerce.number().nonnegative().default(0),
})
const Answered = z.object({
  todo_id: z.string(),
  status: z.enum(['active', 'completed', 'dismissed', 'stale']),
})
const Moves = z.object({
  moves: z.array(z.object({ old_message_id: z.string().min(1), new_message_id: z.string().min(1) })),
})
const Subgroup = z.object({
  category: z.string(),
  subcategory: z.string(),
  items: z.array(
    z.object({ title: z.string(), summary: z.string().optional(), sender: z.string().optional() }),
  ),
})

const snapshotOf = (todos: SuggestedTodos, days: number | undefined) => {
  const list = todos.list(days)
  return {
    todos: list,
    snapshot_version: todos.version,
    todo_count: list.length,
    source: list.length > 0 ? 'llm' : 'empty',
  }
}

export default [
  assistantRoute(`GET ${AGENT}/suggested-todos`, async (request, store) =>
    ok(snapshotOf(await openSuggestedTodos(store), request.readQuery(Arrivals).arrival_days)),
  ),

  /** Waits for a change of the list. Answers at once when the client's version is outdated. */
  assistantRoute(`GET ${AGENT}/suggested-todos/wait`, async (request, store) => {
    const { cursor, timeout_ms: wantedMs, arrival_days: days } = request.readQuery(Wait)
    const todos = await openSuggestedTodos(store)
    // A wish of 45,000 ms is cut to 30,000, not refused. Without `timeout_ms` the wait is 0 ms.
    const timeoutMs = Math.min(wantedMs, LONGEST_WAIT_MS)
    await todos.waitForChange(cursor, { timeoutMs, signal: request.signal })
    // Compares versions only after the wait, because the wait can also end without a change. The
    // snapshot is likewise taken now, so it contains the change that ended the wait.
    return todos.version === cursor
      ? ok({ changed: false, snapshot_version: cursor })
      : ok({ changed: true, ...snapshotOf(todos, days) })
  }),

  assistantRoute(`POST ${AGENT}/update-todo`, async (request, store) => {
    const { todo_id: id, status } = request.readBody(Answered)
    return (await openSuggestedTodos(store)).answer(id, status)
      ? ok()
      : refusal(404, 'todo_not_found', 'There is no such to-do')
  }),

  assistantRoute(`POST ${AGENT}/rekey-todo-messages`, async (request, store) => {
    const { moves } = request.readBody(Moves)
    // When an old id occurs twice, the later move wins, because a map keeps the last value of a
    // key.
    const newIds = new Map(moves.map(move => [move.old_message_id, move.new_message_id]))
    return ok({ rekeyed: (await openSuggestedTodos(store)).follow(newIds) })
  }),

  assistantRoute(`POST ${AGENT}/subgroup-digest`, request => {
    const { items, subcategory } = request.readBody(Subgroup)
    // Three titles at most go into the digest, so "Bills" with items A, B, C and D gives the text
    // "Bills: A; B; C".
    const titles = items.slice(0, 3).map(({ title }) => title)
    return ok({ digest: scriptedText(`${subcategory}: ${titles.join('; ')}`) })
  }),
]
