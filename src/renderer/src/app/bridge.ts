import { BRIDGE_GLOBAL, type VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'

const NO_MAIN_PROCESS: Partial<VedovudBridge> = {}

/**
 * The main process, as the interface reaches it: `bridge().window?.minimize()`. A namespace is missing where the main
 * process does not offer it, and all are where a page runs without a main process.
 */
export const bridge = (): Partial<VedovudBridge> => Reflect.get(globalThis, BRIDGE_GLOBAL) ?? NO_MAIN_PROCESS
