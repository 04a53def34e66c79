import { appTable } from './app.ts'
import { crashTable } from './crash.ts'
import type { NamespaceApi } from './table.ts'
import { windowTable } from './window.ts'

/** Every namespace of the bridge. A new one is a file beside this and a line here. */
export const bridgeTables = {
  app: appTable,
  crash: crashTable,
  window: windowTable,
} as const

export type BridgeTables = typeof bridgeTables

export type BridgeNamespaces = { readonly [Name in keyof BridgeTables]: NamespaceApi<BridgeTables[Name]> }
