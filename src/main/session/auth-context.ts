// What signing in, its callback and the session have in common. There is one record of it; each of them works on it.

import type { EventEmitter } from 'node:events'
import type { EnvProvider, Launch } from '#main/foundation/env-provider.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { Keychain } from '#platform/keychain/keychain.ts'
import type { AppFacts } from '#platform/process/app-facts.ts'
import type { Shell } from '#platform/system/shell.ts'
import type { ShowMessageBox } from '#platform/windows/message-box.ts'
import type { LoginStatusEvent, LogoutReason, PublicSession, SignInProvider } from '#shared/types/session.ts'
import type { KeychainStorage } from './stored/encrypted-file.ts'

/** A refresh changes the record in place; a new sign-in makes a new one. So a late answer knows whose it is. */
export type Session = PublicSession & Readonly<{ sessionId: string }>

/** Names the user's files on this machine. */
export const userIdOf = ({ dorovId, email }: Session): string => dorovId || email

/** The query of the link with which the browser hands the sign-in back. */
export type AuthCallbackParams = Readonly<
  Partial<Record<'code' | 'session_id' | 'state' | 'provider' | 'user' | 'token' | 'api_host', string>>
>

export type AuthEvent = {
  /** `restoredFromDisk`: whoever opens the mailbox asks for `revalidateAsync` after it. */
  Login: [session: Session, meta?: Readonly<{ restoredFromDisk: true }>]
  Logout: [Readonly<{ userId?: string; reason: LogoutReason }>]
  LoginStatus: [LoginStatusEvent]
}

/** Every start of a sign-in makes a new record, so that what belongs to an older one can tell. */
export type SignInAttempt = {
  /** Milliseconds since the epoch; 0 before the first start in this process. */
  readonly startedAt: number
  provider: SignInProvider | undefined
  /** Of the request that came before the browser. It goes along when the code is exchanged. */
  temporarySessionId: string | undefined
  /** Proves to the backend that the token was asked for here. */
  verifier: string | undefined
  /** Set once a page is open that answers with a code; `state` is that of its address. No failed link clears it. */
  awaitedCode: Readonly<{ state: string | undefined }> | undefined
  /** By its content: each link that is on its way to a session, and whether it gets there. */
  readonly arrivals: Map<string, Promise<boolean>>
  /** Whatever comes back from the browser is ignored from then on. */
  isEnded: boolean
  isCancelled: boolean
  /** Ends the request that comes before the browser. */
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
  /** Has the windows store what is being written: after a sign-out the mailbox takes no more changes. Never rejects. */
  storeDrafts: () => Promise<unknown>
}>

export type AuthContext = AuthCollaborators & {
  readonly events: EventEmitter<AuthEvent>
  session: Session | undefined
  /** Replaced together when the login endpoint changes. */
  slots: AuthSlots
  attempt: SignInAttempt
  /** While it runs. */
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
