// Conversations that the user has with an agent of the team. Each is a thread in the direct channel with that
// agent.

import { z } from 'zod'
import { PromptPart } from '../../agent/client-frames.ts'
import { scriptedAgent } from '../../agent/scripted-agent.ts'
import { json, Refusal } from '../../answers.ts'
import type { UserStore } from '../../store/user-store.ts'
import { teamAgents } from '../../team-chat/team-agents.ts'
import { type Channel, type Post, readableText } from '../../team-chat/team-chat.ts'
import { teamChatRoute } from '../../team-chat/team-chat-route.ts'

const CHAT = '/api/digital-employee'
const CONVERSATION = `${CHAT}/vedovud/projects/{project}/agents/{agent}`

const Thread = z.object({ parent_channel_id: z.string().min(1) })
/**
 * `inbox_id` asks for one particular task, whereas `unchanged_inbox_id` names the task whose end
 * the client has seen already.
 */
const AskedTask = z.object({
  inbox_id: z.string().optional(),
  unchanged_inbox_id: z.string().optional(),
})
const OfTask = z.object({ inbox_id: z.string() })
const Action = z.discriminatedUnion('action', [
  OfTask.extend({ action: z.literal('stop') }),
  OfTask.extend({
    action: z.literal('question'),
    request_id: z.string(),
    answers: z.array(z.array(z.string())),
  }),
  OfTask.extend({
    action: z.literal('permission'),
    request_id: z.string(),
    reply: z.enum(['once', 'always', 'reject']),
    message: z.string().optional(),
  }),
])
/**
 * `muid` is the application's own id for the message and the key of its receipt. The check for an
 * empty text trims only for the test, so the text is posted with its outer spaces.
 */
const Message = z.object({
  server_id: z.string(),
  channel_id: z.string(),
  text: z
    .string()
    .max(24_000)
    .refine(text => text.trim() !== '', 'A message says something'),
  muid: z.string().regex(/^[\w-]{8,128}$/),
  vedovud_workspace: z
    .object({
      project_id: z.string(),
      agent_id: z.string(),
      client_context: z.string().max(16_384).optional(),
      message_session_state: z.record(z.string(), z.unknown()),
      input_parts: z.array(PromptPart).max(32).default([]),
    })
    .optional(),
})
/**
 * Only digits, so that `BigInt` cannot throw on a cursor.
 */
const Cursor = z.string().regex(/^\d{1,128}$/)
const History = z.object({
  limit: z.coerce.number().int().min(1).max(100).default(100),
  before_message_id: Cursor.optional(),
  after_message_id: Cursor.optional(),
})

/**
 * Refuses an unknown conversation with a 403, because a 404 means to applications that the backend has no
 * threads.
 */
const requireProject = (store: UserStore, id: string): void => {
  if (!store.of(scriptedAgent).projects.get(id))
    throw new Refusal(403, 'project_forbidden', 'This is no conversation of yours')
}

/** Answers by the id that the application gave the message, so that a repeated one is posted only once. */
const receipts = (): Map<string, object> => new Map()

/**
 * `content` is the text as it was posted, `display_text` the form for readers. A post without a
 * `muid` gets an empty one.
 */
const postRecord = (channel: Channel, { id, muid, sender, text, attachments = [] }: Post) => ({
  data: {
    comet_message_id: id,
    muid: muid ?? '',
    sender_actor_type: sender.type,
    sender_actor_id: sender.id,
    display_text: readableText(channel, text),
    content: text,
    attachments: attachments.map(name => ({ file_name: name })),
  },
})

