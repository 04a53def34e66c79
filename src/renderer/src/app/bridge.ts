import { BRIDGE_GLOBAL, type VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'

/** The main process, or nothing where a page runs without it. The interface reaches the bridge only through this. */
export const bridge = (): VedovudBridge | undefined => Reflect.get(globalThis, BRIDGE_GLOBAL)
