// Builds the rows of the destination picker, and the selection that each of them makes.

import { containsTyped } from '#shared/text/plain-letters.ts'
import type {
  DezarudAgent,
  DezarudChannel,
  DezarudChannelRow,
  DezarudMember,
  DezarudSelection,
} from '#shared/types/dezarud.ts'

/**
 * "agent" lists the user's own agents with their channels, "channel" the shared channels, "all" people, channels and agents,
 * and "mention" people and agents.
 */
export type DestinationMode = 'agent' | 'channel' | 'all' | 'mention'

export type DezarudNavItem =
  | Readonly<{ kind: 'human'; person: DezarudMember }>
  | Readonly<{ kind: 'channel'; row: DezarudChannelRow }>
  | Readonly<{ kind: 'agent-dm'; agent: DezarudAgent }>
  | Readonly<{ kind: 'agent-channel'; agent: DezarudAgent; channel: DezarudChannel }>

export type DestinationSource = Readonly<{
  mode: DestinationMode
  query: string
  agents: readonly DezarudAgent[]
  channels: readonly DezarudChannelRow[]
  /** The results of a search by the parent component. */
  people: readonly DezarudMember[]
  isLoading: boolean
  /** The agents and channels, or the people that match the query, could not be loaded. */
  hasFailed?: boolean
  isSearchingPeople: boolean
}>

export type DestinationLine =
  Readonly<{ kind: 'heading' | 'note'; textKey: string }> | Readonly<{ kind: 'choice'; item: DezarudNavItem }>

export const channelLabel = (name: string): string => name.trim().replace(/^#+/, '')

export const filterDezarudChannelRows = (
  channels: readonly DezarudChannelRow[],
  query: string,
): readonly DezarudChannelRow[] => {
  const wanted = channelLabel(query)
  const byKey = new Map(channels.toReversed().map(row => [channelKey(row), row]))
  return channels.filter(
    row => byKey.get(channelKey(row)) === row && containsTyped(channelLabel(row.channel.name), wanted),
  )
}

const channelKey = ({ workspace, channel }: DezarudChannelRow): string => `${workspace.id}:${channel.id}`

/** In the order on screen, which is also the order of the arrow keys. */
export const buildDezarudNavItems = (
  { mode, query, agents, channels, people }: DestinationSource,
  expandedAgentId = '',
): readonly DezarudNavItem[] => {
  const channelItems = filterDezarudChannelRows(channels, query).map(
    row => ({ kind: 'channel', row }) as const,
  )
  if (mode === 'channel') return channelItems
  const agentItems = filterAgents(agents, query, mode).flatMap((agent): readonly DezarudNavItem[] => [
    { kind: 'agent-dm', agent },
    ...(mode === 'agent' && agent.id === expandedAgentId
      ? agent.channels.map(channel => ({ kind: 'agent-channel', agent, channel }) as const)
      : []),
  ])
  if (mode === 'agent') return agentItems
  const personItems = people.map(person => ({ kind: 'human', person }) as const)
  return [...personItems, ...(mode === 'all' ? channelItems : []), ...agentItems]
}

/** A mention must match the name that the user types. Elsewhere the description and the workspace match too. */
const filterAgents = (
  agents: readonly DezarudAgent[],
  query: string,
  mode: DestinationMode,
): readonly DezarudAgent[] => {
  const wanted = query.trim()
  return agents.filter(({ displayName, description, serverName }) =>
    containsTyped(
      mode === 'mention' ? displayName : [displayName, description, serverName].join(' '),
      wanted,
    ),
  )
}

export const navItemKey = (item: DezarudNavItem): string => {
  switch (item.kind) {
    case 'human':
      return `human:${item.person.actorId}`
    case 'channel':
      return `channel:${channelKey(item.row)}`
    case 'agent-dm':
      return `agent:${item.agent.serverId}:${item.agent.id}`
    case 'agent-channel':
      return `agent-channel:${item.agent.serverId}:${item.agent.id}:${item.channel.id}`
  }
}

/** Wraps around at both ends. -1 stands for no item. */
export const nextNavIndex = (index: number, step: 1 | -1, count: number): number =>
  step === 1 ? (index + 1) % count : (index > 0 ? index : count) - 1

/** After the item at this index was removed, selects the one that has taken its place. */
export const clampNavIndex = (index: number, count: number): number => Math.min(index, count - 1)

export const selectionOf = (item: Exclude<DezarudNavItem, { kind: 'human' }>): DezarudSelection => {
  if (item.kind === 'channel') {
    const { workspace, channel } = item.row
    return { workspace, kind: 'channel', channelId: channel.id, channelName: channel.name }
  }
  const { agent } = item
  const workspace = { id: agent.serverId, slug: agent.serverSlug, name: agent.serverName }
  if (item.kind === 'agent-dm') return { workspace, agent, kind: 'dm' }
  return { workspace, agent, kind: 'channel', channelId: item.channel.id, channelName: item.channel.name }
}

/** The items under their headings, or a note that explains why there are none. */
export const listDestinations = (
  source: DestinationSource,
  items: readonly DezarudNavItem[],
): readonly DestinationLine[] => {
  const { mode, isSearchingPeople } = source
  if (items.length === 0) return [{ kind: 'note', textKey: explainEmptyList(source) }]
  const linesOf = (chosen: readonly DezarudNavItem[], textKey?: string): readonly DestinationLine[] => [
    ...(textKey && chosen.length > 0 ? [{ kind: 'heading', textKey } as const] : []),
    ...chosen.map(item => ({ kind: 'choice', item }) as const),
  ]
  if (mode === 'agent' || mode === 'channel') return linesOf(items)

  const people = items.filter(({ kind }) => kind === 'human')
  const others = items.filter(({ kind }) => kind !== 'human')
  const personLines = linesOf(people, 'mail.forwardDezarud.people')
  if (mode === 'mention')
    return [
      ...personLines,
      ...(isSearchingPeople ? [{ kind: 'note', textKey: 'agent.dezarud.loading' } as const] : []),
      ...linesOf(others, 'mail.forwardDezarud.agents'),
    ]
  if (people.length === 0 && !isSearchingPeople) return linesOf(others)
  return [
    ...personLines,
    ...(people.length === 0
      ? [{ kind: 'note', textKey: 'mail.forwardDezarud.searchingPeople' } as const]
      : []),
    ...linesOf(others, 'mail.forwardDezarud.agentsAndChannels'),
  ]
}

const explainEmptyList = (source: DestinationSource): string => {
  const { mode, agents, channels, isLoading, hasFailed, isSearchingPeople } = source
  const hasQuery = source.query.trim() !== ''
  if (isLoading) return 'agent.dezarud.loading'
  if (hasFailed && mode === 'mention') return 'mail.forwardDezarud.peopleFailed'
  if (hasFailed && agents.length + channels.length === 0) return 'mail.forwardDezarud.directoryFailed'
  switch (mode) {
    case 'channel':
      return channels.length > 0 ? 'agent.dezarud.noChannelMatches' : 'agent.dezarud.emptyChannels'
    case 'agent':
      return agents.length > 0 ? 'agent.dezarud.noMatches' : 'agent.dezarud.empty'
    case 'all':
      if (isSearchingPeople) return 'mail.forwardDezarud.searchingPeople'
      return agents.length > 0 || hasQuery ? 'mail.forwardDezarud.noRecipientMatches' : 'agent.dezarud.empty'
    case 'mention':
      if (isSearchingPeople) return 'agent.dezarud.loading'
      // People can only be found by name.
      return hasQuery ? 'agent.dezarud.noMatches' : 'agent.dezarud.typeName'
  }
}