export default [
  teamChatRoute(`POST ${CONVERSATION}/thread`, (request, chat, store) => {
    const { project, agent } = request.parameters
    requireProject(store, project)
    const parent = chat.channel(request.readBody(Thread).parent_channel_id)
    return json({ channel_id: chat.openThread(parent, project, agent).id, legacy: false })
  }),

  /**
   * Returns the agent's progress. A client that knows the end already is only told that nothing has changed.
   */
  teamChatRoute(`GET ${CONVERSATION}`, (request, _, store) => {
    const { project, agent } = request.parameters
    const { inbox_id: taskId, unchanged_inbox_id: knownId } = request.readQuery(AskedTask)
    requireProject(store, project)
    const task = store.of(teamAgents).find(project, agent, taskId)
    // A task that was asked for by id has to exist. A conversation that has no task yet is normal
    // and is reported as idle.
    if (!task && taskId) throw new Refusal(404, 'inbox_not_found', 'There is no such task')
    if (!task)
      return json({ inbox_id: null, busy: false, phase: 'idle', history_pending: false, messages: [] })
    // The short answer needs all three conditions: no particular task was asked for, the client
    // knows this one, and it has ended. A busy task is sent in full even under a known id, since
    // its progress may have changed.
    if (!taskId && task.id === knownId && !task.isBusy) return json({ inbox_id: task.id, unchanged: true })
    return json(task.snapshot)
  }),

  teamChatRoute(`POST ${CONVERSATION}/actions`, (request, _, store) => {
    const { project, agent } = request.parameters
    const { inbox_id: taskId, ...action } = request.readBody(Action)
    const task = store.of(teamAgents).find(project, agent, taskId)
    if (!task) throw new Refusal(404, 'inbox_not_found', 'There is no such task')
    // `act` returns a falsy value when the task does not take the action, for instance an answer
    // that nobody waits for.
    if (!task.act(action)) throw new Refusal(409, 'not_awaited', 'Nobody waits for this answer')
    return json({ accepted: true })
  }),

  teamChatRoute(`POST ${CHAT}/messages/send`, (request, chat, store) => {
    const { text, muid, vedovud_workspace: work, ...place } = request.readBody(Message)
    // Comes before all other checks, so a repeated message gets its first receipt again and
    // neither posts nor starts a task a second time.
    const earlier = store.of(receipts).get(muid)
    if (earlier) return json(earlier)
    const channel = chat.channel(place.channel_id)
    // Without `vedovud_workspace` no member matches and `agent` stays undefined. The next check
    // allows that, and the message is simply posted.
    const agent = channel.members.find(({ type, id }) => type === 'agent' && id === work?.agent_id)
    if (channel.workspace.id !== place.server_id || (work && !agent))
      throw new Refusal(403, 'agent_not_in_channel', 'The channel has no such agent')
    if (work) requireProject(store, work.project_id)

    // Posted before the task starts, so that the agent's answer comes after the message it belongs
    // to.
    const post = chat.post(channel, { text, muid })
    // Undefined for a plain message, and falsy if the task could not start. In the second case the
    // message stays posted and the receipt says `failed`, with no recipients.
    const task =
      work &&
      store.of(teamAgents).start({
        projectId: work.project_id,
        agent: chat.agent(work.agent_id).agent,
        parts: [{ type: 'text', text }, ...work.input_parts],
        sessionState: work.message_session_state,
        origin: `http://${request.headers.host}`,
        // Goes to the channel of the question, with the agent as its sender.
        onAnswer: answer => chat.post(channel, { sender: agent, text: answer }),
      })
    const receipt = {
      comet_message_id: post.id,
      ...(work && { intercept_status: task ? 'dispatched' : 'failed' }),
      intercept: { recipients: task ? [{ agent_id: task.agentId, inbox_id: task.id }] : [] },
    }
    // Stored only at the end: a message that was refused above leaves no receipt and can be sent
    // again with the same `muid`.
    store.of(receipts).set(muid, receipt)
    return json(receipt)
  }),

  teamChatRoute(`GET ${CHAT}/channels/{id}/messages`, (request, chat) => {
    const { limit, before_message_id: before, after_message_id: after } = request.readQuery(History)
    const channel = chat.channel(request.parameters.id)
    const { posts } = channel
    // Both limits are exclusive. Ids are compared as `BigInt` because they may have more digits
    // than a number holds exactly, and as text "9" would come after "10".
    const asked = posts.filter(
      ({ id }) => (!before || BigInt(id) < BigInt(before)) && (!after || BigInt(id) > BigInt(after)),
    )
    // Takes the posts next to the cursor, which relies on `posts` running from old to new. With
    // posts 1 to 5 and a limit of 2, after 1 gives 2 and 3, before 5 gives 3 and 4, and no cursor
    // gives 4 and 5.
    const page = after ? asked.slice(0, limit) : asked.slice(-limit)
    const [oldest, newest] = [page.at(0), page.at(-1)]
    // Both flags compare the ends of the page with the ends of the whole channel, as objects: a
    // page with 3 and 4 out of 1 to 5 has more on either side. An empty page sets both to false.
    return json({
      source: 'cometchat',
      items: page.map(post => postRecord(channel, post)),
      has_more: oldest !== undefined && oldest !== posts.at(0),
      has_more_newer: newest !== undefined && newest !== posts.at(-1),
      oldest_comet_message_id: oldest?.id ?? '',
      newest_comet_message_id: newest?.id ?? '',
      delete_state: { ids: [] },
    })
  }),
]
