// Copies a chosen Dezarud destination for other processes. The original may be part of a store, and records from the device
// may lack some fields.

import { listOf, textOf } from '#shared/outside-values.ts'
import type { DezarudAgent, DezarudMember, DezarudSelection } from '#shared/types/dezarud.ts'
import type { DezarudMentionRef } from '../session/types.ts'

/** The label of the destination in the user's message. Null if the destination has no name. */
export const toDezarudMentionRef = (
  selection: DezarudSelection | null | undefined,
): DezarudMentionRef | null => {
  if (!selection) return null
  const { agent, person, kind, ...chosen } = toPlainDezarudSelection(selection)
  const channelName = kind === 'channel' ? textOf(chosen.channelName).trim() : ''
  if (agent) {
    const [agentId, displayName] = [agent.id.trim(), agent.displayName.trim()]
    if (!agentId && !displayName) return null
    return { agentId, displayName, pixel: agent.pixel, ...(channelName && { channelName }) }
  }
  const displayName = person?.displayName.trim() ?? ''
  if (person) return displayName ? { agentId: '', displayName, pixel: [] } : null
  return channelName ? { agentId: '', displayName, pixel: [], channelName } : null
}

export const toPlainDezarudAgent = (agent: DezarudAgent): DezarudAgent => ({
  id: textOf(agent.id),
  serverId: textOf(agent.serverId),
  serverSlug: textOf(agent.serverSlug),
  serverName: textOf(agent.serverName),
  displayName: textOf(agent.displayName),
  description: textOf(agent.description),
  avatar: textOf(agent.avatar),
  pixel: listOf(agent.pixel).map(textOf),
  channels: listOf(agent.channels).map(({ id, name }) => ({ id: textOf(id), name: textOf(name) })),
})

const toPlainMember = ({ actorId, serverId, displayName, avatar }: DezarudMember): DezarudMember => ({
  actorId: textOf(actorId),
  serverId: textOf(serverId),
  displayName: textOf(displayName),
  ...(avatar && { avatar }),
})

/** Makes a plain copy that can be sent to the main process. */
export const toPlainDezarudSelection = (selection: DezarudSelection): DezarudSelection => {
  const { workspace, agent, person, kind, channelId, channelName, channelIconUrl } = selection
  return {
    workspace: {
      id: textOf(workspace?.id),
      slug: textOf(workspace?.slug),
      name: textOf(workspace?.name),
    },
    ...(agent && { agent: toPlainDezarudAgent(agent) }),
    ...(person && { person: toPlainMember(person) }),
    kind: kind === 'channel' ? 'channel' : 'dm',
    ...(channelId && { channelId }),
    ...(channelName && { channelName }),
    ...(channelIconUrl && { channelIconUrl }),
  }
}
