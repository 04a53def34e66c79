// The recipients of a forwarded message: channels, the user's agents, and people.

import type {
  DezarudChannelRow,
  DezarudMember,
  DezarudSelection,
  DezarudWorkspace,
} from '#shared/types/dezarud.ts'
import { toPlainDezarudSelection } from '../destination.ts'

export type ForwardRecipient = Readonly<{
  key: string
  selection: DezarudSelection
  /** The last attempt to send the message to this recipient has failed. */
  failed: boolean
}>

export const MAX_FORWARD_DEZARUD_RECIPIENTS = 5

/** Identifies a destination, even after it was renamed. */
export const forwardRecipientKey = (selection: DezarudSelection): string => {
  const { workspace, agent, person, kind, channelId = '' } = selection
  if (agent && kind === 'channel' && channelId)
    return ['agent-channel', workspace.id, agent.id, channelId].join(':')
  if (agent) return ['agent', workspace.id, agent.id].join(':')
  if (person) return ['human', workspace.id, person.actorId].join(':')
  return ['channel', workspace.id, channelId].join(':')
}

export const recipientFor = (selection: DezarudSelection): ForwardRecipient => {
  const plain = toPlainDezarudSelection(selection)
  return { key: forwardRecipientKey(plain), selection: plain, failed: false }
}

export const channelRecipientSelection = ({ workspace, channel }: DezarudChannelRow): DezarudSelection => ({
  workspace,
  kind: 'channel',
  channelId: channel.id,
  channelName: channel.name,
  channelIconUrl: channel.iconUrl,
})

/** `workspace` is missing when the directory does not list the person's workspace. */
export const personRecipientSelection = (
  person: DezarudMember,
  workspace?: DezarudWorkspace,
): DezarudSelection => ({
  workspace: { id: person.serverId, slug: workspace?.slug ?? '', name: workspace?.name ?? '' },
  person,
  kind: 'dm',
})

export const recipientLabel = ({ agent, person, channelName = '' }: DezarudSelection): string =>
  agent?.displayName || person?.displayName || channelName.trim().replace(/^#+/, '')

export const targetKindOf = ({ agent, person }: DezarudSelection): 'agent' | 'person' | 'channel' => {
  if (agent) return 'agent'
  return person ? 'person' : 'channel'
}
