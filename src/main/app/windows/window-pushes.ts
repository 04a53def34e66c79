import { estimatePayloadBytes, recordBoundary } from '#main/foundation/boundary-stats.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { channelOf } from '#shared/bridge/table.ts'
import type { SendToAllWindows } from '#shared/bridge/tables.ts'
import { pushEvent } from '../bridge/push-event.ts'

export const createWindowPushes =
  (windows: () => readonly PlatformWindow[], accountsChanged: () => void): SendToAllWindows =>
  (namespace, name, payload) => {
    recordBoundary('push', channelOf(namespace, name), 0, estimatePayloadBytes(payload))
    if (namespace === 'mail' && name === 'onAccountsChanged') accountsChanged()
    pushEvent(windows(), namespace, name, payload)
  }
