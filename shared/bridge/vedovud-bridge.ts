import type { BridgeNamespaces } from './tables.ts'

/** What a page knows before its first script runs. The main process gives it anew for every load. */
export type StartValues = Readonly<{
  /** As Node names it: `win32`, `darwin`, `linux` … */
  platform: string
  /** Whether the system draws title and buttons round the window; the interface draws its own where it does not. */
  hasSystemFrame: boolean
}>

/** The one object through which the interface reaches the main process. */
export type VedovudBridge = BridgeNamespaces & StartValues

/** Its name on the global scope of a page. */
export const BRIDGE_GLOBAL = 'vedovudBridge'
