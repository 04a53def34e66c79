/** A conversation with the agent, as the sidebar lists it. */
export type AgentRecent = Readonly<{
  id: string
  name: string
  /** ISO text as the server gave it. */
  updateTime: string | null
  /** It has ended since the user last looked at it. */
  unread: boolean
}>

/** All numbers are those of the cache, not of the server. */
export type AgentRecentsPage = Readonly<{
  items: readonly AgentRecent[]
  total: number
  unreadTotal: number
  hasMore: boolean
}>
