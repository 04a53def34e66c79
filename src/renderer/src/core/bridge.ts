import type { NamespaceApi } from '#shared/bridge/table.ts'
import type { updateTable } from '#shared/bridge/update.ts'
import { BRIDGE_GLOBAL, type VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'

/** Asked for already. They move into the bridge's tables with their handlers. */
type AwaitedNamespaces = Readonly<{
  update: NamespaceApi<typeof updateTable>
  mail: Readonly<{ sendOpsNavigatorStatus?: (isOnline: boolean) => unknown }>
}>

export type MainProcess = Partial<VedovudBridge & AwaitedNamespaces>

const NO_MAIN_PROCESS: MainProcess = {}

/**
 * The main process, as the UI reaches it: `bridge().window?.minimize()`. A namespace is missing where the main
 * process does not offer it, and all are where a page runs without a main process.
 */
export const bridge = (): MainProcess => Reflect.get(globalThis, BRIDGE_GLOBAL) ?? NO_MAIN_PROCESS
