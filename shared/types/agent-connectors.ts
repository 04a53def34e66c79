// Services and tools of others that the user lets the agent use.

/** One that can be connected. */
export type ConnectorCatalogEntry = Readonly<{
  name: string
  title: string
  icon: string | null
  description: string | null
  /** These two are addresses of the backend, or only their paths. */
  oauthUrl: string | null
  revokeUrl: string | null
  /** The names of what it can do. */
  tools: readonly string[] | null
  authType: 'oauth' | 'api_key' | 'mcp'
}>

export type InstalledConnectorTool = Readonly<{
  key: string
  name: string
  icon: string | null
  isMcp: boolean
}>

/** Both lists can name the same tool. */
export type InstalledConnectors = Readonly<{
  customTools: readonly InstalledConnectorTool[]
  mcpTools: readonly InstalledConnectorTool[]
}>

/** What the user's organisation allows. */
export type ConnectorAllowlist = Readonly<{
  /** Also "all" or "deny_all". */
  toolIds: readonly string[]
  isAdmin: boolean
  /** Off, an empty list allows everything. */
  isExplicit: boolean
}>

/** A connection by a key that the user has typed. */
export type ConnectorLogin = Readonly<{
  connector: string
  /** By the names under which the backend expects them. */
  credentials: Readonly<Record<string, string>>
  /** Where the connector is connected, unless at the usual place. */
  connectPath?: string | undefined
}>
