/*
 * Checks two forms of a chosen destination: the short label in a message, and the plain copy for
 * the main process. The label trims names and becomes null when nothing is left to show. The copy
 * keeps names as they are, fills in missing required fields and omits empty optional ones.
 */
import { expect, test } from 'vitest'
import type { DezarudAgent, DezarudSelection } from '#shared/types/dezarud.ts'
import { toDezarudMentionRef, toPlainDezarudSelection } from './destination.ts'

const workspace = { id: 'srv_1', slug: 'harbour', name: 'Harbour' }
const agent: DezarudAgent = {
  id: 'agent_1',
  serverId: 'srv_1',
  serverSlug: 'harbour',
  serverName: 'Harbour',
  displayName: ' Scout ',
  description: '',
  avatar: '',
  pixel: ['kkkkkkkk'],
  channels: [{ id: 'ch_1', name: 'design', iconUrl: 'https://pictures.test/design.png' }],
}
const person = { actorId: 'user_1', serverId: 'srv_1', displayName: 'Mira', avatar: '' }

test('a message shows the agent, the person or the channel that it was addressed to', () => {
  const channel = { workspace, kind: 'channel', channelId: 'ch_1', channelName: ' design ' } as const
  // A direct message can still carry a channel name, which the label must ignore.
  const dm = { workspace, kind: 'dm', channelName: 'design' } as const
  const scout = { agentId: 'agent_1', displayName: 'Scout', pixel: ['kkkkkkkk'] }
  const nobody = { agentId: '', displayName: '', pixel: [] }
  const cases: readonly (readonly [DezarudSelection | null, object | null])[] = [
    [null, null],
    [
      { ...channel, agent },
      { ...scout, channelName: 'design' },
    ],
    [{ ...channel, agent, channelName: '  ' }, scout],
    [{ ...dm, agent }, scout],
    [{ ...dm, agent: { ...agent, id: '', displayName: ' ' } }, null],
    [
      { ...channel, person },
      { ...nobody, displayName: 'Mira' },
    ],
    [{ ...dm, person: { ...person, displayName: ' ' } }, null],
    [channel, { ...nobody, channelName: 'design' }],
    [{ ...channel, channelName: '  ' }, null],
    [dm, null],
  ]
  // Strict equality also fails on a key that is present but undefined, so an empty channel name
  // must add no key at all.
  for (const [selection, mention] of cases) expect(toDezarudMentionRef(selection)).toStrictEqual(mention)
})

test('the copy for the main process is complete, leaves out empty optional fields, and does not change', () => {
  // The cast hides missing fields and a kind outside the type. The copy turns each kind other than
  // "channel" into "dm".
  const stored = JSON.parse(
    '{"workspace":{"id":"srv_1"},"agent":{"id":"agent_1","displayName":"Scout","serverId":"srv_1"},"kind":"agent","channelId":""}',
  ) as DezarudSelection
  const plain = toPlainDezarudSelection({ ...stored, person })
  expect(plain).toStrictEqual({
    workspace: { id: 'srv_1', slug: '', name: '' },
    agent: {
      id: 'agent_1',
      serverId: 'srv_1',
      serverSlug: '',
      serverName: '',
      displayName: 'Scout',
      description: '',
      avatar: '',
      pixel: [],
      channels: [],
    },
    person: { actorId: 'user_1', serverId: 'srv_1', displayName: 'Mira' },
    kind: 'dm',
  })
  expect(toPlainDezarudSelection(plain)).toStrictEqual(plain)

  const chosen = {
    workspace,
    agent,
    kind: 'channel',
    channelId: 'ch_1',
    channelIconUrl: 'https://a.test',
  } as const
  const sent = toPlainDezarudSelection(chosen)
  // Only the channels in the agent's list lose their icon; the selection's own channelIconUrl
  // stays.
  expect(sent).toStrictEqual({ ...chosen, agent: { ...agent, channels: [{ id: 'ch_1', name: 'design' }] } })
  // The copy needs its own array, because the original may belong to a store.
  expect(sent.agent?.pixel).not.toBe(agent.pixel)
})
