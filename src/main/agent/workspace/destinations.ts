// Finds the channel for what the user has chosen to write to: a channel, an agent or a person.

import { recordOf, trimmedText } from '#shared/read-fields.ts'
import type { DezarudSelection } from '#shared/types/dezarud.ts'
import { readChannelAgents } from './channel-members.ts'
import type { DezarudContext } from './dezarud-context.ts'

type Partner = Readonly<{ serverId: string; actorType: 'agent' | 'human'; actorId: string }>

export const destinationOperations = ({ requests }: DezarudContext) => {
  /** Returns the channel for a partner. It is always the same, so a second attempt reaches the same channel. */
  const resolveDirectMessage = async (
    { channelName: _, ...selection }: DezarudSelection,
    { serverId, actorType, actorId }: Partner,
  ): Promise<DezarudSelection> => {
    if (!serverId || !actorId) throw new Error('Dezarud DM target is missing its workspace or actor id')
    const path = `/api/digital-employee/servers/${encodeURIComponent(serverId)}/dms`
    const { channel } = await requests.post(path, { actor_type: actorType, actor_id: actorId })
    const channelId = trimmedText(recordOf(channel).id)
    if (!channelId) throw new Error('Dezarud DM response did not include a channel id')
    return { ...selection, kind: 'dm', channelId }
  }

  return {
    /** Returns the user's selection with the id of the channel to post to. */
    async resolveDestination(selection: DezarudSelection): Promise<DezarudSelection> {
      const { workspace, agent, person, kind, channelId } = selection
      if (agent && (kind !== 'channel' || !channelId)) {
        const { serverId, id: actorId } = agent
        return resolveDirectMessage(selection, { serverId, actorType: 'agent', actorId })
      }
      if (!agent && person) {
        const { serverId, actorId } = person
        const partner = { serverId: serverId || workspace.id, actorType: 'human', actorId } as const
        return resolveDirectMessage(selection, partner)
      }
      if (!channelId) throw new Error('Dezarud channel post is missing a channel id')
      if (agent && !(await readChannelAgents(requests, channelId)).has(agent.id))
        throw new Error('The selected Dezarud Agent is no longer in this Channel')
      return selection
    },
  }
}
