/** The agent of a Dezarud team that runs a conversation, and the user who chose it. */
export type DezarudTarget = Readonly<{
  ownerId: string
  agentId: string
  serverId: string
  /** The name of the team's workspace in web addresses. */
  serverSlug: string
}>

/** A team's server. Its texts are empty where nothing is known. */
export type DezarudWorkspace = Readonly<{ id: string; slug: string; name: string }>

/** One that can run conversations. Texts are empty where nothing is known. */
export type DezarudChatAgent = Readonly<{
  id: string
  serverId: string
  serverSlug: string
  serverName: string
  displayName: string
  description: string
  /** Where it runs: "local" is the user's own computer, "ostrevel" a gateway; every other one is always there. */
  runtime: string
  status: string
}>

/** The user's own, in all of their workspaces. `ownerId` is the user. */
export type DezarudChatAgents = Readonly<{ ownerId: string; agents: readonly DezarudChatAgent[] }>

export type DezarudChannel = Readonly<{ id: string; name: string; iconUrl?: string | undefined }>

/** One of the user's own agents. Texts are empty, and lists too, where nothing is known. */
export type DezarudAgent = Readonly<{
  id: string
  serverId: string
  serverSlug: string
  serverName: string
  displayName: string
  description: string
  /** The address of a picture. */
  avatar: string
  /** The picture that the server has drawn: eight rows of eight letters, each a colour. */
  pixel: readonly string[]
  /** Those in which the agent takes part. */
  channels: readonly DezarudChannel[]
}>

export type DezarudChannelRow = Readonly<{ workspace: DezarudWorkspace; channel: DezarudChannel }>

/** Where the user can write to, in all of their workspaces. */
export type DezarudDirectorySnapshot = Readonly<{
  /** The user's own. */
  agents: readonly DezarudAgent[]
  /** Milliseconds since 1970. Null: nothing is known, and what a window shows already may stay. */
  fetchedAt: number | null
  /** The user whose directory it is. */
  ownerId: string | null
  /** Of every workspace, also of those without agents and channels. */
  serverIds: readonly string[]
  channels: readonly DezarudChannelRow[]
}>

export type DezarudMember = Readonly<{
  actorId: string
  serverId: string
  displayName: string
  avatar?: string | undefined
}>

/** Where a message goes. Without an agent and a person it is a post to the channel that mentions nobody. */
export type DezarudSelection = Readonly<{
  workspace: DezarudWorkspace
  agent?: DezarudAgent | undefined
  person?: DezarudMember | undefined
  kind: 'channel' | 'dm'
  /** Absent while the channel of a direct message has still to be found or made. */
  channelId?: string | undefined
  channelName?: string | undefined
  channelIconUrl?: string | undefined
}>
