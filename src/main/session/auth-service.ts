import { EventEmitter } from 'node:events'
import type {
  LoginEndpointSwitch,
  LoginEntryMode,
  LoginRequest,
  LoginResult,
  SignInProvider,
} from '#shared/types/session.ts'
import type {
  AuthCallbackParams,
  AuthCollaborators,
  AuthContext,
  AuthEvent,
  Session,
} from './auth-context.ts'
import { revalidateSession } from './session-check.ts'
import {
  isProviderEnabled,
  startLogin,
  startLoginViaSelect,
  startLoginWithSso,
} from './sign-in/browser-sign-in.ts'
import { cancelLogin, noAttemptYet } from './sign-in/sign-in-attempt.ts'
import { handleCallback } from './sign-in/sign-in-callback.ts'
import { resolveLoginEntryMode, startRequestedLogin } from './sign-in/sign-in-requests.ts'
import { signOut } from './sign-out.ts'
import { openSlots, switchEndpoint } from './stored/endpoint-switch.ts'
import { restoreLateSession, restoreSession } from './stored/session-restore.ts'

/** The one owner of the user's sign-in to the backend. */
export class AuthService extends EventEmitter<AuthEvent> {
  readonly #context: AuthContext

  constructor(collaborators: AuthCollaborators) {
    super()
    this.#context = {
      ...collaborators,
      events: this,
      session: undefined,
      slots: openSlots(collaborators),
      attempt: noAttemptYet(),
      signOut: undefined,
      isAskingAboutForeignSignIn: false,
    }
  }

  /** The record itself: a later check with the backend changes it in place. */
  getSession(): Session | null {
    return this.#context.session ?? null
  }
  getSessionId(): string | null {
    return this.#context.session?.sessionId ?? null
  }
  isLoggedIn(): boolean {
    return this.#context.session !== undefined
  }

  /** Once, at the start of the application, when the keychain is ready. Answers whether somebody is signed in. */
  loadSession(): Promise<boolean> {
    return restoreSession(this.#context)
  }
  restoreLateSession(): void {
    // A sign-out takes care of the files itself.
    if (!this.#context.signOut) restoreLateSession(this.#context)
  }
  /** Signs out when the backend says clearly that the session is over. */
  revalidateAsync(): Promise<void> {
    return revalidateSession(this.#context)
  }
  logout(): Promise<void> {
    const context = this.#context
    context.signOut ??= signOut(context).finally(() => {
      context.signOut = undefined
    })
    return context.signOut
  }
  async switchLoginEndpoint(endpointId: string): Promise<LoginEndpointSwitch> {
    return switchEndpoint(this.#context, endpointId)
  }

  isProviderEnabled(provider: SignInProvider): boolean {
    return isProviderEnabled(this.#context, provider)
  }
  /** "sso" where only companies sign in, "select" for the backend's page to pick from. */
  async getLoginEntryMode(): Promise<LoginEntryMode> {
    return this.isProviderEnabled('sso') ? 'sso' : resolveLoginEntryMode(this.#context)
  }
  /** In the way that serves what the sign-in screen asks for. */
  login(request: LoginRequest): Promise<LoginResult> {
    return startRequestedLogin(this.#context, request)
  }
  startLogin(provider: SignInProvider = 'azure'): Promise<LoginResult> {
    return startLogin(this.#context, provider)
  }
  startLoginViaSelect(): Promise<LoginResult> {
    return startLoginViaSelect(this.#context)
  }
  startLoginWithSso(email: string): Promise<LoginResult> {
    return startLoginWithSso(this.#context, email)
  }
  cancelLogin(): boolean {
    return cancelLogin(this.#context)
  }
  /** Takes what the browser hands back. Answers whether it signed somebody in. */
  handleCallback(callback: AuthCallbackParams): Promise<boolean> {
    return handleCallback(this.#context, callback)
  }
}
