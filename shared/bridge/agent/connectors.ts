import type {
  ConnectorAllowlist,
  ConnectorCatalogEntry,
  ConnectorLogin,
  InstalledConnectors,
} from '#shared/types/agent-connectors.ts'
import { event, operation } from '../table.ts'

/** Outside services that the agent may use. */
export const connectorOperations = {
  connectorsList: operation<[], InstalledConnectors>(),
  connectorsCatalog: operation<[], readonly ConnectorCatalogEntry[]>(),
  connectorsAllowlist: operation<[], ConnectorAllowlist>(),
  /** Origin of icons and pages that are given as a path. */
  connectorsWebOrigin: operation<[], string>(),
  /**
   * Lets the user connect a service in the system's browser. `onConnectorsChanged` follows when they are
   * back.
   */
  connectorsOpenOAuth: operation<[page: Readonly<{ oauthUrl: string }>], true>(),
  /** Fails with the server's own message about a wrong key. */
  connectorsConnectLight: operation<[login: ConnectorLogin], true>(),
  connectorsRevoke: operation<[connector: Readonly<{ revokeUrl: string }>], true>(),
  connectorsUninstallMcp: operation<[tool: Readonly<{ mcpId: string }>], true>(),
  onConnectorsChanged: event(),
} as const
