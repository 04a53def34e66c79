// Finds whom the user can write to in their teams: their own agents, channels and people.

import { taggedLog } from '#main/foundation/tagged-log.ts'
import { recordOf, trimmedText, type WireRecord, wholeNumber, wireList } from '#shared/read-fields.ts'
import type {
  DezarudAgent,
  DezarudChannel,
  DezarudChannelRow,
  DezarudDirectorySnapshot,
  DezarudMember,
  DezarudWorkspace,
} from '#shared/types/dezarud.ts'
import { readChannelAgents } from './channel-members.ts'
import type { DezarudContext } from './dezarud-context.ts'
import { emptyDirectory } from './directory-cache.ts'
import type { DezarudRequests } from './requests.ts'

/**
 * Lets the readers below work with the plain requests as well as with those bound to a user.
 */
type Asking = Pick<DezarudRequests, 'get'>
type Directory = Pick<DezarudDirectorySnapshot, 'agents' | 'serverIds' | 'channels'>

const SERVERS_PATH = '/api/digital-employee/servers'
const MAXIMUM_MEMBERS = 25
/**
 * Longer queries are cut to this length, not refused.
 */
const MAXIMUM_QUERY_LENGTH = 128

const log = taggedLog('[DezarudService]')

export const directoryOperations = ({ requests, cache }: DezarudContext) => ({
  /** Reads the copy on this device, without a request. */
  cachedAgents: (): Promise<DezarudDirectorySnapshot> => cache.read(),

  /** Takes seconds. If the user changes meanwhile, it returns an empty directory without a time. */
  async refreshAgents(): Promise<DezarudDirectorySnapshot> {
    const ownerId = cache.boundUserId
    // Compared by id, so the same user signing in again still counts as current.
    const isCurrent = (): boolean => cache.boundUserId === ownerId
    // Takes the user of this moment, not the one who started the refresh, so the result fits
    // whoever is signed in now.
    const discard = (): DezarudDirectorySnapshot => {
      log.info('discarding stale directory refresh (account changed mid-fetch)')
      return emptyDirectory(cache.boundUserId)
    }
    try {
      // With nobody signed in there is no id to bind the requests to, so the plain ones are used.
      const directory = await readDirectory(ownerId === null ? requests : requests.ofUser(ownerId))
      // `cache.write` takes no user id, so the check has to stand right before it. Otherwise the
      // directory of the previous user could be stored for the next one.
      if (!isCurrent()) return discard()
      const fetchedAt = Date.now()
      await cache.write(directory.agents, fetchedAt, directory.serverIds, directory.channels)
      // Asked again because the user can also change while the file is written.
      return isCurrent() ? { ...directory, fetchedAt, ownerId } : discard()
    } catch (error) {
      // An error of the previous user's requests is of no use to the next user, so it is dropped
      // and an empty directory returned.
      if (!isCurrent()) return discard()
      throw error
    }
  },

  async searchMembers(
    serverId: string,
    query: string,
    limit = MAXIMUM_MEMBERS,
  ): Promise<readonly DezarudMember[]> {
    const id = trimmedText(serverId)
    if (!id) throw new Error('Dezarud server id is required')
    // Trimmed before it is cut, so outer spaces do not use up the length.
    const words = trimmedText(query)?.slice(0, MAXIMUM_QUERY_LENGTH)
    if (!words) throw new Error('Dezarud member search query is required')
    // The limit ends up between 1 and 25: 0 becomes 1, 40 becomes 25, and 7.9 becomes 7.
    const count = Math.min(Math.max(wholeNumber(limit) ?? MAXIMUM_MEMBERS, 1), MAXIMUM_MEMBERS)
    const path = `${SERVERS_PATH}/${encodeURIComponent(id)}/member-search`
    const { results } = await requests.get(path, { q: words, limit: count })
    // Each member gets the server id that was asked for, since parseMember does not read one from
    // the answer.
    return wireList(results).flatMap(result => parseMember(recordOf(result), id))
  },
})

/**
 * Reads all workspaces at once and joins the parts in the order of the server list, whichever
 * answers first. If one workspace fails, everything fails, so refreshAgents never stores a partial
 * directory.
 */
