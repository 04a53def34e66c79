import { recordOf, trimmedText, wireList } from '#shared/read-fields.ts'
import type { DezarudRequests } from './requests.ts'

/** Returns the ids of the agents in a channel. A message to any other agent would reach nobody. */
export const readChannelAgents = async (
  { get }: Pick<DezarudRequests, 'get'>,
  channelId: string,
): Promise<ReadonlySet<string>> => {
  const path = `/api/digital-employee/channels/${encodeURIComponent(channelId)}/members`
  const { members } = await get(path)
  const ids = wireList(members)
    .map(recordOf)
    .filter(member => member.actor_type === 'agent' && (member.membership_status ?? 'active') === 'active')
    .map(member => trimmedText(member.actor_id))
  return new Set(ids.filter(id => id !== undefined))
}
