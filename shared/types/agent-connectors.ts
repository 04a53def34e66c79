// Services and tools of others that the user lets the agent use.

/** A service that can be connected. */
export type ConnectorCatalogEntry = Readonly<{
  name: string
  title: string
  icon: string | null
  description: string | null
  /** Address of the backend, or only its path, as is `revokeUrl`. */
  oauthUrl: string | null
  revokeUrl: string | null
  /** Names of what the service can do. */
  tools: readonly string[] | null
  authType: 'oauth' | 'api_key' | 'mcp'
}>

export type InstalledConnectorTool = Readonly<{
  key: string
  name: string
  icon: string | null
  isMcp: boolean
}>

/** The user's tools. Both lists can name the same one. */
export type InstalledConnectors = Readonly<{
  customTools: readonly InstalledConnectorTool[]
  mcpTools: readonly InstalledConnectorTool[]
}>

/** The tools that the user's organisation allows. */
export type ConnectorAllowlist = Readonly<{
  /** Ids of tools, or "all" or "deny_all". */
  toolIds: readonly string[]
  isAdmin: boolean
  /** When false, an empty list allows everything. */
  isExplicit: boolean
}>

/** Connects a service with a key that the user has typed. */
export type ConnectorLogin = Readonly<{
  connector: string
  /** Keyed by the names that the backend expects. */
  credentials: Readonly<Record<string, string>>
  /** Path for the request, if not the usual one. */
  connectPath?: string | undefined
}>