const readDirectory = async (asking: Asking): Promise<Directory> => {
  const { servers } = await asking.get(SERVERS_PATH)
  const workspaces = wireList(servers).flatMap(server => parseWorkspace(recordOf(server)))
  const parts = await Promise.all(workspaces.map(workspace => readWorkspace(asking, workspace)))
  return {
    agents: parts.flatMap(({ agents }) => agents),
    serverIds: workspaces.map(({ id }) => id),
    channels: parts.flatMap(({ channels }) => channels),
  }
}

const readWorkspace = async (
  asking: Asking,
  workspace: DezarudWorkspace,
): Promise<Pick<Directory, 'agents' | 'channels'>> => {
  const path = `${SERVERS_PATH}/${encodeURIComponent(workspace.id)}`
  // These two do not depend on each other and run together. The members have to wait, because
  // their requests need the channel ids from `detail`.
  const [own, detail] = await Promise.all([asking.get(`${path}/agents`, { mine: true }), asking.get(path)])
  const channels = wireList(detail.channels).flatMap(channel => parseChannel(recordOf(channel)))
  const agentsIn = await readAgentsOfChannels(asking, channels)
  return {
    agents: wireList(own.agents).flatMap(agent => parseAgent(recordOf(agent), workspace, agentsIn)),
    channels: channels.map((channel): DezarudChannelRow => ({ workspace, channel })),
  }
}

/**
 * Finds the agents of each channel, with one request per channel. A channel that cannot be read is offered for no
 * agent.
 */
const readAgentsOfChannels = async (asking: Asking, channels: readonly DezarudChannel[]) =>
  new Map(
    await Promise.all(
      channels.map(async channel => {
        // Caught per channel, because a single rejection would make Promise.all fail and lose the
        // whole directory.
        const agentIds = await readChannelAgents(asking, channel.id).catch(() => new Set<string>())
        return [channel, agentIds] as const
      }),
    ),
  )

/**
 * Returns a list of one or none, so that flatMap drops servers without an id. The name falls back
 * to the slug, which may itself be empty.
 */
const parseWorkspace = (server: WireRecord): readonly DezarudWorkspace[] => {
  const id = trimmedText(server.id)
  const slug = trimmedText(server.slug) ?? ''
  return id ? [{ id, slug, name: trimmedText(server.name) ?? slug }] : []
}

/**
 * Leaves out direct channels and threads, and whatever lacks an id or a name. `iconUrl` is set
 * only when there is one, so the key is otherwise absent.
 */
const parseChannel = (channel: WireRecord): readonly DezarudChannel[] => {
  if (channel.channel_type === 'dm' || channel.channel_type === 'thread') return []
  const id = trimmedText(channel.id)
  const name = trimmedText(channel.display_name) ?? trimmedText(channel.name)
  const iconUrl = trimmedText(channel.icon_url)
  return id && name ? [{ id, name, ...(iconUrl && { iconUrl }) }] : []
}

/**
 * Finds the agent's channels by searching the id sets of all channels in the workspace. The map
 * keeps the channel order, so each agent lists its channels in that order. An agent in no channel
 * stays, with an empty list.
 */
const parseAgent = (
  agent: WireRecord,
  { id: serverId, slug: serverSlug, name: serverName }: DezarudWorkspace,
  agentsIn: ReadonlyMap<DezarudChannel, ReadonlySet<string>>,
): readonly DezarudAgent[] => {
  const id = trimmedText(agent.id)
  const displayName = trimmedText(agent.display_name)
  if (!id || !displayName) return []
  return [
    {
      id,
      serverId,
      serverSlug,
      serverName,
      displayName,
      description: trimmedText(agent.description) ?? trimmedText(agent.capability_intro) ?? '',
      avatar: trimmedText(agent.avatar) ?? '',
      pixel: wireList(agent.pixel).flatMap(row => trimmedText(row) ?? []),
      channels: [...agentsIn].filter(([, agentIds]) => agentIds.has(id)).map(([channel]) => channel),
    },
  ]
}

/**
 * Only the id is required. Somebody without a name is shown as 'Member' and can still be chosen.
 */
const parseMember = (member: WireRecord, serverId: string): readonly DezarudMember[] => {
  const actorId = trimmedText(member.actor_id)
  const avatar = trimmedText(member.avatar)
  if (!actorId) return []
  const displayName = trimmedText(member.display_name) ?? 'Member'
  return [{ actorId, serverId, displayName, ...(avatar && { avatar }) }]
}
