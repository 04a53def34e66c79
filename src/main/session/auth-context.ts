// The state that signing in, its callback and the session share. There is one such record, and the functions of this
// folder work on it.

import type { EventEmitter } from 'node:events'
import type { EnvProvider, Launch } from '#main/foundation/env-provider.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { Keychain } from '#platform/keychain/keychain.ts'
import type { AppFacts } from '#platform/process/app-facts.ts'
import type { Shell } from '#platform/system/shell.ts'
import type { ShowMessageBox } from '#platform/windows/message-box.ts'
import type { LoginStatusEvent, LogoutReason, PublicSession, SignInProvider } from '#shared/types/session.ts'
import type { KeychainStorage } from './stored/encrypted-file.ts'

/**
 * A refresh changes the record in place, and a new sign-in creates a new one. So a late answer can tell whether it
 * still belongs to this session.
 */
export type Session = PublicSession & Readonly<{ sessionId: string }>

/** The id that names the user's files on this machine. */
export const userIdOf = ({ dorovId, email }: Session): string => dorovId || email

/** The query of the link with which the browser returns the sign-in. */
export type AuthCallbackParams = Readonly<
  Partial<Record<'code' | 'session_id' | 'state' | 'provider' | 'user' | 'token' | 'api_host', string>>
>

export type AuthEvent = {
  /** With `restoredFromDisk`, the listener calls `revalidateAsync` once the mailbox is open. */
  Login: [session: Session, meta?: Readonly<{ restoredFromDisk: true }>]
  Logout: [Readonly<{ userId?: string; reason: LogoutReason }>]
  LoginStatus: [LoginStatusEvent]
}

/**
 * One attempt to sign in. Every start creates a new record, so that late results of an older attempt can be recognised.
 */
export type SignInAttempt = {
  /** Milliseconds since the epoch. 0 when no sign-in was started in this process. */
  readonly startedAt: number
  provider: SignInProvider | undefined
  /** The session of the request before the browser opened. It is sent when the code is exchanged. */
  temporarySessionId: string | undefined
  /** Proves to the backend that this application has asked for the token. */
  verifier: string | undefined
  /**
   * Set once a page is open that returns a code; `state` is that of its address. A link that fails does not clear it.
   */
  awaitedCode: Readonly<{ state: string | undefined }> | undefined
  /** The links that are being exchanged for a session, by their content, and whether that worked. */
  readonly arrivals: Map<string, Promise<boolean>>
  /** When true, everything that comes back from the browser is ignored. */
  isEnded: boolean
  isCancelled: boolean
  /** Aborts the request before the browser opens. */
  readonly opening: AbortController
  /** Ends the wait for the browser. */
  settle: ((success: boolean) => void) | undefined
}

/** The encrypted files of one login endpoint. */
export type AuthSlots = Readonly<{ session: KeychainStorage; attempt: KeychainStorage }>

export type AuthCollaborators = Readonly<{
  environment: EnvProvider
  keychain: Pick<Keychain, 'isAvailable' | 'encrypt' | 'decrypt'>
  shell: Pick<Shell, 'openAddress'>
  showMessageBox: ShowMessageBox
  config: Pick<UserConfigStore, 'getLoginEntrySelect' | 'setLoginEntrySelect'>
  launch: Pick<Launch, 'variables'> & Readonly<{ facts: Pick<AppFacts, 'isPackaged'> }>
  /**
   * Makes the windows store what is being written, because the mailbox accepts no changes after a sign-out. Never
   * rejects.
   */
  storeDrafts: () => Promise<unknown>
}>

export type AuthContext = AuthCollaborators & {
  readonly events: EventEmitter<AuthEvent>
  session: Session | undefined
  /** Both files are replaced together when the login endpoint changes. */
  slots: AuthSlots
  attempt: SignInAttempt
  /** Set while a sign-out is running. */
  signOut: Promise<void> | undefined
  isAskingAboutForeignSignIn: boolean
}

export const showStatus = (
  { events }: AuthContext,
  key: string,
  params?: LoginStatusEvent['params'],
): void => {
  events.emit('LoginStatus', { key, ...(params && { params }) })
}
