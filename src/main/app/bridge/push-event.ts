import type { PlatformWindow } from '#platform/window-types.ts'
import { channelOf, type EventName, type PayloadOf } from '#shared/bridge/table.ts'
import type { BridgeTables } from '#shared/bridge/tables.ts'

/** Tells these windows of an event: one window, or all that the runtime has open. None is no error. */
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
