/*
 * Widens the type of the bridge's mail table by three notification members that may be absent, so
 * callers have to allow for a missing one. At run time the same table, or undefined, is passed
 * through unchanged.
 */
import type { MainProcess } from '#renderer/core/bridge.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { CloudNotificationSettings } from '#shared/types/notifications.ts'

type Subscription<Payload> = (listener: (payload: Payload) => void) => () => void

/** Asked for already. They move into the `mail` table with their handlers. */
type AwaitedMail = Readonly<{
  getNotificationSettings(): Promise<IpcResult<CloudNotificationSettings>>
  getNotificationBadgeCount(): Promise<IpcResult<number>>
  onNotificationBadgeUpdated: Subscription<number>
}>

export const awaitedMail = ({
  mail,
}: MainProcess): (MainProcess['mail'] & Partial<AwaitedMail>) | undefined => mail
