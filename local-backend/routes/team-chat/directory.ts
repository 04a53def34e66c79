/*
 * Answers who and what there is in the team chat: workspaces, their channels and agents, the
 * members of a channel, and people found by a search. The handlers look things up by id in the
 * chat and turn them into records with the field names of the interface. The state of an agent's
 * computer comes from `teamAgents` at each request. Only the route for direct messages may change
 * the chat.
 */
import { z } from 'zod'
import { json } from '../../answers.ts'
import { userRoute } from '../../router.ts'
import { portraitOf } from '../../sample/portraits.ts'
import type { ChatAgent, ChatWorkspace } from '../../sample/team-chat.ts'
import type { UserStore } from '../../store/user-store.ts'
import { teamAgents } from '../../team-chat/team-agents.ts'
import { peopleOf, teamChat } from '../../team-chat/team-chat.ts'
import { teamChatRoute } from '../../team-chat/team-chat-route.ts'

const CHAT = '/api/digital-employee'

/**
 * `q` is trimmed before its length is checked, so a search for spaces alone is refused.
 */
const Search = z.object({
  q: z.string().trim().min(1).max(128),
  limit: z.coerce.number().int().min(1).max(25).default(25),
})
const Direct = z.object({ actor_type: z.enum(['agent', 'human']), actor_id: z.string().min(1) })

/**
 * Picks the fields one by one, because a workspace also carries its agents, which do not belong in
 * this record.
 */
const workspaceRecord = ({ id, slug, name }: ChatWorkspace) => ({ id, slug, name })

/**
 * Optional fields are left out entirely instead of being sent as null. `ostrevel_status` exists
 * only for agents with that runtime.
 */
const agentRecord = (agent: ChatAgent, workspace: ChatWorkspace, store: UserStore) => ({
  id: agent.id,
  server_id: workspace.id,
  display_name: agent.name,
  description: agent.description,
  default_runtime: agent.runtime,
  ...(agent.runtime === 'ostrevel' && { ostrevel_status: store.of(teamAgents).statusOf(agent) }),
  ...(agent.avatar && { avatar: agent.avatar }),
  ...(agent.pixel && { pixel: agent.pixel }),
})

/**
 * Describes the computer on which an agent runs. Null for an agent in the cloud, which is always available.
 */
const runtimeRecord = (agent: ChatAgent, store: UserStore) =>
  agent.runtime === 'cloud' ? null : { status: store.of(teamAgents).statusOf(agent) }

export default [
  /** Lists the workspaces. The user of "Your own mail" has none. */
  userRoute(`GET ${CHAT}/servers`, (_, store) =>
    json({ servers: store.sample ? store.of(teamChat).workspaces.map(workspaceRecord) : [] }),
  ),

  teamChatRoute(`GET ${CHAT}/servers/{id}`, ({ parameters }, chat) => {
    const workspace = chat.workspace(parameters.id)
    const channels = chat.channelsOf(workspace).map(({ id, type, name }) => ({
      id,
      channel_type: type,
      display_name: name,
    }))
    return json({ server: workspaceRecord(workspace), channels })
  }),

  teamChatRoute(`GET ${CHAT}/servers/{id}/agents`, ({ parameters, query }, chat, store) => {
    const workspace = chat.workspace(parameters.id)
    // The list contains `runtime` only when the query says `include=runtime`; the route for a
    // single agent always sends it.
    const agents = workspace.agents.map(agent => ({
      ...agentRecord(agent, workspace, store),
      ...(query.get('include') === 'runtime' && { runtime: runtimeRecord(agent, store) }),
    }))
    return json({ agents })
  }),

  teamChatRoute(`GET ${CHAT}/agents/{id}`, ({ parameters }, chat, store) => {
    const { agent, workspace } = chat.agent(parameters.id)
    return json({ agent: agentRecord(agent, workspace, store), runtime: runtimeRecord(agent, store) })
  }),

  teamChatRoute(`GET ${CHAT}/channels/{id}/members`, ({ parameters }, chat) =>
    json({
      members: chat.channel(parameters.id).members.map(({ type, id, name }) => ({
        actor_type: type,
        actor_id: id,
        display_name: name,
        membership_status: 'active',
      })),
    }),
  ),

  teamChatRoute(`GET ${CHAT}/servers/{id}/member-search`, (request, chat) => {
    const { q, limit } = request.readQuery(Search)
    // The line break between name and address keeps a search from matching across the two: "nnbo"
    // does not find "Ann" with an address that starts with "bo".
    const wanted = q.toLowerCase()
    const found = peopleOf(chat.workspace(request.parameters.id)).filter(({ name, address }) =>
      `${name}\n${address}`.toLowerCase().includes(wanted),
    )
    // The limit applies to the matches, and the answer does not tell that there were more.
    const results = found.slice(0, limit).map(({ id, name, address }) => ({
      actor_id: id,
      display_name: name,
      avatar: portraitOf(address),
    }))
    return json({ results })
  }),

  /** Returns the channel for direct messages with a person or agent. */
  teamChatRoute(`POST ${CHAT}/servers/{id}/dms`, (request, chat) => {
    const { actor_type: type, actor_id: actorId } = request.readBody(Direct)
    // Only the id is taken from the opened channel; its type is always reported as `dm`.
    const { id } = chat.openDirect(chat.workspace(request.parameters.id), type, actorId)
    return json({ channel: { id, channel_type: 'dm' } })
  }),
]
