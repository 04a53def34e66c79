// Connects this device directly to the mail servers of IMAP accounts. Each operation that supports it is
// tried here first; everything else goes to the backend, and both return the same results.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { RequestGates } from '../gates/request-gates.ts'
import { _nativeCall } from './direct-failures.ts'
import { NativeCalendar } from './invitation-replies.ts'
import { createInvitationRequest } from './invitation-request.ts'
import type { NativeImap } from './native-imap.ts'
import { NativeMailRuntime, type NativeMailStart } from './runtime/mail-runtime.ts'
import { NativeMailWatcher } from './watch/new-mail-watcher.ts'

/** The part of the runtime that the client of the mail API uses. */
export type DirectRuntime = Omit<NativeMailRuntime, 'account' | 'remove'>

export type CreateNativeMailRuntime = (start: NativeMailStart) => DirectRuntime

type Surroundings = Pick<NativeMailStart, 'transport' | 'keychain'> &
  Readonly<{ gates: RequestGates; createRuntime?: CreateNativeMailRuntime | undefined }>

const createRealRuntime: CreateNativeMailRuntime = start =>
  new NativeMailRuntime(start, { createWatcher: wiring => new NativeMailWatcher(wiring) })

export const createDirectRoute = (surroundings: Surroundings) => {
  const { transport, keychain, gates, createRuntime = createRealRuntime } = surroundings
  let runtime: DirectRuntime | undefined

  return {
    /** Runs an operation directly, or returns null when the backend has to serve it. */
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
    calendar: new NativeCalendar(createInvitationRequest(transport)),

    start(userId: string, userDataFolder: string): void {
      runtime?.close()
      runtime = createRuntime({
        userId,
        userDataFolder,
        keychain,
        transport,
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
