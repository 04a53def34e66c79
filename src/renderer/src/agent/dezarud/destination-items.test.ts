/*
 * Checks the rows of the destination picker without a component. Each case gives a source of
 * agents, channels and people, builds the items from it and turns the lines on screen into short
 * texts that are easy to compare. The last test covers the selection that a row makes.
 */
import { expect, test } from 'vitest'
import type { DezarudAgent, DezarudChannelRow, DezarudMember } from '#shared/types/dezarud.ts'
import {
  buildDezarudNavItems,
  type DestinationSource,
  listDestinations,
  navItemKey,
  selectionOf,
} from './destination-items.ts'

const workspace = { id: 'srv', slug: 'studio', name: 'Studio' }
const channel = (id: string, name: string): DezarudChannelRow => ({ workspace, channel: { id, name } })
const agent = (id: string, displayName: string, description = ''): DezarudAgent => ({
  id,
  serverId: 'srv',
  serverSlug: 'studio',
  serverName: 'Studio',
  displayName,
  description,
  avatar: '',
  pixel: [],
  channels: [{ id: 'c1', name: 'design' }],
})
const ELIF: DezarudMember = { actorId: 'elif', serverId: 'srv', displayName: 'Elif' }

/**
 * Two rows share the id "c1", and the first of them is the one that stays. Its name has leading
 * signs that the search must leave out.
 */
const FULL = {
  agents: [agent('desk', 'Drawing desk', 'Looks up plans'), agent('site', 'Site office')],
  channels: [channel('c1', '##Design'), channel('c2', 'Lunch'), channel('c1', 'Design again')],
  people: [ELIF],
}
const NONE = { agents: [], channels: [], people: [] }

/**
 * Fills in what a case leaves out: the agent mode, no query, nothing loading and empty lists.
 */
const list = (source: Partial<DestinationSource>): readonly string[] => {
  const whole = {
    mode: 'agent',
    query: '',
    isLoading: false,
    isSearchingPeople: false,
    ...NONE,
    ...source,
  } as const
  // A choice becomes its key. A heading or note becomes "= " and the last part of its text key, so
  // "mail.forwardDezarud.people" turns into "= people".
  return listDestinations(whole, buildDezarudNavItems(whole)).map(line =>
    line.kind === 'choice' ? navItemKey(line.item) : line.textKey.replace(/^.*\./, '= '),
  )
}

const DESK = 'agent:srv:desk'
const SITE = 'agent:srv:site'

// People are the results of a search made elsewhere and are not filtered again, so Elif stays in
// the list even when the query is "site" or "plans". A note replaces the list only when no item is
// left, which is why a channel that matches is shown while the directory still loads.
test.each<[string, Partial<DestinationSource>, readonly string[]]>([
  ['agents by what they do', { ...FULL, query: ' PLANS ' }, [DESK]],
  ['each channel once', { ...FULL, mode: 'channel' }, ['channel:srv:c1', 'channel:srv:c2']],
  ['channels by their bare name', { ...FULL, mode: 'channel', query: '#des' }, ['channel:srv:c1']],
  [
    'names that are typed without their accents',
    { mode: 'all', agents: [agent('cafe', 'Café')], channels: [channel('c3', '#CAFÉ')], query: 'cafe' },
    ['channel:srv:c3', 'agent:srv:cafe'],
  ],
  [
    'agents to mention by their name only',
    { ...FULL, mode: 'mention', query: 'plans' },
    ['= people', 'human:elif'],
  ],
  [
    'people and agents to mention',
    { ...FULL, mode: 'mention', isSearchingPeople: true, query: 'site' },
    ['= people', 'human:elif', '= loading', '= agents', SITE],
  ],
  [
    'all',
    { ...FULL, mode: 'all', query: 'des' },
    ['= people', 'human:elif', '= agentsAndChannels', 'channel:srv:c1', DESK],
  ],
  [
    'all while people are searched',
    { ...FULL, mode: 'all', people: [], isSearchingPeople: true, query: 'site' },
    ['= searchingPeople', '= agentsAndChannels', SITE],
  ],
  ['all without people', { ...FULL, mode: 'all', people: [], query: 'site' }, [SITE]],

  ['no agents yet', {}, ['= empty']],
  ['agents that could not be loaded', { hasFailed: true }, ['= directoryFailed']],
  ['no agent of that name', { ...FULL, query: 'x' }, ['= noMatches']],
  ['no channels yet', { mode: 'channel' }, ['= emptyChannels']],
  ['channels that could not be loaded', { mode: 'channel', hasFailed: true }, ['= directoryFailed']],
  ['no channel of that name', { ...FULL, mode: 'channel', query: 'x' }, ['= noChannelMatches']],
  ['nobody to mention', { mode: 'mention', query: 'x' }, ['= noMatches']],
  ['a mention that has just begun', { mode: 'mention' }, ['= typeName']],
  ['nothing at all', { mode: 'all' }, ['= empty']],
  ['nothing of that name', { mode: 'all', query: 'x' }, ['= noRecipientMatches']],
  ['the first load', { mode: 'mention', isLoading: true, isSearchingPeople: true }, ['= loading']],
  [
    'a load behind what is known',
    { ...FULL, mode: 'channel', isLoading: true, query: 'lun' },
    ['channel:srv:c2'],
  ],
])('lists %s', (_, source, lines) => {
  expect(list(source)).toEqual(lines)
})

test('an agent receives its message directly, or in the channel that was chosen with it', () => {
  const source = { ...FULL, mode: 'agent', query: '', isLoading: false, isSearchingPeople: false } as const
  // Expanding "desk" puts its single channel right after its direct row, so the third item is the
  // next agent. People are left out because they have no selection of this kind.
  const [direct, inChannel, other] = buildDezarudNavItems(source, 'desk').map(
    item => item.kind !== 'human' && selectionOf(item),
  )
  const [desk] = FULL.agents
  expect(direct).toEqual({ workspace, agent: desk, kind: 'dm' })
  expect(inChannel).toEqual({
    workspace,
    agent: desk,
    kind: 'channel',
    channelId: 'c1',
    channelName: 'design',
  })
  // The site office has the same channel, but is not expanded, so its only row is the direct one.
  expect(other).toMatchObject({ agent: { id: 'site' }, kind: 'dm' })
})
