// What the destination picker lists, and which of it can be chosen.

import { holdsTyped } from '#shared/text/plain-letters.ts'
import type {
  DezarudAgent,
  DezarudChannel,
  DezarudChannelRow,
  DezarudMember,
  DezarudSelection,
} from '#shared/types/dezarud.ts'

/**
 * "agent": the user's own agents and the channels of each. "channel": shared channels. "all": people, channels and
 * agents. "mention": people and agents.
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
  /** Whoever shows the picker has searched them. */
  people: readonly DezarudMember[]
  isLoading: boolean
  /** Nobody knows whether there are agents and channels, or people whom the query means. */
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
    row => byKey.get(channelKey(row)) === row && holdsTyped(channelLabel(row.channel.name), wanted),
  )
}

const channelKey = ({ workspace, channel }: DezarudChannelRow): string => `${workspace.id}:${channel.id}`

/** In the order in which they are shown, and the arrows reach them. */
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

/** To mention an agent, the user types its name; otherwise its description and workspace help to find it. */
const filterAgents = (
  agents: readonly DezarudAgent[],
  query: string,
  mode: DestinationMode,
): readonly DezarudAgent[] => {
  const wanted = query.trim()
  return agents.filter(({ displayName, description, serverName }) =>
    holdsTyped(mode === 'mention' ? displayName : [displayName, description, serverName].join(' '), wanted),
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

/** The arrows wrap around. -1 is no item. */
export const nextNavIndex = (index: number, step: 1 | -1, count: number): number =>
  step === 1 ? (index + 1) % count : (index > 0 ? index : count) - 1

/** Where the item at this index has gone, the one in its place. */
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

/** The items under their headings, or why there are none. */
export const listDestinations = (
  source: DestinationSource,
  items: readonly DezarudNavItem[],
): readonly DestinationLine[] => {
  const { mode, isSearchingPeople } = source
  if (items.length === 0) return [{ kind: 'note', textKey: reasonForNone(source) }]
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

const reasonForNone = (source: DestinationSource): string => {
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
      // People are found only by their name.
      return hasQuery ? 'agent.dezarud.noMatches' : 'agent.dezarud.typeName'
  }
}
