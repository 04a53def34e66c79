// IMAP mailboxes can be reached from this device itself. Each operation that can be served so is offered here first;
// what is not served goes to the backend, and both ways answer alike.

import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { RequestGates } from '../gates/request-gates.ts'
import { _nativeCall } from './direct-failures.ts'
import type { NativeImap } from './native-imap.ts'

/** Every IMAP mailbox of one user that this device serves. */
export type NativeMailRuntime = Readonly<{
  /** Null for a mailbox that the device does not serve at the moment. */
  run<Value>(
    accountId: string,
    operation: (imap: NativeImap) => Promise<Value>,
  ): Promise<Readonly<{ value: Value }> | null>
  /** Ends its connections. The next operation opens them again. */
  suspend(accountId: string): void
  /** The same, and deletes the stored login. */
  forget(accountId: string): Promise<void>
  /** For a mailbox that was removed here and is connected again. False when it was not removed. */
  revive(accountId: string): boolean
  /** Starts anew with a fresh login. */
  reconnect(accountId: string): Promise<void>
  /** The removal as of now: it does nothing once the mailbox has been connected again. */
  captureRemoval(accountId: string): () => Promise<void>
  activeAccountIds(): readonly string[]
  /** Ends all connections for good. The stored logins stay. */
  close(): void
  /** The same, and deletes the stored logins. */
  logout(): Promise<void>
}>

export type NativeMailStart = Readonly<{
  userId: string
  userDataFolder: string
  auth: TokenProvider
  onNeedsReauth: (accountId: string) => void
  onAccountRemoved: (accountId: string) => void
}>

export type CreateNativeMailRuntime = (start: NativeMailStart) => NativeMailRuntime

type Surroundings = Readonly<{
  auth: TokenProvider
  gates: RequestGates
  createRuntime: CreateNativeMailRuntime | undefined
}>

export const createDirectRoute = ({ auth, gates, createRuntime }: Surroundings) => {
  let runtime: NativeMailRuntime | undefined

  return {
    /** Without an answer the backend serves the operation. */
    async _direct<Value>(
      accountId: string,
      action: string,
      operation: (imap: NativeImap) => Promise<Value>,
    ): Promise<Readonly<{ value: Value }> | null> {
      const serving = runtime
      if (!serving || !isImapAccountId(accountId)) return null
      gates._assertNotAuthBlocked(accountId, action)
      return _nativeCall(() => serving.run(accountId, operation))
    },

    runtime: () => runtime,

    start(userId: string, userDataFolder: string): void {
      runtime?.close()
      runtime = createRuntime?.({
        userId,
        userDataFolder,
        auth,
        onNeedsReauth: gates._onNeedsReauth,
        onAccountRemoved: accountId => gates._onAccountRemoved(accountId, 'clientCredentials'),
      })
    },

    async logout(): Promise<void> {
      const ended = runtime
      runtime = undefined
      await ended?.logout()
    },
  }
}

export type DirectRoute = ReturnType<typeof createDirectRoute>
