// What the runtime knows of each account, shared by its parts. All times are those of a monotonic clock.

import type { Transport } from '../../transport/transport.ts'
import type { NativeImap } from '../native-imap.ts'
import type { MailCredentialStore } from './credential-store.ts'
import type { MailCredentials } from './mail-credentials.ts'

/** The session that serves an account now. */
export type NativeAccountEntry = {
  readonly imap: NativeImap
  readonly credentials: MailCredentials
  /** When a provision last confirmed the credentials. */
  checkedAtMs: number
  /** When a heartbeat of the watcher last confirmed their generation. */
  generationCheckedAtMs: number
  inFlight: number
  isRotating: boolean
  /** Set while a rotation waits for the operations in flight. */
  onIdle?: () => void
}

export type AccountState = {
  readonly id: string
  live: NativeAccountEntry | undefined
  watcher: Readonly<{ retry(): void; close(): void }> | undefined
  /** At most one at a time. Null: the backend serves this account. */
  provision: Promise<NativeImap | null> | undefined
  /** Every teardown raises it, and a provision that began before installs nothing. */
  provisionGeneration: number
  /** Rises when the account is connected again, which voids the removals that were captured before. */
  removalEpoch: number
  /** Removed on this device. */
  isRemoved: boolean
  /** The stored login may not stand in for the backend's answer. */
  isCacheDenied: boolean
  unavailableUntilMs: number
}

export type RuntimeContext = Readonly<{
  store: MailCredentialStore
  transport: Pick<Transport, 'auth' | 'post'>
  now(): number
  isClosed(): boolean
}>

export const NEVER = Number.NEGATIVE_INFINITY

export const createAccountState = (id: string): AccountState => ({
  id,
  live: undefined,
  watcher: undefined,
  provision: undefined,
  provisionGeneration: 0,
  removalEpoch: 0,
  isRemoved: false,
  isCacheDenied: false,
  unavailableUntilMs: NEVER,
})

/** Closes the watcher and the session, also under running operations, and lets a waiting rotation go on. */
export const dropSession = (account: AccountState): void => {
  const { watcher, live } = account
  account.watcher = undefined
  account.live = undefined
  watcher?.close()
  live?.imap.close()
  live?.onIdle?.()
}
