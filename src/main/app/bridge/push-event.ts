import type { PlatformWindow } from '#platform/window-types.ts'
import { channelOf, type EventName, type PayloadOf } from '#shared/bridge/table.ts'
import type { BridgeTables } from '#shared/bridge/tables.ts'

/** Sends an event to the given windows: one, or all that are open. There may be none. */
export const pushEvent = <
  Namespace extends keyof BridgeTables,
  Name extends EventName<BridgeTables[Namespace]> & string,
>(
  windows: readonly PlatformWindow[],
  namespace: Namespace,
  name: Name,
  payload: PayloadOf<BridgeTables[Namespace][Name]>,
): void => {
  for (const window of windows) window.push(channelOf(namespace, name), payload)
}
