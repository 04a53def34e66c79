/** The agent of a Dezarud team that runs a conversation, and the user who chose it. */
export type DezarudTarget = Readonly<{
  ownerId: string
  agentId: string
  serverId: string
  /** The name of the team's workspace in web addresses. */
  serverSlug: string
}>
