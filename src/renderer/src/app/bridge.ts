import type { mailTable } from '#shared/bridge/mail.ts'
import type { NamespaceApi } from '#shared/bridge/table.ts'
import { BRIDGE_GLOBAL, type VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'

/** Asked for already. It moves into the bridge's tables with its handlers. */
type AwaitedNamespaces = Readonly<{ mail: NamespaceApi<typeof mailTable> }>

export type MainProcess = Partial<VedovudBridge & AwaitedNamespaces>

const NO_MAIN_PROCESS: MainProcess = {}

/**
 * The main process, as the interface reaches it: `bridge().window?.minimize()`. A namespace is missing where the main
 * process does not offer it, and all are where a page runs without a main process.
 */
export const bridge = (): MainProcess => Reflect.get(globalThis, BRIDGE_GLOBAL) ?? NO_MAIN_PROCESS
