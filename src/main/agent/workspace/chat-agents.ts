/*
 * Lists the agents that a user can talk to, and checks one of them before a message goes out. Both
 * operations send their requests through the owner's own access, and turn loosely typed answers
 * into checked values. An answer that lacks something essential is an error, so that it is not
 * mistaken for an empty list or a ready agent.
 */
import { isRecord } from '#shared/outside-values.ts'
import { recordOf, trimmedText, type WireRecord } from '#shared/read-fields.ts'
import type { DezarudChatAgent, DezarudChatAgents, DezarudTarget } from '#shared/types/dezarud.ts'
import { QevError } from '../sandbox/qev-error.ts'
import type { DezarudContext } from './dezarud-context.ts'

const READY_STATUSES: ReadonlySet<unknown> = new Set([
  'idle',
  'running_handoff',
  'running_turn',
  'waiting_tool',
  'waiting_question',
])

export const chatAgentOperations = ({ requests }: DezarudContext) => ({
  /** Lists the user's agents that can run a conversation. */
  async listChatAgents(): Promise<DezarudChatAgents> {
    const ownerId = requests.chatOwner()
    const { get } = requests.ofUser(ownerId)
    const { servers } = await get('/api/digital-employee/servers')
    if (!Array.isArray(servers)) throw new Error('Dezarud workspace directory is unavailable')

    // One server that fails makes the whole listing reject, since a shorter list would look
    // complete.
    const agentsOf = async (entry: unknown): Promise<readonly DezarudChatAgent[]> => {
      const server = recordOf(entry)
      const serverId = trimmedText(server.id)
      if (!serverId) throw new Error('Dezarud workspace response is incomplete')
      const path = `/api/digital-employee/servers/${encodeURIComponent(serverId)}/agents`
      const { agents } = await get(path, { mine: true, include: 'runtime' })
      if (!Array.isArray(agents)) throw new Error('Dezarud agent directory is unavailable')
      return agents.map(agent => ({
        ...parseChatAgent(recordOf(agent)),
        serverId,
        serverSlug: trimmedText(server.slug) ?? '',
        serverName: trimmedText(server.name) ?? '',
      }))
    }
    return { ownerId, agents: (await Promise.all(servers.map(agentsOf))).flat() }
  },

  /** Throws when the agent could not accept a message now. */
  async assertChatAgentOnline({ ownerId, agentId, serverId }: DezarudTarget): Promise<void> {
    const path = `/api/digital-employee/agents/${encodeURIComponent(agentId)}`
    const answer = await requests.ofUser(ownerId).get(path)
    const agent = recordOf(answer.agent)
    // The answer must describe the requested agent on the expected server, so a target with an
    // outdated server fails here.
    if (trimmedText(agent.id) !== agentId || trimmedText(agent.server_id) !== serverId)
      throw new Error('Dezarud agent availability response is incomplete')
    const kind = trimmedText(agent.default_runtime)
    // Other runtimes, such as "cloud", pass whatever their status is.
    if (kind !== 'local' && kind !== 'ostrevel') return
    // Without a runtime record the agent counts as offline. A record without a status is not
    // offline, but is rejected below as not ready.
    const status = isRecord(answer.runtime) ? trimmedText(answer.runtime.status) : 'offline'
    if (status === 'offline')
      throw new QevError('agent_offline', 'The selected Dezarud computer or gateway is offline')
    if (!READY_STATUSES.has(status))
      throw new QevError('rejected', 'The selected Dezarud runtime is not ready')
  },
})

const parseChatAgent = (agent: WireRecord) => {
  const id = trimmedText(agent.id)
  if (!id) throw new Error('Dezarud agent response is incomplete')
  const runtime = trimmedText(agent.default_runtime) ?? ''
  // A local agent has its status in the nested record that the listing requests with `include`.
  // For the others `ostrevel_status` goes before the general status.
  const status =
    runtime === 'local'
      ? trimmedText(recordOf(agent.runtime).status)
      : (trimmedText(agent.ostrevel_status) ?? trimmedText(agent.status))
  return {
    id,
    displayName: trimmedText(agent.display_name) ?? id,
    description: trimmedText(agent.description) ?? '',
    runtime,
    status: status ?? '',
  }
}
