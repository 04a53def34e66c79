// The state of each account, shared by the parts of the runtime. All times are from a monotonic clock.

import type { Transport } from '../../transport/transport.ts'
import type { NativeImap } from '../native-imap.ts'
import type { MailCredentialStore } from './credential-store.ts'
import type { MailCredentials } from './mail-credentials.ts'

/** The session that serves an account now. */
export type NativeAccountEntry = {
  readonly imap: NativeImap
  readonly credentials: MailCredentials
  /** When the backend last confirmed the credentials. */
  checkedAtMs: number
  /** When a heartbeat of the watcher last confirmed their generation. */
  generationCheckedAtMs: number
  inFlight: number
  isRotating: boolean
  /** Set while a change of the login waits for running operations. */
  onIdle?: () => void
}

export type AccountState = {
  readonly id: string
  live: NativeAccountEntry | undefined
  watcher: Readonly<{ retry(): void; close(): void }> | undefined
  /** At most one at a time. Resolves to null when the backend serves this account. */
  provision: Promise<NativeImap | null> | undefined
  /**
   * Raised whenever the session is closed, so that a request for a login that began earlier installs
   * nothing.
   */
  provisionGeneration: number
  /** Raised when the account is connected again, which cancels the removals captured before. */
  removalEpoch: number
  /** Removed on this device. */
  isRemoved: boolean
  /** Whether the stored login must not be used in place of the backend's answer. */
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

/**
 * Closes the watcher and the session, even during operations, and lets a waiting change of the login
 * continue.
 */
export const dropSession = (account: AccountState): void => {
  const { watcher, live } = account
  account.watcher = undefined
  account.live = undefined
  watcher?.close()
  live?.imap.close()
  live?.onIdle?.()
}
