import { estimatePayloadBytes, recordBoundary } from '#main/foundation/boundary-stats.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { channelOf, type EventName, type PayloadOf } from '#shared/bridge/table.ts'
import type { BridgeTables } from '#shared/bridge/tables.ts'
import { pushEvent } from '../bridge/push-event.ts'

/** Every event that is meant for all windows takes this way. */
export type SendToAllWindows = <
  Namespace extends keyof BridgeTables,
  Name extends EventName<BridgeTables[Namespace]> & string,
>(
  namespace: Namespace,
  name: Name,
  payload: PayloadOf<BridgeTables[Namespace][Name]>,
) => void

export const createWindowPushes =
  (windows: () => readonly PlatformWindow[]): SendToAllWindows =>
  (namespace, name, payload) => {
    recordBoundary('push', channelOf(namespace, name), 0, estimatePayloadBytes(payload))
    pushEvent(windows(), namespace, name, payload)
  }
