// Sends events to all windows, and passes some of them on to other parts of the main process.

import { estimatePayloadBytes, recordBoundary } from '#main/foundation/boundary-stats.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { channelOf } from '#shared/bridge/table.ts'
import { bridgeTables, type SendToAllWindows } from '#shared/bridge/tables.ts'
import { pushEvent } from '../bridge/push-event.ts'

const REPEATED_CHANNELS: ReadonlySet<string> = new Set(
  Object.entries(bridgeTables).flatMap(([namespace, table]) =>
    Object.entries(table)
      .filter(([, entry]) => 'repeatsLatest' in entry)
      .map(([name]) => channelOf(namespace, name)),
  ),
)

const UNREAD_CHANGES: ReadonlySet<string> = new Set([
  channelOf('mail', 'onEmailsUpdated'),
  channelOf('mail', 'onAccountsUpdated'),
  channelOf('nativeAgent', 'onTodosUpdated'),
])

type Followers = Readonly<{
  accountsChanged(): void
  /** Called when mail was read, moved or has arrived, so that the unread count may have changed. */
  unreadChanged(): void
}>

export const createWindowPushes = (
  windows: () => readonly PlatformWindow[],
  { accountsChanged, unreadChanged }: Followers,
) => {
  const latestPayloads = new Map<unknown, unknown>()
  const sendToAllWindows: SendToAllWindows = (namespace, name, payload) => {
    const channel = channelOf(namespace, name)
    recordBoundary('push', channel, 0, estimatePayloadBytes(payload))
    if (namespace === 'mail' && name === 'onAccountsChanged') accountsChanged()
    if (UNREAD_CHANGES.has(channel)) unreadChanged()
    if (REPEATED_CHANNELS.has(channel)) latestPayloads.set(channel, payload)
    pushEvent(windows(), namespace, name, payload)
  }
  return {
    sendToAllWindows,
    /** Sends the last event again, for a window that has just begun to listen. */
    repeatLatestEvent(window: PlatformWindow, channel: unknown): void {
      if (latestPayloads.has(channel)) window.push(String(channel), latestPayloads.get(channel))
    },
  }
}
