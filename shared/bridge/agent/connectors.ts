import type {
  ConnectorAllowlist,
  ConnectorCatalogEntry,
  ConnectorLogin,
  InstalledConnectors,
} from '#shared/types/agent-connectors.ts'
import { event, operation } from '../table.ts'

/** The services of others that the agent may use. */
export const connectorOperations = {
  connectorsList: operation<[], InstalledConnectors>(),
  connectorsCatalog: operation<[], readonly ConnectorCatalogEntry[]>(),
  connectorsAllowlist: operation<[], ConnectorAllowlist>(),
  /** Where icons and pages that are given as a path lie. */
  connectorsWebOrigin: operation<[], string>(),
  /** Lets the user connect one in the system's browser. `onConnectorsChanged` tells when they are back. */
  connectorsOpenOAuth: operation<[page: Readonly<{ oauthUrl: string }>], true>(),
  /** Fails with the server's own words about a wrong key. */
  connectorsConnectLight: operation<[login: ConnectorLogin], true>(),
  connectorsRevoke: operation<[connector: Readonly<{ revokeUrl: string }>], true>(),
  connectorsUninstallMcp: operation<[tool: Readonly<{ mcpId: string }>], true>(),
  onConnectorsChanged: event(),
} as const
