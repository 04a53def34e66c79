/** The agent of a Dezarud team that runs a conversation, and the user who chose it. */
export type DezarudTarget = Readonly<{
  ownerId: string
  agentId: string
  serverId: string
  /** Name of the team's workspace in web addresses. */
  serverSlug: string
}>

/** The workspace of a team. Unknown texts are empty. */
export type DezarudWorkspace = Readonly<{ id: string; slug: string; name: string }>

/** An agent that can run conversations. Unknown texts are empty. */
export type DezarudChatAgent = Readonly<{
  id: string
  serverId: string
  serverSlug: string
  serverName: string
  displayName: string
  description: string
  /**
   * Where the agent runs: "local" is the user's own computer, "ostrevel" a gateway. All others are always
   * available.
   */
  runtime: string
  status: string
}>

/** The user's own agents in all of their workspaces. `ownerId` is the user. */
export type DezarudChatAgents = Readonly<{ ownerId: string; agents: readonly DezarudChatAgent[] }>

export type DezarudChannel = Readonly<{ id: string; name: string; iconUrl?: string | undefined }>

/** One of the user's own agents. Unknown texts and lists are empty. */
export type DezarudAgent = Readonly<{
  id: string
  serverId: string
  serverSlug: string
  serverName: string
  displayName: string
  description: string
  /** Address of a picture. */
  avatar: string
  /** A picture that the server has drawn: eight rows of eight letters, each of which stands for a colour. */
  pixel: readonly string[]
  /** The channels of which the agent is a member. */
  channels: readonly DezarudChannel[]
}>

export type DezarudChannelRow = Readonly<{ workspace: DezarudWorkspace; channel: DezarudChannel }>

/** Channels and agents to which the user can write, in all of their workspaces. */
export type DezarudDirectorySnapshot = Readonly<{
  /** The user's own agents. */
  agents: readonly DezarudAgent[]
  /** Epoch milliseconds. Null when nothing is known, so that a window keeps what it shows. */
  fetchedAt: number | null
  /** The user whose directory this is. */
  ownerId: string | null
  /** Ids of all workspaces, also of those without agents and channels. */
  serverIds: readonly string[]
  channels: readonly DezarudChannelRow[]
}>

export type DezarudMember = Readonly<{
  actorId: string
  serverId: string
  displayName: string
  avatar?: string | undefined
}>

/**
 * Where to post a message. Without an agent and a person it is a post to the channel that mentions nobody.
 */
export type DezarudSelection = Readonly<{
  workspace: DezarudWorkspace
  agent?: DezarudAgent | undefined
  person?: DezarudMember | undefined
  kind: 'channel' | 'dm'
  /** Absent while the channel of a direct message has still to be found or created. */
  channelId?: string | undefined
  channelName?: string | undefined
  channelIconUrl?: string | undefined
}>
