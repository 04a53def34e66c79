// The requests of the connectors panel to the main process. Each of them throws when it fails.

import { callMain, listenToMain, type MainProcess } from '#renderer/core/bridge.ts'
import type { ConnectorLogin } from '#shared/types/agent-connectors.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'

/**
 * The bridge can lack nativeAgent. Ask checks this once, so the requests below can rely on it.
 */
type Connectors = NonNullable<MainProcess['nativeAgent']>

/** The message of the error can come from the server. */
const unwrap = <Data>(result: IpcResult<Data>): Data => {
  // A success whose data is null or undefined counts as a failure too, while false and 0 are
  // passed on. Callers therefore never receive null.
  if (result.success && (result.data ?? null) !== null) return result.data
  throw new Error((!result.success && result.error.message) || 'Connector request failed')
}

/**
 * The request runs only if nativeAgent exists. Its answer then goes through unwrap, which turns a
 * reported failure into a rejected promise.
 */
const ask = async <Data>(request: (connectors: Connectors) => Promise<IpcResult<Data>>): Promise<Data> =>
  unwrap(await callMain(({ nativeAgent }) => nativeAgent && request(nativeAgent)))

/**
 * Reads reject instead of giving null, so the null fields of ConnectorState have to be filled in
 * by the caller that catches the error.
 */
export const listInstalledConnectors = () => ask(connectors => connectors.connectorsList())
export const fetchConnectorCatalog = () => ask(connectors => connectors.connectorsCatalog())
export const fetchConnectorAllowlist = () => ask(connectors => connectors.connectorsAllowlist())
export const fetchConnectorWebOrigin = () => ask(connectors => connectors.connectorsWebOrigin())

/**
 * The answer is awaited only for its failure, and its data is dropped.
 */
export const openConnectorOAuth = async (oauthUrl: string): Promise<void> => {
  await ask(connectors => connectors.connectorsOpenOAuth({ oauthUrl }))
}
export const revokeConnectorOAuth = async (revokeUrl: string): Promise<void> => {
  await ask(connectors => connectors.connectorsRevoke({ revokeUrl }))
}
export const uninstallConnectorMcp = async (mcpId: string): Promise<void> => {
  await ask(connectors => connectors.connectorsUninstallMcp({ mcpId }))
}
export const connectLightConnector = async (login: ConnectorLogin): Promise<void> => {
  await ask(connectors => connectors.connectorsConnectLight(login))
}

/**
 * Calling the returned function ends the subscription.
 */
export const onConnectorsChanged = (listener: () => void): (() => void) =>
  listenToMain(main => main.nativeAgent?.onConnectorsChanged(listener))
