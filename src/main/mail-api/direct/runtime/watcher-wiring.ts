// What the runtime provides to the new-mail watcher of an account.

import { MailTelemetry } from '../../mail-telemetry.ts'
import type { NativeImap } from '../native-imap.ts'
import type { WatchRequest } from './watch-request.ts'

export type WatchOutcome = Omit<Parameters<typeof MailTelemetry.imapSyncOutcome>[0], 'profile' | 'source'>
export type WatchTransition = Omit<Parameters<typeof MailTelemetry.imapWatchState>[0], 'profile'>

export type WatchObserver = Readonly<{
  onOutcome(outcome: WatchOutcome): void
  onState(transition: WatchTransition): void
}>

export type WatcherWiring = Readonly<{
  deviceId: string
  /** Skips the work while the device does not serve the account. */
  borrow(work: (imap: NativeImap) => Promise<void>): Promise<void>
  request: WatchRequest
  observer: WatchObserver
}>

export type CreateWatcher = (
  wiring: WatcherWiring,
) => Readonly<{ start(): void; retry(): void; close(): void }>

export const createWatchObserver = (profile: string): WatchObserver => ({
  onOutcome: outcome => MailTelemetry.imapSyncOutcome({ ...outcome, profile, source: 'watcher' }),
  onState: transition => MailTelemetry.imapWatchState({ ...transition, profile }),
})
